// Which copies belong to which originals, and the ids of the children, which follow that of their object.

#include "ContentRegistryImplementation.h"
#include "InnerPointers.h"
#include "InstanceRoot.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IExtension.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"
#include "objects/ScopeRemoveFromOwner.h"

#include <algorithm>
#include <atomic>
#include <iterator>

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

QvExtension const& topOf(QvExtension const& extension)
{
    QvExtension const* top = &extension;
    while (top->getOwner()) {
        top = top->getOwner();
    }
    return *top;
}

/// Whether createFromParentInstance() makes such ids for the parts of the instance.
bool isPartID(QvContentID const& id, QvContentID const& instance)
{
    auto const& ancestors = id.getAncestors();
    auto const& around = instance.getAncestors();
    if (around.empty()) {
        return ancestors.size() == 2 && ancestors.front() == instance;
    }
    return ancestors.size() == around.size() + 1 && std::equal(around.begin(), around.end(), ancestors.begin());
}

/// True for a part of an instance that was moved to another place. While it has none, it may still come back.
bool hasLeftInstance(QvExtension const& extension)
{
    QvContentID const& id = extension.getContentID();
    if (id.getAncestors().empty() || !topOf(extension).getContentID().getAncestors().empty()) {
        return false;
    }
    QvObject const* const root = _findInstanceRoot(extension.getOwner());
    return !root || !isPartID(id, root->getContentID());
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
    std::vector<QvContentID> ancestors = copy.getAncestors();
    id.setFile((ancestors.empty() ? copy : ancestors.back()).getFile());
    if (!ancestors.empty()) {
        ancestors.back() = id; // The copy lies in an instance, and so does the part.
        id._setAncestors(std::move(ancestors));
    }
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

void leaveIDs(QvExtension& kept)
{
    InnerPointers const innerPointers(kept);
    // References would follow an extension that gets its new id while it is registered.
    QvContentRegistry::unregisterExtension(&kept);
    visitExtensions(&kept, [](QvExtension* extension) {
        // Ids inside an instance follow from the one of the instance.
        if (extension->getContentID().getAncestors().empty() || !_findInstanceRoot(extension->getOwner())) {
            extension->_setContentID(QvContentID::createUnique());
        }
    });
    QvContentRegistry::registerExtension(&kept);
    innerPointers.restore();
}

QvObject* getFileOwner(QvExtension const& extension)
{
    QvObject* const owner = extension.getOwner();
    return owner && !dynamic_cast<IApplicationInternal const*>(owner->getIExtension()) ? owner : nullptr;
}

namespace {

/// The id that the extension has once its document is saved: it names the file of the document, and what has left its
/// instance gets one of its own. That follows from the raw id, which is the same in all processes.
QvContentID getIDInDocument(QvExtension const& extension)
{
    QvContentID id = extension.getContentID();
    if (hasLeftInstance(extension)) {
        auto const [first, second] = id.getRawIDAsWords();
        id = deriveID(QvContentID::createFromWords(first, second));
    }
    if (id.getAncestors().empty()) {
        id.setFile(documentOf(extension).getContentID().getFile());
    }
    return id;
}

/// The same for what lies below content that has left its instance: the parts of an instance there follow that one.
QvContentID getIDBelowMovedContent(QvExtension const& extension)
{
    QvContentID id = getIDInDocument(extension);
    if (!id.getAncestors().empty()) {
        id.setParentID(getIDBelowMovedContent(*_findInstanceRoot(extension.getOwner())));
    }
    return id;
}

} // namespace

void followDocument(QvExtension& extension)
{
    QvContentID const id = getIDInDocument(extension);
    if (id == extension.getContentID()) {
        return;
    }
    if (extension.getContentID().getAncestors().empty()) {
        setFreeID(extension, id);
        return;
    }
    // First the parts that were moved together with the extension: with their former ids they would be taken for parts
    // of the instance around their new place.
    visitChildren(
        &extension,
        [](QvExtension* part) {
            if (hasLeftInstance(*part)) {
                followDocument(*part);
            }
            return true;
        },
        false);
    extension._setContentID(findFreeID(id)); // What was added below keeps its ids.
}

void noteLeaving(QvExtension& moved)
{
    if (!hasLeftInstance(moved)) {
        return;
    }
    visitExtensions(&moved, [](QvExtension* part) {
        QvContentID const id = getIDBelowMovedContent(*part);
        if (!id.isRawIDSame(part->getContentID())) {
            ContentRegistryImplementation::instance().noteRawIDs(
                part->getContentID().getRawIDAsWords(), id.getRawIDAsWords());
        }
    });
}

void adoptParts(QvExtension& top)
{
    visitExtensions(&top, [](QvExtension* part) {
        if (hasLeftInstance(*part)) {
            followDocument(*part);
        }
    });
}

namespace {

/// Whether both ids are those of the same content, which lies in no instance or in the same one. The definition may
/// have got its file after one of them was made.
bool isSameHere(QvContentID const& one, QvContentID const& other)
{
    auto const& ancestors = one.getAncestors();
    auto const& others = other.getAncestors();
    return one == other || (!ancestors.empty() && ancestors.size() == others.size() &&
                               std::equal(ancestors.begin(), std::prev(ancestors.end()), others.begin()));
}

/// Whether the extension has the id, or will have it. A part of an instance that somebody has kept may have got its id
/// before undo brings back the document as it was without a file: the new part gets the same one with the file.
bool isInWay(QvExtension const& holder, QvContentID const& id)
{
    bool const isKeptPart = !holder.getOwner() && !id.getAncestors().empty();
    return isSameHere(holder.getContentID(), id) || (isKeptPart && isFormerID(id, holder.getContentID()));
}

/// The outermost object from a file of its own around the extension, or else the extension itself.
QvExtension& getObjectOfFile(QvExtension& extension)
{
    QvExtension* object = &extension;
    for (QvExtension* around = &extension; getFileOwner(*around); around = around->getOwner()) {
        if (around->toObject() && !around->toObject()->getDefinitionFileName().empty()) {
            object = around;
        }
    }
    return *object;
}

/// Gives a part another id. References to the former one do not follow the part, unless they belong to its object.
void giveUpID(QvExtension& part)
{
    InnerPointers const innerPointers(getObjectOfFile(part));
    ScopeRemoveFromOwner partOut(&part);
    QvContentRegistry::unregisterExtension(&part);
    setIDs(part, deriveID(part.getContentID()));
    QvContentRegistry::registerExtension(&part);
    partOut.putBack();
    innerPointers.restore();
}

/// A free id for content in a document that has to give up `id`: the one of its present place, if that is another one.
/// In a document without a file only the raw id tells content apart from its namesakes elsewhere.
QvContentID findOtherID(QvExtension const& holder, QvContentID const& id)
{
    QvContentID other = getIDInDocument(holder);
    if (id.getFile().empty() && other.isRawIDSame(id)) {
        other = deriveID(other);
    }
    return findFreeID(other);
}

} // namespace

void releaseID(QvContentID const& id, QvExtension const* successor)
{
    auto& registry = ContentRegistryImplementation::instance();
    for (auto const& holder : registry.holdExtensionsFromRawID(id.getRawIDAsWords())) {
        if (holder.get() == successor) {
            continue;
        }
        if (isInWay(*holder, id)) {
            if (hasLeftInstance(*holder)) {
                followDocument(*holder);
            } else if (holder->getOwner()) {
                setFreeID(*holder, findOtherID(*holder, id));
            } else {
                leaveIDs(*holder);
            }
        }
        if (registry.isSameMovedContent(holder->getContentID(), id)) {
            registry.noteSuccessor(id); // The holder was moved here and had the id before: it now means the successor.
        }
    }
}

void releaseIDInDocument(QvContentID const& id, QvExtension const& reader)
{
    if (!QvContentRegistry::isRegistered(id)) {
        return;
    }
    auto& registry = ContentRegistryImplementation::instance();
    for (auto const& holder : registry.holdExtensionsFromRawID(id.getRawIDAsWords())) {
        if (holder->getContentID() == id && holder.get() != &reader && &topOf(*holder) == &topOf(reader)) {
            giveUpID(*holder);
        }
    }
}

namespace {

/// The extension itself or, inside an object from a file of its own, the outermost such object at or below `top`: the
/// ids of its parts follow from its own. Those of additions to the parts of an instance do not.
QvExtension& getBearerOfIDs(QvExtension& extension, QvExtension const& top)
{
    QvExtension* bearer = &extension;
    for (QvExtension* around = &extension; around != top.getOwner() && around->getContentID().getAncestors().empty();
         around = around->getOwner()) {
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
    auto const isPresent = [&](QvContentID const& id) {
        auto const namesakes = ContentRegistryImplementation::instance().getExtensionsFromRawID(id.getRawIDAsWords());
        return std::any_of(namesakes.begin(), namesakes.end(),
            [&](QvExtension const* other) { return isAtOrBelow(other, &document) && !isAtOrBelow(other, &added); });
    };
    QvObject const* const instance = _findInstanceRoot(added.getOwner());
    auto const hasTwin = [&](QvContentID const& id) {
        return isPresent(id) ||
               (instance && isPresent(QvContentID::createFromParentInstance(instance->getContentID(), id)));
    };
    visitExtensions(&added, [&](QvExtension* part) {
        if (part->getContentID().getAncestors().empty() && hasTwin(part->getContentID())) {
            QvExtension& bearer = getBearerOfIDs(*part, added);
            QvContentID id = bearer.getContentID();
            do {
                id = deriveID(id);
            } while (hasTwin(id));
            setFreeID(bearer, id);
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
               registry.isSameMovedContent(stored, present);
    }
    if (present.getAncestors().empty()) {
        return true; // Another process has sent the content, and named it by the raw id alone.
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
    auto const candidates = ContentRegistryImplementation::instance().getExtensionsFromRawID(id.getRawIDAsWords());
    auto const found = std::find_if(candidates.begin(), candidates.end(), [&](QvExtension const* candidate) {
        return id == getIDInDocument(*candidate) || isFormerID(id, candidate->getContentID());
    });
    return found == candidates.end() ? nullptr : *found;
}

namespace {

void releaseIDs(QvExtension& object, QvContentID const& wanted, QvExtension const& owner)
{
    QvExtension const* const holder = QvContentRegistry::getExtension(wanted);
    if (holder && holder != &object && &topOf(*holder) != &topOf(owner)) {
        releaseID(wanted, &object);
    }
    visitParts(object, wanted, [&](QvExtension& part, QvContentID const& partID, bool) {
        // The file of the object still has the part, wherever the former one was moved.
        ContentRegistryImplementation::instance().noteSuccessor(partID);
        releaseIDs(part, partID, owner);
    });
}

} // namespace

void takeIDs(QvExtension& object, QvContentID const& wanted, QvExtension const& owner)
{
    releaseIDs(object, wanted, owner);
    if (QvContentRegistry::getExtension(wanted) != &object) {
        setIDs(object, wanted);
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

namespace {

/// Gives what is below an object the ids that follow from its new one, or from that of the instance around it.
void updateChildIDs(QvObject const& object, QvObject const* root)
{
    for (std::size_t i = 0; i < object.getExtensionCount(); ++i) {
        QvExtension* const child = object.getExtension(i);
        QvContentID childID = child->getContentID();
        if (childID.getAncestors().empty()) {
            childID.setFile(object.getContentID().getFile());
            if (!(childID == child->getContentID())) {
                setFreeID(*child, childID);
            } else if (root && child->toObject() && _findInstanceRoot(child) == root) {
                updateChildIDs(*child->toObject(), root); // Parts of the instance may have been moved into an addition.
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

} // namespace

void QvObject::_setContentID(QvContentID const& id)
{
    QvContentID const previous = getContentID();
    QvExtension::_setContentID(id);
    if (!(getContentID() == previous)) {
        updateChildIDs(*this, _findInstanceRoot(this));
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
