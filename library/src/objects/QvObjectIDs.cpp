// Which copies belong to which originals, and the ids of the children, which follow that of their object.

#include "InstanceRoot.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"

#include <sstream>

namespace QvSim {

QvObject* _findInstanceRoot(QvExtension* extension)
{
    for (; extension; extension = extension->getOwner()) {
        QvObject* const object = extension->toObject();
        if (object && object->getDefinition().isSet()) {
            return object;
        }
    }
    return nullptr;
}

QvContentID findFreeID(QvContentID id)
{
    while (QvContentRegistry::isRegistered(id)) {
        std::string const file = id.getFile();
        id = QvContentID::createFromUuid(QvUuid::createFromName(id.toString()));
        id.setFile(file);
    }
    return id;
}

QvContentID makePartID(QvContentID const& copy, std::string const& name)
{
    std::ostringstream text;
    text << copy.getIdentifier() << '/' << name;
    QvContentID id = QvContentID::createFromUuid(QvUuid::createFromName(text.str()));
    id.setFile(copy.getFile());
    return findFreeID(id);
}

void setPartIDs(QvObject& copy)
{
    auto const setID = [](QvExtension* part) {
        if (part->getContentID().getAncestors().empty()) {
            part->_setContentID(makePartID(part->getOwner()->getContentID(), part->getName()));
        }
        return true;
    };
    visitChildren(&copy, setID, false);
}

void setFreeID(QvExtension& extension, QvContentID const& wanted)
{
    QvContentID const id = findFreeID(wanted);
    extension._setContentID(id);
    bool const isCopy = !(id.getIdentifier() == wanted.getIdentifier());
    if (QvObject* const object = isCopy ? extension.toObject() : nullptr) {
        setPartIDs(*object);
    }
}

bool _isCopyAbove(QvExtension const* extension, QvExtension const* original, QvExtension::CloneMap const& clones)
{
    for (; original; original = original->getOwner()) {
        auto const copy = clones.find(original);
        if (copy != clones.end() && copy->second.get() == extension) {
            return true;
        }
    }
    return false;
}

void QvObject::_setContentID(QvContentID const& id)
{
    QvContentID const previous = getContentID();
    QvExtension::_setContentID(id);
    if (getContentID() == previous) {
        return;
    }
    QvObject const* const root = _findInstanceRoot(this);
    for (std::size_t i = 0; i < getExtensionCount(); ++i) {
        QvExtension* const child = getExtension(i);
        QvContentID childID = child->getContentID();
        if (childID.getAncestors().empty()) {
            childID.setFile(getContentID().getFile());
            if (!(childID == child->getContentID())) {
                setFreeID(*child, childID);
            }
        } else if (root) {
            childID.setParentID(root->getContentID());
            // A child that came from another instance of the definition may find its id taken here. It keeps its own
            // then.
            if (!QvContentRegistry::isRegistered(childID)) {
                child->_setContentID(childID);
            }
        }
    }
}

void QvObject::_regenerateIDs()
{
    visitExtensions(this, [](QvExtension* extension) {
        // Ids inside an instance follow from the one of the instance.
        if (extension->getContentID().getAncestors().empty()) {
            extension->_setContentID(QvContentID::createUnique());
        }
    });
}

} // namespace QvSim
