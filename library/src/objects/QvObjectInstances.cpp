// Instances of objects: how they are made from their definition and brought up to date with it.

#include "InstanceRoot.h"
#include "Qv/QvConnectionBase.h"
#include "QvData/ExtensionField.h"
#include "QvData/FieldArrayBase.h"
#include "QvData/FieldUtilities.h"
#include "QvData/NotificationScope.h"
#include "QvData/Proxy.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "connections/ConnectionData.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvExtensionHashMap.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "modules/Configuration.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/IObject.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"
#include "objects/ScopeRemoveFromOwner.h"
#include "training/QvQHLInterface.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

namespace QvSim {

using QvData::Container;
using QvData::FieldBase;

/// Keeps every extension of a tree alive and finds them by raw id: the first one from the top.
class QvObject::Pool
{
public:
    explicit Pool(QvObject* top)
    {
        visitExtensions(top, [this](QvExtension* extension) {
            m_extensions.emplace_back(extension);
            m_byRawID.try_emplace(extension->getContentID().getRawIDAsWords(), extension);
        });
    }

    QvExtension* find(QvContentID const& id) const
    {
        auto const entry = m_byRawID.find(id.getRawIDAsWords());
        if (entry == m_byRawID.end()) {
            return nullptr;
        }
        auto const hasID = [&](auto const& extension) { return extension->getContentID().isRawIDSame(id); };
        if (hasID(entry->second)) {
            return entry->second;
        }
        // The noted extension has got another id since. A second one may have the same raw id.
        auto const other = std::find_if(m_extensions.begin(), m_extensions.end(), hasID);
        return other == m_extensions.end() ? nullptr : other->get();
    }

    /// The ids in a tree of the pool may have changed.
    void update(QvExtension* top)
    {
        visitExtensions(top, [this](QvExtension* extension) {
            QvContentID const& id = extension->getContentID();
            QvExtension*& entry = m_byRawID[id.getRawIDAsWords()];
            if (!entry || !entry->getContentID().isRawIDSame(id)) {
                m_extensions.emplace_back(extension);
                entry = extension;
            }
        });
    }

    /// The children of an object that have an original in the definition, by the names of the originals.
    using Counterparts = std::unordered_map<std::string, Qv::QvSmartPtr<QvExtension>>;

    void noteOutdatedChildren(QvObject& object, Counterparts const& counterparts)
    {
        std::unordered_set<QvExtension const*> current;
        for (auto const& [name, child] : counterparts) {
            current.insert(child.get());
        }
        for (std::size_t i = 0; i < object.getExtensionCount(); ++i) {
            QvExtension* const child = object.getExtension(i);
            if (!current.contains(child)) {
                auto const successor = counterparts.find(child->getName());
                m_outdated.push_back({&object, child, successor != counterparts.end() ? successor->second : nullptr});
            }
        }
    }

    /// To be called when all objects have their children: until then an outdated child may turn out to belong to
    /// another object.
    void removeOutdatedChildren()
    {
        for (auto const& [owner, child, successor] : m_outdated) {
            if (child->getOwner() != owner.get()) {
                continue;
            }
            if (successor) {
                QvContentRegistry::updateExtensionId(successor.get(), child->getContentID());
                // The successor has taken over the child's entry, but the child may live on elsewhere.
                QvContentRegistry::registerExtension(child.get());
            }
            owner->remove(child.get());
        }
    }

private:
    struct Outdated
    {
        Qv::QvSmartPtr<QvObject> owner;
        Qv::QvSmartPtr<QvExtension> child;
        /// Has the same name in the definition, and takes over the references to the child.
        Qv::QvSmartPtr<QvExtension> successor;
    };

    std::vector<Outdated> m_outdated;
    std::vector<Qv::QvSmartPtr<QvExtension>> m_extensions;
    std::unordered_map<QvExtensionHashMap::RawID, QvExtension*, ExtensionHashHasher> m_byRawID;
};

namespace {

using CloneMap = QvExtension::CloneMap;
using FieldList = QvObject::FieldList;
using ExtensionField = QvData::Field<QvExtension*>;

/// Captures the instance data of an object. The destructor restores them if restore() was not reached, so that an
/// exception loses none.
class CapturedInstanceData
{
public:
    explicit CapturedInstanceData(QvObject& object)
        : m_object(object)
        , m_items(object._getInternalInstanceData())
    {
    }

