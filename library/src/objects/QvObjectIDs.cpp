// Which copies belong to which originals, and the ids of the children, which follow that of their object.

#include "ContentRegistryImplementation.h"
#include "InstanceRoot.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IExtension.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <atomic>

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

namespace {

using Identifier = QvContentID::Identifier;

thread_local LentIDs* sLentIDs = nullptr;

/// Another id that follows from the given one: the same in all processes.
QvContentID deriveID(QvContentID const& id)
{
    QvContentID derived = QvContentID::createFromUuid(QvUuid::createFromName(id.toString()));
    derived.setFile(id.getFile());
    return derived;
}

/// The identifier of the content itself: inside an instance, the one that it has in the definition.
Identifier const& getOwnIdentifier(QvContentID const& id)
{
    return id.getAncestors().empty() ? id.getIdentifier() : id.getAncestors().back().getIdentifier();
}

/// Masking twice with the same key gives back the identifier.
Identifier mask(Identifier const& identifier, QvContentID const& key)
{
    Identifier const& source = getOwnIdentifier(key);
    Identifier const bits = Identifier::hash(&source, sizeof source);
    return {identifier.first ^ bits.first, identifier.second ^ bits.second};
}

/// Calls `visit` for each part of an extension that is to get `id`, with the id that the part gets then and whether
/// both came from the same file. Ids inside instances follow by themselves.
template <class Visit>
void visitParts(QvExtension& extension, QvContentID const& id, Visit const& visit)
{
    QvObject const* const object = extension.toObject();
    for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
        QvExtension& part = *object->getExtension(i);
        QvContentID const& partID = part.getContentID();
        if (partID.getAncestors().empty()) {
            bool const isFromSameFile = partID.getFile() == extension.getContentID().getFile();
            visit(part, makePartID(id, extension.getContentID(), partID), isFromSameFile);
        }
    }
}

/// Whether other content has one of the ids that the extension and its parts would get. The ids of parts from the same
/// file must fit the id of the whole: other files store only that one, and compute those of the parts from it.
bool isTaken(QvExtension& extension, QvContentID const& id)
{
    // A holder without an owner is left over from former content. Then setIDs() gives another id to this extension, and
    // the object around it can keep the wanted one.
    QvExtension const* const holder = QvContentRegistry::getExtension(id);
    bool isAnyTaken = holder && holder->getOwner();
    visitParts(extension, id, [&](QvExtension& part, QvContentID const& partID, bool isFromSameFile) {
        isAnyTaken = isAnyTaken || (isFromSameFile && isTaken(part, partID));
    });
    return isAnyTaken;
}

template <class Extension>
Extension& topOf(Extension& extension)
{
    Extension* top = &extension;
    while (top->getOwner()) {
        top = top->getOwner();
    }
    return *top;
}

/// True when the extension is no longer in a scene: the top of its tree is an object from another file, or no object.
bool isLeftOver(QvExtension const& extension)
{
    QvObject const* const object = topOf(extension).toObject();
    return !object || (!object->getDefinitionFileName().empty() &&
                          !(object->getDefinitionFileName() == Qv::QvString<512>(object->getContentID().getFile())));
}

/// The outermost object around the extension that can have a file.
QvExtension const& documentOf(QvExtension const& extension)
{
    QvExtension const* document = &extension;
    while (QvExtension const* const owner = getFileOwner(*document)) {
        document = owner;
    }
    return *document;
}

/// True while content that was moved here still names the file of its former document. Objects that have files of their
/// own name these before their document is saved for the first time.
bool isFromOtherDocument(QvExtension const& extension)
{
    std::string const& file = extension.getContentID().getFile();
    if (file.empty() || file == documentOf(extension).getContentID().getFile()) {
        return false;
    }
    for (QvExtension const* around = &extension; around; around = around->getOwner()) {
        QvObject const* const object = around->toObject();
        if (object && object->getDefinitionFileName() == Qv::QvString<512>(file)) {
            return false;
        }
    }
    return true;
}

void setIDs(QvExtension& extension, QvContentID const& wanted)
{
    QvContentID const id = findFreeID(wanted);
    if (isFromOtherDocument(extension)) {
        ContentRegistryImplementation::instance().noteMove(extension.getContentID(), id);
    }
    // The parts first: their new ids are computed from the former id of the extension.
    visitParts(extension, id, [](QvExtension& part, QvContentID const& partID, bool isFromSameFile) {
        (isFromSameFile ? setIDs : setFreeID)(part, partID);
    });
    extension._setContentID(id);
}

} // namespace

QvContentID findFreeID(QvContentID id)
{
    while (QvContentRegistry::isRegistered(id)) {
        id = deriveID(id);
    }
    return id;
}

QvContentID makePartID(QvContentID const& copy, QvContentID const& original, QvContentID const& part)
{
    auto const [first, second] = mask(mask(getOwnIdentifier(part), original), copy);
    QvContentID id = QvContentID::createFromWords(first, second);
    id.setFile(copy.getFile());
    return id;
}

QvContentID idFromPath(QvExtension const& extension)
{
    QvContentPath const path(const_cast<QvExtension*>(&extension), nullptr);
    return QvContentID::createFromUuid(QvUuid::createFromName(path.getPath()));
}

