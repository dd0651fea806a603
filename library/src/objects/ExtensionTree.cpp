/*
 * Walks the tree of extensions, down through the children of objects and up through owners. The
 * downward walks go depth first, with each extension before its children, and hand each one to a
 * function of the caller. They hold nothing of what they visit and read the child count anew at
 * each step, so a caller whose function removes children is better served by the list from
 * holdChildren().
 */
#include "objects/ExtensionTree.h"

#include "application/ApplicationObject.h"
#include "objects/QvObject.h"

#include <vector>

namespace QvSim {

void visitExtensions(QvExtension* extension, std::function<void(QvExtension*)> const& visitor)
{
    if (!extension) {
        return;
    }
    visitor(extension);
    QvObject const* const object = extension->toObject();
    for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
        visitExtensions(object->getExtension(i), visitor);
    }
}

// The visitor's result decides whether the walk goes on below a child. For the start it is
// ignored: its children are visited even when the visitor returns false there.
void visitChildren(QvExtension* extension, std::function<bool(QvExtension*)> const& visitor, bool includeStart)
{
    if (!extension) {
        return;
    }
    if (includeStart) {
        visitor(extension);
    }
    QvObject const* const object = extension->toObject();
    for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
        QvExtension* const child = object->getExtension(i);
        if (visitor(child)) {
            visitChildren(child, visitor, false);
        }
    }
}

QvExtension* findExtension(QvExtension* extension, std::function<bool(QvExtension*)> const& predicate)
{
    if (!extension || predicate(extension)) {
        return extension;
    }
    QvObject const* const object = extension->toObject();
    for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
        if (QvExtension* const found = findExtension(object->getExtension(i), predicate)) {
            return found;
        }
    }
    return nullptr;
}

// False for a null extension and for a null top, as the climb then ends at null.
bool isAtOrBelow(QvExtension const* extension, QvExtension const* top)
{
    while (extension && extension != top) {
        extension = extension->getOwner();
    }
    return extension != nullptr;
}

std::vector<Qv::QvSmartPtr<QvExtension>> holdChildren(QvObject const& object)
{
    std::vector<Qv::QvSmartPtr<QvExtension>> children;
    children.reserve(object.getExtensionCount());
    for (std::size_t i = 0; i < object.getExtensionCount(); ++i) {
        children.emplace_back(object.getExtension(i));
    }
    return children;
}

std::string fullNameOf(QvExtension const* extension)
{
    std::vector<std::string const*> names;
    std::size_t length = 0;
    while (extension) {
        names.push_back(&extension->getName());
        length += names.back()->size() + 1;
        QvExtension const* const owner = extension->getOwner();
        // The root adds no part to the name. With Wheel below Car below the root, the names are
        // gathered as Wheel, Car and joined backwards to Car.Wheel.
        bool const isBelowRoot = owner && owner->getCreationKey().uuid == ApplicationObject::kInternalFactoryKey.uuid;
        extension = isBelowRoot ? nullptr : owner;
    }
    std::string fullName;
    fullName.reserve(length);
    for (auto name = names.rbegin(); name != names.rend(); ++name) {
        if (!fullName.empty()) {
            fullName += '.';
        }
        fullName += **name;
    }
    return fullName;
}

} // namespace QvSim