    CapturedInstanceData(CapturedInstanceData const&) = delete;
    CapturedInstanceData& operator=(CapturedInstanceData const&) = delete;

    ~CapturedInstanceData()
    {
        // When an observer throws, only its own item is not tried again.
        while (std::any_of(m_items.begin(), m_items.end(), [](auto const& item) { return item.data; })) {
            try {
                restore();
            } catch (...) {
                Qv::LogErrorNoThrow(
                    "QvObject: an observer failed while '%s' got its own data back.\n", m_object.getName().c_str());
            }
        }
    }

    void restore() { m_object._restoreInternalInstanceData(m_items); }

private:
    QvObject& m_object;
    QvObject::InstanceData m_items;
};

/// The copy of the extension, null when there is none. Held, because hooks and observers may remove it from its owner
/// while it is in use.
Qv::QvSmartPtr<QvExtension> cloneOf(CloneMap const& clones, QvExtension const* extension)
{
    auto const entry = clones.find(extension);
    return entry == clones.end() ? Qv::QvSmartPtr<QvExtension>() : entry->second.lock();
}

// Children

/// An extension of the instance that lies in another object than the definition says.
struct Misplaced
{
    Qv::QvSmartPtr<QvObject> expectedOwner;
    Qv::QvSmartPtr<QvExtension> extension;
};

void _collectMisplacedExtensions(QvObject* expectedOwner, QvObject const& definition, QvObject* searchRoot,
    QvObject::Pool& pool, std::vector<Misplaced>& misplaced)
{
    for (std::size_t i = 0; i < definition.getExtensionCount(); ++i) {
        QvExtension const& child = *definition.getExtension(i);
        QvExtension* const found =
            pool.find(QvContentID::createFromParentInstance(searchRoot->getContentID(), child.getContentID()));
        if (!found) {
            continue;
        }
        if (found->getOwner() != expectedOwner) {
            misplaced.push_back({expectedOwner, found});
        }
        QvObject* const object = found->toObject();
        if (!object || !child.toObject()) {
            continue;
        }
        QvObject* const root = _findInstanceRoot(object);
        if (root == searchRoot) {
            _collectMisplacedExtensions(object, *child.toObject(), searchRoot, pool, misplaced);
        } else if (root) {
            QvObject::Pool inner(root);
            _collectMisplacedExtensions(object, *child.toObject(), root, inner, misplaced);
        }
    }
}

void putInPlace(std::vector<Misplaced> const& misplaced)
{
    for (auto const& [expectedOwner, extension] : misplaced) {
        // Asked while the extension still has an owner: it would be lost if the plug-in throws. An extension whose own
        // plug-in is missing is always put in place, because the object cannot tell what it is.
        bool const isWelcome =
            !extension->hasImplementation() || expectedOwner->getIObject()->isCompatible(extension.get());
        if (QvObject* const owner = extension->getOwner()) {
            owner->remove(extension.get());
        }
        if (isWelcome) {
            expectedOwner->add(extension.get());
        }
    }
}

// Fields

/// The field of that name. In containers that correspond to each other it stands at the same position.
FieldBase* findLike(Container const& container, std::size_t position, Qv::QvID const& id)
{
    auto const& children = container.getChildren();
    if (position < children.size() && children[position]->getID() == id) {
        return children[position];
    }
    auto const field = container.findField(id);
    return field == container.end() ? nullptr : *field;
}

bool isSameKind(FieldBase const& left, FieldBase const& right)
{
    auto const* const leftArray = dynamic_cast<QvData::FieldArrayBase const*>(&left);
    auto const* const rightArray = dynamic_cast<QvData::FieldArrayBase const*>(&right);
    if (leftArray && rightArray) {
        return leftArray->getItemType() == rightArray->getItemType();
    }
    return !leftArray && !rightArray && left.getType() == right.getType();
}

/// Finds the child of a container that comes from the same original field as a given one, whatever their names.
class Relatives
{
public:
    explicit Relatives(Container const& container)
        : m_container(container)
    {
    }