void setPathIDs(QvObject& object)
{
    visitExtensions(&object, [](QvExtension* extension) {
        if (extension->getContentID().getAncestors().empty()) {
            extension->_setContentID(idFromPath(*extension));
        }
    });
}

void setFreeID(QvExtension& extension, QvContentID const& wanted)
{
    if (QvContentRegistry::getExtension(wanted) == &extension) {
        return;
    }
    QvContentID id = wanted;
    while (isTaken(extension, id)) {
        id = deriveID(id);
    }
    setIDs(extension, id);
}

bool isKeptPart(QvExtension const& extension)
{
    return !topOf(extension).getContentID().getAncestors().empty();
}

void leaveIDs(QvExtension& kept)
{
    QvExtension& top = topOf(kept);
    // References would follow an extension that gets its new id while it is registered.
    QvContentRegistry::unregisterExtension(&top);
    visitExtensions(&top, [](QvExtension* extension) {
        // Ids inside an instance follow from the one of the instance.
        if (extension->getContentID().getAncestors().empty() || !_findInstanceRoot(extension->getOwner())) {
            extension->_setContentID(QvContentID::createUnique());
        }
    });
    QvContentRegistry::registerExtension(&top);
}

QvObject* getFileOwner(QvExtension const& extension)
{
    QvObject* const owner = extension.getOwner();
    return owner && !dynamic_cast<IApplicationInternal const*>(owner->getIExtension()) ? owner : nullptr;
}

namespace {

/// The id that the extension has once its document is saved.
QvContentID getIDInDocument(QvExtension const& extension)
{
    QvContentID id = extension.getContentID();
    if (id.getAncestors().empty()) {
        id.setFile(documentOf(extension).getContentID().getFile());
    }
    return id;
}

} // namespace

void followDocument(QvExtension& extension)
{
    QvContentID const id = getIDInDocument(extension);
    if (!(id == extension.getContentID())) {
        setFreeID(extension, id);
    }
}

namespace {

/// The extension itself or, inside an object from a file of its own, the outermost such object at or below `top`: the
/// ids of its parts follow from its own.
QvExtension& getBearerOfIDs(QvExtension& extension, QvExtension const& top)
{
    QvExtension* bearer = &extension;
    for (QvExtension* around = &extension; around != top.getOwner(); around = around->getOwner()) {
        if (around->toObject() && !around->toObject()->getDefinitionFileName().empty()) {
            bearer = around;
        }
    }
    return *bearer;
}

} // namespace

void makeDistinct(QvExtension& added)
{
    QvExtension const& document = documentOf(added);
    if (&document == &added) {
        return;
    }
    auto const hasTwin = [&](QvContentID const& id) {
        auto const namesakes = QvContentRegistry::getExtensionsFromRawID(id.getRawIDAsWords());
        return std::any_of(namesakes.begin(), namesakes.end(),
            [&](QvExtension const* other) { return isAtOrBelow(other, &document) && !isAtOrBelow(other, &added); });
    };
    visitExtensions(&added, [&](QvExtension* part) {
        while (part->getContentID().getAncestors().empty() && hasTwin(part->getContentID())) {
            QvExtension& bearer = getBearerOfIDs(*part, added);
            setFreeID(bearer, deriveID(bearer.getContentID()));
        }
    });
}

LentIDs::LentIDs()
    : m_outer(sLentIDs)
{
    static std::atomic<std::uint32_t> last{0};
    m_number = ++last;
    sLentIDs = this;
}

LentIDs::~LentIDs()
{
    sLentIDs = m_outer;
}

LentIDs* LentIDs::getCurrent()
{
    return sLentIDs;
}

bool isFormerID(QvContentID const& stored, QvContentID const& present)
{
    if (!stored.isRawIDSame(present)) {
        return false;
    }
    auto const& ancestors = stored.getAncestors();
    if (ancestors.empty()) {
        auto const& registry = ContentRegistryImplementation::instance();
        return stored.getFile().empty() || // Other processes name content in instances, too, by the raw id alone.
               (registry.isOfMovedContent(stored) && registry.isOfMovedContent(present));
    }
    if (present.getAncestors().empty()) {
        return false;
    }
    QvContentID const& instance = present.getAncestors().front();
    return ancestors.front() == instance || isFormerID(ancestors.front(), instance);
}

QvExtension* findContent(QvContentID const& id)
{
    // Damaged content may be registered under the null id, which names nothing.
    if (id.isNull()) {
        return nullptr;
    }
    if (QvExtension* const extension = QvContentRegistry::getExtension(id)) {
        return extension;
    }
    auto const candidates = QvContentRegistry::getExtensionsFromRawID(id.getRawIDAsWords());
    auto const found = std::find_if(candidates.begin(), candidates.end(), [&](QvExtension const* candidate) {
        return id == getIDInDocument(*candidate) || isFormerID(id, candidate->getContentID());
    });
    return found == candidates.end() ? nullptr : *found;
}

void takeIDsFromFormer(QvExtension& extension, QvContentID const& wanted)
{
    QvExtension* const holder = QvContentRegistry::getExtension(wanted);
    if (holder && holder != &extension && isLeftOver(*holder)) {
        leaveIDs(*holder);
    }
    visitParts(
        extension, wanted, [](QvExtension& part, QvContentID const& partID, bool) { takeIDsFromFormer(part, partID); });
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