    FieldBase const* find(FieldBase const& field)
    {
        if (field._getOrigin() == 0) {
            return nullptr;
        }
        if (m_byOrigin.empty()) {
            for (FieldBase const* const child : m_container.getChildren()) {
                m_byOrigin.try_emplace(child->_getOrigin(), child);
            }
        }
        auto const entry = m_byOrigin.find(field._getOrigin());
        return entry == m_byOrigin.end() ? nullptr : entry->second;
    }

private:
    Container const& m_container;
    /// Made for the first search: most fields have kept their names.
    std::unordered_map<std::uint32_t, FieldBase const*> m_byOrigin;
};

/// Removes the fields that the source has lost and renames those that it has renamed. A source that was read from a
/// file since the last synchronisation is known by the names and types of its fields only. Fields that the code
/// declares stay, and so do the elements of arrays.
void alignFields(Container const& source, Container& target)
{
    Relatives inSource(source);
    Relatives inTarget(target);
    auto const findOriginal = [&](FieldBase const& field, std::size_t position) -> FieldBase const* {
        FieldBase const* const namesake = findLike(source, position, field.getID());
        if (namesake && namesake->_getOrigin() == field._getOrigin() && field._getOrigin() != 0) {
            return namesake;
        }
        if (FieldBase const* const renamed = inSource.find(field)) {
            return renamed;
        }
        return namesake && isSameKind(*namesake, field) && !inTarget.find(*namesake) ? namesake : nullptr;
    };
    for (std::size_t i = 0; i < target.getChildren().size();) {
        FieldBase& field = *target.getChildren()[i];
        if (field.isDeletable()) {
            FieldBase const* const original = findOriginal(field, i);
            if (!original) {
                target.erase(target.begin() + static_cast<std::ptrdiff_t>(i));
                continue;
            }
            field._takeOriginOf(*original);
            field.setID(original->getID());
        }
        ++i;
    }
}

void alignContainers(Container const& source, Container& target)
{
    alignFields(source, target);
    for (std::size_t i = 0; i < source.getChildren().size(); ++i) {
        FieldBase const& from = *source.getChildren()[i];
        FieldBase* const to =
            from.getType() == QvData::Types::kContainerType ? findLike(target, i, from.getID()) : nullptr;
        if (to && to->getType() == QvData::Types::kContainerType) {
            alignContainers(static_cast<Container const&>(from), static_cast<Container&>(*to));
        }
    }
}

/// The copy of the extension that has the id, which the content registry may ignore at the moment.
Qv::QvSmartPtr<QvExtension> cloneOf(CloneMap const& clones, QvContentID const& id)
{
    return id.isNull() ? nullptr : cloneOf(clones, QvContentRegistry::getExtension(id));
}

void copyPointer(ExtensionField const& source, ExtensionField& target, CloneMap const& clones)
{
    QvContentID id = source.getContentId();
    if (auto const counterpart = cloneOf(clones, id)) {
        target.setValue(counterpart.get());
        return;
    }
    auto ancestors = id.getAncestors();
    if (auto const instance = ancestors.empty() ? nullptr : cloneOf(clones, ancestors.front())) {
        // The instance lacks the part. Its copy gets it, too, when the part comes back with the definition.
        ancestors.front() = instance->getContentID();
        id._setAncestors(std::move(ancestors));
        ExtensionField awaiting;
        awaiting._takeReference(QvContentReference(id));
        target.copyValue(awaiting);
    } else {
        // Copies the content id: the extension may not be loaded.
        target.copyValue(source);
    }
}

/// A link that leads out of the source's tree has no counterpart. A new field keeps its path, others drop the link.
void copyLinks(QvData::Proxy const& source, QvData::Proxy& target, CloneMap const& clones, bool isNew)
{
    Qv::QvArray<QvData::Link> links;
    for (QvData::Link const& link : source.getLinks()) {
        auto const counterpart = cloneOf(clones, link.getReference().getContentID());
        if (counterpart || isNew) {
            links.push_back(QvData::Link(QvContentReference(counterpart), link.getFieldPath()));
        }
        QvExtension const* const outsider = counterpart ? nullptr : link.getReference().getTarget();
        if (outsider && isNew) {
            QvExtension const* const owner = source.getOwnerExtension();
            Qv::LogDebug("QvObject: extension '%s' not found when syncing proxy of '%s'.\n",
                outsider->getName().c_str(), owner ? owner->getName().c_str() : "");
        }
    }
    target._setLinks(std::move(links));
}

void _remapClonedField(CloneMap const& clones, FieldBase& target, FieldBase const& source)
{
    if (source.getType() == QvData::Types::kContainerType && target.getType() == QvData::Types::kContainerType) {
        auto& targets = static_cast<Container&>(target);
        auto const& sources = static_cast<Container const&>(source).getChildren();
        for (std::size_t i = 0; i < sources.size(); ++i) {
            if (FieldBase* const field = findLike(targets, i, sources[i]->getID())) {
                _remapClonedField(clones, *field, *sources[i]);
            }
        }
        return;
    }
    auto* const targetProxy = dynamic_cast<QvData::Proxy*>(&target);
    auto const* const sourceProxy = dynamic_cast<QvData::Proxy const*>(&source);
    if (targetProxy && sourceProxy) {
        copyLinks(*sourceProxy, *targetProxy, clones, true);
        return;
    }
    auto* const targetPointer = dynamic_cast<ExtensionField*>(&target);
    auto const* const sourcePointer = dynamic_cast<ExtensionField const*>(&source);
    if (targetPointer && sourcePointer) {
        copyPointer(*sourcePointer, *targetPointer, clones);
    }
}

void copyFieldValue(FieldBase const& source, FieldBase& target, CloneMap const& clones)
{
    using QvData::Proxy;
    if (source.getType() == QvData::Types::kProxyType && target.getType() == QvData::Types::kProxyType) {
        copyLinks(static_cast<Proxy const&>(source), static_cast<Proxy&>(target), clones, false);
    } else if (auto const* const sourcePointer = dynamic_cast<ExtensionField const*>(&source)) {
        if (auto* const targetPointer = dynamic_cast<ExtensionField*>(&target)) {
            copyPointer(*sourcePointer, *targetPointer, clones);
        }
    } else {
        target.copyValue(source);
    }
}

/// Brings the fields of an extension up to date with those of another one.
struct FieldSync
{
    bool keepInstanceData;
    CloneMap const& clones;
    /// Get the fields that keep their own values, and those that are connected.
    FieldList& instanceFields;
    FieldList& connectedFields;

    void syncContainer(Container const& source, Container& target) const;
    bool syncField(FieldBase const& from, Container& target, std::size_t position, bool isInArray) const;
};

void FieldSync::syncContainer(Container const& source, Container& target) const
{
    bool const isArray = dynamic_cast<QvData::FieldArrayBase const*>(&source);
    QvData::NotificationScope const scope(&target, &source);
    for (std::size_t i = 0; scope.goesOn() && i < source.getChildren().size(); ++i) {
        FieldBase const& from = *source.getChildren()[i];
        if (!syncField(from, target, i, isArray) && scope.goesOn()) {
            // A value can decide what a group holds. The new group gets the values that the former one lacked.
            syncField(from, target, i, isArray);
        }
    }
}

/// False when an observer has destroyed the field of the target, and may have put another one in its place.
bool FieldSync::syncField(FieldBase const& from, Container& target, std::size_t position, bool isInArray) const
{
    FieldBase* const to = findLike(target, position, from.getID());
    if (!to) {
        if (FieldBase* const copy = from.clone(&target)) {
            copy->_takeOriginOf(from);
            _remapClonedField(clones, *copy, from);
        }
        return true;
    }
    QvData::NotificationScope const scope(to, &from);
    bool const isOwnData = keepInstanceData && QvObject::isInstanceData(from);
    // What a class declares is described by the class.
    if ((to->isDeletable() || isInArray) && !QvData::FieldUtilities::copyDescription(from, *to, isOwnData)) {
        return !scope.subjectLives();
    }
    if (from.getType() == QvData::Types::kContainerType && to->getType() == QvData::Types::kContainerType) {
        auto const syncBelow = [&] {
            syncContainer(static_cast<Container const&>(from), static_cast<Container&>(*to));
        };
        if (auto* const connection = dynamic_cast<QvContent::ConnectionData*>(to)) {
            connection->_edit(syncBelow);
        } else {
            syncBelow();
        }
    } else if (isOwnData) {
        instanceFields.emplace_back(to);
        if (from.getType() == QvData::Types::kExtensionType && to->isEqual(from)) {
            // It means the own counterpart of what the definition's means. A new instance has all its pointers so.
            copyFieldValue(from, *to, clones);
        }
    } else {
        if (!to->_getIncomingConnections().empty()) {
            connectedFields.emplace_back(to);
        }
        copyFieldValue(from, *to, clones);
    }
    return scope.ownerLives() || !scope.subjectLives();
}

/// The extensions of a tree, each with its copy: every object before its children.
class CopiedTree
{
public:
    struct Pair
    {
        QvExtension const* source;
        QvExtension* target;
    };

    CopiedTree(QvExtension const& source, QvExtension& target, CloneMap const& clones) { add(source, target, clones); }

    std::vector<Pair> const& pairs() const { return m_pairs; }

private:
    void add(QvExtension const& source, QvExtension& target, CloneMap const& clones)
    {
        m_pairs.push_back({&source, &target});
        QvObject const* const object = source.toObject();
        if (!object || !target.toObject()) {
            return;
        }
        for (auto& child : holdChildren(*object)) {
            if (auto counterpart = cloneOf(clones, child.get())) {
                add(*child, *counterpart, clones);
                m_held.push_back(std::move(child));
                m_held.push_back(std::move(counterpart));
            }
        }
    }

    std::vector<Pair> m_pairs;
    /// Observers may remove extensions while fields are copied. The first pair belongs to the caller.
    std::vector<Qv::QvSmartPtr<QvExtension>> m_held;
};

void copyDefinition(QvObject const& source, QvObject& target)
{
    target._setDefinitionFileName(source.getDefinitionFileName());
    if (!(target.getDefinition().getContentID() == source.getContentID())) {
        target._setDefinition(source.getDefinition());
    }
}

} // namespace

// Making instances

Qv::QvSmartPtr<QvObject> QvObject::instantiate() const
{
    if (m_definition.isSet()) {
        Qv::LogError("QvObject: Trying to instantiate '%s' which is an object instance.\n", getName().c_str());
    }
    return instantiate(QvContentID::createUnique());
}

Qv::QvSmartPtr<QvObject> QvObject::instantiate(QvContentID const& id) const
{
    if (m_definition.isSet()) {
        Qv::LogError("QvObject: Trying to instantiate '%s' which is an object instance.\n", getName().c_str());
    }
    if (QvContentRegistry::isRegistered(id)) {
        Qv::LogError("QvObject: Trying to instantiate '%s' with an id already used.\n", getName().c_str());
    }
    auto const instance =
        makeSibling("Trying to instantiate a QvObject to a QvExtension created by factory key: %s.\n");
    if (instance) {
        QvData::WholeWork const work;
        _copyTo(instance.get(), true);
        instance->_setContentID(id);
        QvContentRegistry::registerExtension(instance.get());
        instance->m_definition = getContentID();
        instance->sync();
    }
    return instance;
}

// Synchronisation

/// The order of the steps matters. The definition and the instance leave their owners. Children move to where the
/// definition has them, missing ones are made and outdated ones removed. Only then are fields copied: their pointers
/// and links need the counterparts of all children. At the end the instance gets its own data back, over the copied
/// values.
bool QvObject::sync()
{
    Qv::QvSmartPtr<QvObject> const held(this);
    Qv::QvSmartPtr<QvExtension> const target = m_definition.getExtension();
    Qv::QvSmartPtr<QvObject> const definition(target ? target->toObject() : nullptr);
    // The instance and its definition leave their owners for a while, which must not wait in a queue.
    QvObject const* const definitionOwner = definition ? definition->getOwner() : nullptr;
    if (_isBusy() || (definitionOwner && definitionOwner->_isBusy())) {
        Qv::LogError(
            "QvObject::sync() was called in the wrong thread or when QvApplication is updating the modules.\n");
        return false;
    }
    // A damaged file may name an object as its own definition.
    if (!definition || definition == held) {
        return false;
    }
    m_definitionFileName = definition->m_definitionFileName;
    QvData::WholeWork work;
    adoptParts(*definition);
    ScopeRemoveFromOwner definitionOut(definition.get());

    CloneMap clones;
    clones[definition.get()] = this;
    CapturedInstanceData instanceData(*this);
    Pool pool(this);
    std::vector<Misplaced> misplaced;
    _collectMisplacedExtensions(this, *definition, this, pool, misplaced);

    ScopeRemoveFromOwner thisOut(this);
    putInPlace(misplaced);
    _syncChildren(definition.get(), pool, clones);
    pool.removeOutdatedChildren();
    FieldList instanceFields;
    FieldList connectedFields;
    _syncDataRecursively(definition.get(), this, true, clones, instanceFields, connectedFields);
    instanceData.restore();
    _synchronizeImplementations(this, definition.get(), clones);
    thisOut.putBack();

    for (auto const& field : instanceFields) {
        if (field) {
            field->refreshObservers();
        }
    }
    // Connected fields show the values of their sources again.
    for (auto const& field : connectedFields) {
        if (field) {
            Qv::transferValues(field->_getIncomingConnections());
        }
    }
    definitionOut.putBack();
    work.finish();
    return true;
}

void QvObject::_syncChildren(QvObject const* definition, Pool& pool, CloneMap& clones)
{
    QvObject* const root = _findInstanceRoot(this);
    if (!root) {
        return;
    }
    Pool::Counterparts counterparts;
    for (auto const& held : holdChildren(*definition)) {
        QvExtension const* const original = held.get();
        if (_isCopyAbove(original, definition, clones)) {
            continue;
        }
        QvContentID const id = QvContentID::createFromParentInstance(root->getContentID(), original->getContentID());
        Qv::QvSmartPtr<QvExtension> child(pool.find(id));
        bool const hasID = child && child->getContentID() == id;
        if (!hasID && QvContentRegistry::getExtension(root->getContentID()) == root) {
            // An extension that has left this instance may still have it.
            releaseID(id, child.get());
        }
        if (!child) {
            // Clones the extension alone: its children are made below.
            auto const isOriginal = [original](QvExtension const* extension) { return extension == original; };
            child = original->_clone(id, this, true, clones, isOriginal, false, false);
            if (!child || child->getOwner() != this) {
                continue;
            }
        } else {
            if (QvObject* const owner = child->getOwner(); owner != this) {
                if (owner) {
                    owner->remove(child.get());
                }
                if (!add(child.get())) {
                    continue;
                }
            }
            if (!hasID) {
                child->_setContentID(id);
                pool.update(child.get());
            }
            clones[original] = child;
        }
        counterparts[original->getName()] = child;
        if (QvObject* const object = child->toObject(); object && original->toObject()) {
            object->_syncChildren(original->toObject(), pool, clones);
        }
    }
    pool.noteOutdatedChildren(*this, counterparts);
}

void QvObject::_syncDataRecursively(QvExtension const* source, QvExtension* target, bool keepInstanceData,
    CloneMap& clones, FieldList& instanceFields, FieldList& connectedFields)
{
    CopiedTree const tree(*source, *target, clones);
    // Links and connections look for their fields by name. So all fields get their names before the first one is
    // copied.
    for (auto const& [from, to] : tree.pairs()) {
        alignContainers(*from->getFieldsContainer(), *to->getFieldsContainer());
    }
    for (auto const& [from, to] : tree.pairs()) {
        FieldSync{keepInstanceData && to == target, clones, instanceFields, connectedFields}.syncContainer(
            *from->getFieldsContainer(), *to->getFieldsContainer());
        // Links that were copied before the fields to which they lead.
        to->getFieldsContainer()->_findMissingFields();
        if (from->toObject() && to->toObject()) {
            copyDefinition(*from->toObject(), *to->toObject());
        }
    }
    for (auto const& [from, to] : tree.pairs()) {
        // A sibling had the name, but has got another one since.
        if (to != target && to->getName() != from->getName()) {
            to->setName(from->getName().c_str());
        }
    }
}

void QvObject::_synchronizeImplementations(QvExtension* target, QvExtension const* source, CloneMap& clones)
{
    target->_synchronizeImplementation(source->getIExtension());
    if (!target->hasImplementation() && !source->hasImplementation()) {
        // What the file of the source holds for the missing plug-in.
        target->_setInternalData(source->getInternalData());
        target->_getDynamicFields() = source->getDynamicFields();
    }
    QvObject const* const from = source->toObject();
    if (!from || !target->toObject()) {
        return;
    }
    for (auto const& child : holdChildren(*from)) {
        if (auto const counterpart = cloneOf(clones, child.get())) {
            _synchronizeImplementations(counterpart.get(), child.get(), clones);
        }
    }
}

// What the children of an instance keep

namespace {

/// True also while the plug-in of the extension is missing: else its instance data would be lost.
template <class T>
bool isMadeAs(QvExtension const& extension)
{
    return implementationAs<T>(&extension) ||
           (!extension.hasImplementation() && extension.getCreationKey() == T::kFactoryKey);
}

/// A proxy has no value to restore, and would write that of its first linked field into all others.
void removeProxies(Container& container)
{
    for (std::size_t i = container.getChildren().size(); i-- > 0;) {
        FieldBase* const field = container.getChildren()[i];
        if (field->getType() == QvData::Types::kProxyType) {
            container.erase(container.begin() + static_cast<std::ptrdiff_t>(i));
        } else if (field->getType() == QvData::Types::kContainerType) {
            removeProxies(static_cast<Container&>(*field));
        }
    }
}

} // namespace

QvObject::InstanceData QvObject::_getInternalInstanceData() const
{
    InstanceData items;
    auto const append = [&](QvExtension& child, QvFactoryKey const& key, FieldBase const& field, FieldBase* copy) {
        items.push_back({&child, key, field.getPath(), child.getName(), copy});
    };
    for (std::size_t i = 0; i < getExtensionCount(); ++i) {
        QvExtension& child = *getExtension(i);
        if (isMadeAs<QvQHLInterface>(child)) {
            Container const& inputs = *child.getInputContainer();
            append(child, QvQHLInterface::kFactoryKey, inputs, QvData::FieldUtilities::cloneAsData(inputs).release());
            Container const& parameters = *child.getParameterContainer();
            auto copy = QvData::FieldUtilities::cloneAsData(parameters);
            copy->removeField("connections");
            append(child, QvQHLInterface::kFactoryKey, parameters, copy.release());
        } else if (isMadeAs<QvContent::Configuration>(child)) {
            for (FieldBase const* const field : {&child.getInput("Activate"), &child.getOutput("Activated")}) {
                if (field->isValid()) {
                    append(child, QvContent::Configuration::kFactoryKey, *field, field->clone(nullptr));
                }
            }
        }
    }
    return items;
}

void QvObject::_restoreInternalInstanceData(InstanceData& items)
{
    for (InstanceDataItem& item : items) {
        std::unique_ptr<FieldBase> const data(std::exchange(item.data, nullptr));
        Qv::QvSmartPtr<QvExtension> const child = item.reference.getExtension();
        if (!child || !data) {
            continue;
        }
        FieldBase* const field =
            item.fieldPath.empty() ? child->getFieldsContainer() : child->findFieldFromPath(item.fieldPath);
        if (field && field->isValid()) {
            if (data->getType() == QvData::Types::kContainerType) {
                removeProxies(static_cast<Container&>(*data));
            }
            field->copyValue(*data);
        }
    }
}

void QvObject::_createLostExtensionsFromInternalInstanceData(InstanceData& items)
{
    for (InstanceDataItem const& item : items) {
        Qv::QvSmartPtr<QvExtension> child = item.reference.getExtension();
        if (!child) {
            if (item.key.uuid.isNull() && item.key.category.empty() && item.key.type.empty()) {
                continue;
            }
            child = QvExtensionFactory::tryCreate(item.key);
            if (!child) {
                continue;
            }
            child->_setContentID(item.reference.getContentID());
            child->setName(item.name.c_str());
            implementationOf(child.get());
            add(child.get());
        }
        FieldBase* const field = child->findFieldFromPath(item.fieldPath);
        if (!field || !item.data) {
            continue;
        }
        auto const* const data = dynamic_cast<Container const*>(item.data);
        if (auto* const container = dynamic_cast<Container*>(field); container && data) {
            data->copyFieldsTo(container);
        } else {
            field->initializeFrom(*item.data);
        }
    }
}

// Another definition

namespace {

/// Gives the definition the missing id for a moment, so that references which wait for that id find this definition and
/// follow it to its own id.
void standInFor(QvContentID const& missing, QvObject& definition)
{
    // Instances inside the definition go on waiting: they would become instances of the object in which they lie.
    std::vector<Qv::QvSmartPtr<QvObject>> inside;
    visitExtensions(&definition, [&](QvExtension* extension) {
        QvObject* const object = extension->toObject();
        if (object && object->getDefinition().getContentID() == missing) {
            inside.emplace_back(object);
        }
    });
    QvContentID const ownID = definition.getContentID();
    definition._setContentID(missing);
    definition._setContentID(ownID);
    for (auto const& object : inside) {
        object->_setDefinition(QvContentReference(missing));
    }
}

} // namespace

void QvObject::replaceDefinition(QvObject* definition)
{
    auto const isInside = [](QvObject const& object) { return !object.getContentID().getAncestors().empty(); };
    if (!definition) {
        Qv::LogError("QvObject::replaceDefinition: given object pointer is nullptr.\n");
        return;
    }
    if (definition->m_definition.isSet() || isInside(*definition)) {
        Qv::LogError("QvObject::replaceDefinition: given object is not a definition.\n");
        return;
    }
    if (!m_definition.isSet() && !isInside(*this)) {
        Qv::LogError("QvObject::replaceDefinition: object is not an instance.\n");
        return;
    }
    QvContentID const previousID = m_definition.getContentID();
    QvContentID const newID = definition->getContentID();
    bool const wasLoaded = static_cast<bool>(m_definition.getExtension());
    auto const interfaces = findExtensionsByType<QvQHLInterface>(false);
    std::unique_ptr<CapturedInstanceData> instanceData;
    if (!interfaces.empty()) {
        instanceData = std::make_unique<CapturedInstanceData>(*this);
    }

    m_definition = newID;
    m_definitionFileName = definition->m_definitionFileName;
    sync();
    // An ignored definition cannot be reached, but is registered: then nothing is missing.
    if (!wasLoaded && !previousID.isNull() && !QvContentRegistry::isRegistered(previousID)) {
        standInFor(previousID, *definition);
    }
    if (!instanceData) {
        return;
    }
    auto const current = findExtensionsByType<QvQHLInterface>(false);
    for (auto const& former : interfaces) {
        auto const* const successor = std::find_if(current.begin(), current.end(),
            [&](auto const& candidate) { return candidate->getName() == former->getName(); });
        if (successor != current.end() &&
            !(successor->getExtension()->getContentID() == former.getExtension()->getContentID())) {
            QvContentRegistry::replaceExtension(former.getExtension(), successor->getExtension());
        }
    }
    instanceData->restore();
}

} // namespace QvSim
