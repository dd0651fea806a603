// Instances that are made in advance, so that using one costs no loading.

#include "FileManagerConstants.h"
#include "Qv/AllSteps.h"
#include "Qv/DepthGuard.h"
#include "QvPlatform/Log.h"
#include "ReadPayload.h"
#include "application/ApplicationContext.h"
#include "application/QvApplication.h"
#include "application/SimulatorMonitor.h"
#include "events/EventManagerInternal.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/TypeUuids.h"
#include "files/QvObjectSerializer.h"
#include "monitoring/QvScopedProfilingSection.h"
#include "objects/IMobile.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentRegistry.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <utility>

namespace QvSim {

using InstanceKey = QvSimulationFileManagerImpl::InstanceKey;
using ObjectHandle = QvSimulationFileManagerImpl::ObjectHandle;

namespace {

/// The name of the instances that are not in use. The application numbers them.
constexpr char kPoolObjectName[] = "__pool_object__";

// The creation key that the root object of a file must carry; loadMechanism refuses a file whose
// root has another one.
QvUuid const kMechanismType(TypeUuids::kMechanism);

// Writes the path, the number of ids and then the ids. _processPreLoadObjectsEvent reads them in
// this order, so the two must change together.
EventData makePreLoadPayload(QvPlatform::File const& file, std::vector<QvContentID> const& ids)
{
    EventData data;
    // The cast fixes the width at 64 bits, as the reader expects, whatever size_t is on this
    // platform.
    data << file.toUniversalPath() << static_cast<std::uint64_t>(ids.size());
    for (QvContentID const& id : ids) {
        data << id;
    }
    return data;
}

// The count is the number asked for and may exceed the number of keys. With 5 asked for and 3
// unused instances, the payload holds 5 followed by three pairs, so the reader must not rely on
// finding 5.
EventData makeUnloadPayload(QvPlatform::File const& file, unsigned long count, std::vector<InstanceKey> const& keys)
{
    EventData data;
    data << file.toUniversalPath() << static_cast<std::uint64_t>(count);
    for (auto const& [first, second] : keys) {
        data << first << second;
    }
    return data;
}

} // namespace

// Requests of this process

std::vector<ObjectHandle> QvSimulationFileManagerImpl::preLoadObjects(std::string const& fileName, unsigned long count)
{
    // Asking for nothing is no error: it gives an empty result without a warning or an event.
    if (count == 0) {
        return {};
    }
    QvPlatform::File const file(fileName);
    if (!file.exists()) {
        Qv::LogWarn("QvSimulationFileManager: file '%s' does not exist.\n", fileName.c_str());
        return {};
    }
    if (!m_application) {
        Qv::LogWarn("QvSimulationFileManager: Cannot pre-load objects from file '%s'. There is no application.\n",
            fileName.c_str());
        return {};
    }
    // The ids are chosen here and sent along, so that the other processes file their instances
    // under the same keys. Later events name instances by these keys.
    std::vector<QvContentID> ids(count);
    for (QvContentID& id : ids) {
        id = QvContentID::createUnique();
    }
    std::vector<ObjectHandle> instances = _preLoadObjects(file, count, ids);
    // When no instance was made here, the others are not asked either. Otherwise the event carries
    // the whole list of ids, including those that gave no instance here.
    if (!instances.empty()) {
        EventManagerInternal::sendEventRemotely(FileManager::kPreLoadObjects, makePreLoadPayload(file, ids));
    }
    return instances;
}

// Takes inactive instances only and returns how many it found, which may be fewer than asked for.
// With 3 inactive instances and a count of 5 it unloads 3, returns 3 and warns.
unsigned long QvSimulationFileManagerImpl::unloadPreLoadedObjects(std::string const& fileName, unsigned long count)
{
    if (!m_application) {
        Qv::LogWarn("QvSimulationFileManager: Cannot unload %d pre-loaded objects from file '%s'. There is no "
                    "application.\n",
            static_cast<int>(count), fileName.c_str());
        return 0;
    }
    QvPlatform::File const file(fileName);
    // The keys must be collected before the unloading, because afterwards the pool no longer holds
    // them and the event could not name them.
    std::vector<InstanceKey> const keys = getUnusedInstances(file, count);
    _unloadPreLoadedObjects(file, keys);
    if (!keys.empty()) {
        // The event names the instances. Other processes may not yet know which are in use, and would choose
        // differently.
        EventManagerInternal::sendEventRemotely(
            FileManager::kUnloadPreLoadedObjects, makeUnloadPayload(file, count, keys));
    }
    if (keys.size() != count) {
        Qv::LogWarn("QvSimulationFileManager: Cannot unload %d pre-loaded objects from file '%s'. Only %d were "
                    "available for unloading.\n",
            static_cast<int>(count), fileName.c_str(), static_cast<int>(keys.size()));
    }
    return keys.size();
}

void QvSimulationFileManagerImpl::clearPreLoadedObjects()
{
    // False means that there is no application. Clearing when there are no pools still counts as
    // done, so the event is sent then too.
    if (_clearPreLoadedObjects()) {
        EventManagerInternal::sendEventRemotely(FileManager::kClearPreLoadedObjects, EventData());
    }
}

// Requests of other processes

void QvSimulationFileManagerImpl::_processPreLoadObjectsEvent(EventData const& data)
{
    std::string path;
    std::uint64_t count = 0;
    readPayload(data, path, count);
    std::vector<QvContentID> ids;
    // Stops at the count or at the end of the data, whichever comes first. A payload that
    // announces 3 ids but holds 2 gives two ids, and _preLoadObjects then refuses the request
    // because the numbers differ.
    while (ids.size() < count && data._getRemainingSize() > 0) {
        data >> ids.emplace_back();
    }
    // The variant with the underscore sends no event itself, so a request from another process is
    // not sent round again.
    _preLoadObjects(QvPlatform::File(path), count, ids);
}

void QvSimulationFileManagerImpl::_processUnloadPreLoadedObjectsEvent(EventData const& data)
{
    std::string path;
    std::uint64_t count = 0;
    readPayload(data, path, count);
    std::vector<InstanceKey> keys;
    // The count is only an upper limit here, since the sender may have found fewer instances than
    // it was asked for. The loop also ends when readPayload reports that it got no further pair.
    for (InstanceKey key; keys.size() < count && readPayload(data, key.first, key.second);) {
        keys.push_back(key);
    }
    QvPlatform::File const file(path);
    // Without any keys in the payload, this process chooses for itself, taking its first unused
    // instances in the order of their keys.
    _unloadPreLoadedObjects(file, keys.empty() ? getUnusedInstances(file, count) : keys);
}

void QvSimulationFileManagerImpl::_processClearPreLoadedObjectsEvent(EventData const&)
{
    _clearPreLoadedObjects();
}

void QvSimulationFileManagerImpl::_processActivatePoolObjectEvent(EventData const& data)
{
    std::string path;
    std::string name;
    Matrix transform = Matrix::kIdentity;
    InstanceKey key;
    // Only the master acts on this request; the other processes leave the payload unread. The
    // master always applies the transform of the event, because it passes true for setTransform.
    if (getApplicationContext().getSimulatorMonitor()->isMaster()) {
        readPayload(data, path, name, transform, key.first, key.second);
        _activateObjectFromPool(QvPlatform::File(path), name, key, true, transform);
    }
}

/// Tells a process that joins which instances to make. Processes that have them already make no others.
void QvSimulationFileManagerImpl::announcePools() const
{
    // Sends one event for each pool. Active instances are announced as well as inactive ones, and
    // the receiver files all that it makes as inactive.
    for (auto const& [file, pool] : m_pools) {
        std::vector<QvContentID> ids;
        for (auto const* const instances : {&pool.active, &pool.inactive}) {
            for (auto const& [key, instance] : *instances) {
                ids.push_back(instance.getExtension()->getContentID());
            }
        }
        EventManagerInternal::sendEventRemotely(FileManager::kPreLoadObjects, makePreLoadPayload(file, ids));
    }
}

// On this process

std::vector<ObjectHandle> QvSimulationFileManagerImpl::_preLoadObjects(
    QvPlatform::File const& file, unsigned long count, std::vector<QvContentID> const& ids)
{
    QvScopedProfilingSection const section(getApplicationContext().getProfiler(), FileManager::kPreloadSection);
    Qv::DepthGuard const operation(m_operationsInProgress);
    int const wanted = static_cast<int>(count);
    char const* const path = file.toNativePath().c_str();
    // One id is needed for each instance. This is checked before m_pools is touched, so a refused
    // request creates no pool.
    if (ids.size() != count) {
        Qv::LogWarn("QvSimulationFileManager: Cannot pre-load %d instances from file '%s'. Not enough content IDs "
                    "(size = %d).\n",
            wanted, path, static_cast<int>(ids.size()));
        return {};
    }
    ++m_stateVersion;
    // The file is loaded once, and later requests reuse the definition. After a failed load the
    // pool stays without a definition, so the next request tries the file again. The right side of
    // the assignment is evaluated first, so the pool is looked up after the loading and not before
    // it.
    if (!m_pools[file].definition) {
        m_pools[file].definition = loadMechanism(file, wanted);
    }
    // A copy, because plug-ins that make instances may change the pools.
    ObjectHandle const definition = m_pools[file].definition;
    if (!definition) {
        return {};
    }
    if (!m_application) {
        Qv::LogWarn("QvSimulationFileManager: Cannot pre-load %d instances from file '%s'. There is no application.\n",
            wanted, path);
        return {};
    }
    std::vector<ObjectHandle> instances;
    for (QvContentID const& id : ids) {
        // This process may have the instance already: when a process joins, the pools are announced to all.
        LoadedObjectsPool const& pool = m_pools[file];
        // The pool above is looked up anew for each id, because making or adding the previous
        // instance may have changed m_pools and left an older reference dangling.
        InstanceKey const key = id.getRawIDAsWords();
        // Skipped ids are missing from the result. If 3 ids are announced and this process has 2
        // of them, it makes and returns one instance.
        if (id.isNull() || QvContentRegistry::isRegistered(id) || pool.active.contains(key) ||
            pool.inactive.contains(key)) {
            continue;
        }
        ObjectHandle const instance(definition.getObject()->instantiate(id));
        if (instance) {
            addToPool(file, instance);
            instances.push_back(instance);
        }
    }
    return instances;
}

// Returns an empty handle when the file cannot be loaded or its root is not a mechanism. The
// number wanted serves the messages only.
ObjectHandle QvSimulationFileManagerImpl::loadMechanism(QvPlatform::File const& file, int wanted)
{
    char const* const path = file.toNativePath().c_str();
    QvObjectSerializer serializer;
    if (!serializer.load(file.toNativePath(), 0)) {
        Qv::LogWarn(
            "QvSimulationFileManager: Cannot pre-load %d instances from file '%s'. The file could not be loaded.\n",
            wanted, path);
        return {};
    }
    Qv::QvSmartPtr<QvObject> const object(serializer.getObject());
    if (!object || object->getCreationKey().uuid != kMechanismType) {
        Qv::LogWarn("QvSimulationFileManager: Cannot pre-load %d instances from file '%s'. The file does not contain a "
                    "valid mechanism.\n",
            wanted, path);
        return {};
    }
    return ObjectHandle(object);
}

void QvSimulationFileManagerImpl::addToPool(QvPlatform::File const& file, ObjectHandle const& instance)
{
    QvExtension* const extension = instance.getExtension();
    // The name is set before the observer is added, so this first naming does not pass through it.
    // _preLoadObjects has already raised the version.
    instance->setName(kPoolObjectName);
    // The names of active instances are sent to the slaves, so a new name is a change of the state.
    extension->addPropertyObserver(
        [self = QvWeakInterface<QvSimulationFileManagerImpl>(getProxy()),
            name = &extension->getFieldsContainer()->getNameField()](QvData::FieldBase const& field) {
            if (&field == name && self) {
                ++self->m_stateVersion;
            }
        });
    InstanceKey const key = extension->getContentID().getRawIDAsWords();
    // The instance must be in the pool before the deferred step below, which gives up if it does
    // not find the key among the inactive ones.
    m_pools[file].inactive[key] = instance;
    // File, key and instance are captured by value, because the step may run after this method has
    // returned and its references have ended.
    afterWalk([this, file, key, instance] {
        // Asked twice: hooks may have unloaded the instance before this call, and those that add() calls may activate
        // it.
        if (isPooled(file, key, &LoadedObjectsPool::inactive)) {
            m_application->add(instance.getExtension());
        }
        // An instance that became active during add() must stay visible, so it is not ignored
        // then.
        if (isPooled(file, key, &LoadedObjectsPool::inactive)) {
            m_application->getContentDispatcher()->ignoreExtension(instance.getExtension(), true);
        }
    });
}

// The last argument is a pointer to a member and selects the active or the inactive map. The
// lookup uses find, so asking about an unknown file does not create a pool, as the index operator
// would.
bool QvSimulationFileManagerImpl::isPooled(
    QvPlatform::File const& file, InstanceKey const& key, PooledInstances instances) const
{
    auto const pool = m_pools.find(file);
    return pool != m_pools.end() && (pool->second.*instances).contains(key);
}

// All checks come before the first change, so an empty result means that the instance and the
// pools are as they were. Without setTransform the given transform is not used and the instance
// stays where it is.
ObjectHandle QvSimulationFileManagerImpl::_activateObjectFromPool(QvPlatform::File const& file, std::string const& name,
    InstanceKey const& key, bool setTransform, Matrix const& transform)
{
    QvScopedProfilingSection const section(getApplicationContext().getProfiler(), FileManager::kActivateSection);
    Qv::DepthGuard const operation(m_operationsInProgress);
    char const* const path = file.toNativePath().c_str();
    auto const pool = m_pools.find(file);
    if (pool == m_pools.end()) {
        Qv::LogWarn("QvSimulationFileManager: Cannot activate instance '%s' from file '%s'. There is no pool "
                    "associated to this file.\n",
            name.c_str(), path);
        return {};
    }
    auto const entry = pool->second.inactive.find(key);
    if (entry == pool->second.inactive.end()) {
        Qv::LogWarn("QvSimulationFileManager: Cannot activate instance '%s' from file '%s'. There is no inactive "
                    "instances available.\n",
            name.c_str(), path);
        return {};
    }
    if (!m_application) {
        Qv::LogWarn("QvSimulationFileManager: Cannot activate instance '%s' from file '%s'. There is no application.\n",
            name.c_str(), path);
        return {};
    }
    // A copy of the handle, because the calls below may change the pools, after which the
    // iterators could no longer be used.
    ObjectHandle const instance = entry->second;
    auto* const mobile = implementationAs<IMobile>(instance.getExtension());
    // Must be read before sync(), which moves the instance. If it stands at x = 5 and its
    // definition at x = 0, sync() puts it at 0, and the value saved here brings it back to 5.
    Matrix const place = mobile && !setTransform ? mobile->getWorldTransformField().getValue() : transform;
    instance.getObject()->sync(); // Moves the instance to the place of its definition.
    if (mobile) {
        mobile->setWorldTransform(place);
    }
    instance->setName(name);
    // Moved before it is shown, so that code run by unignoreExtension finds it among the active
    // instances.
    moveInPool(file, key, &LoadedObjectsPool::inactive, &LoadedObjectsPool::active);
    m_application->getContentDispatcher()->unignoreExtension(instance.getExtension());
    return instance;
}

/// Does nothing when hooks have removed the instance meanwhile.
void QvSimulationFileManagerImpl::moveInPool(
    QvPlatform::File const& file, InstanceKey const& key, PooledInstances from, PooledInstances to)
{
    // Raised even if there turns out to be nothing to move. For a missing key, extract gives an
    // empty node, and inserting that changes nothing.
    ++m_stateVersion;
    auto const pool = m_pools.find(file);
    if (pool != m_pools.end()) {
        (pool->second.*to).insert((pool->second.*from).extract(key));
        pool->second.requested.erase(key);
    }
}

/// Pooled instances get new ids in each run, but a key frame names them by the ids of the run that saved it. So
/// inactive instances take over the ids of the key frame that are missing here.
void QvSimulationFileManagerImpl::takeKeys(QvPlatform::File const& file, std::vector<InstanceKey> const& keys)
{
    // Example: the inactive keys are 1, 2 and 3, the key frame names 2 and 7, and 7 is not
    // registered. Instance 2 is kept out of the candidates, and instance 1 becomes 7. The others
    // are told to make 7 and to unload 1, and the pool ends with 2, 3 and 7.
    auto const pool = m_pools.find(file);
    if (pool == m_pools.end()) {
        return;
    }
    // A copy, because observers of an id may change the pools.
    std::map<InstanceKey, ObjectHandle> others = pool->second.inactive;
    // Instances that already have an id of the key frame must keep it, so they are no candidates
    // for a new one.
    for (InstanceKey const& key : keys) {
        others.erase(key);
    }
    std::vector<InstanceKey> formerKeys;
    std::vector<QvContentID> ids;
    for (InstanceKey const& key : keys) {
        QvContentID const id = QvContentID::createFromWords(key.first, key.second);
        // Ids in use in this process are left alone. When the candidates run out, the remaining
        // ids of the key frame stay missing.
        if (!others.empty() && !id.isNull() && !QvContentRegistry::isRegistered(id)) {
            // Extracting takes the candidate with the lowest key out of the copy, so no instance
            // is given a second id.
            formerKeys.push_back(others.extract(others.begin()).key());
            changeKey(file, formerKeys.back(), key);
            ids.push_back(id);
        }
    }
    // The order matters. If the former instances went first, a pool could become empty in the
    // other process and be dropped with its definition, and the file would have to be loaded again
    // for the new ones.
    if (!ids.empty()) {
        EventManagerInternal::sendEventRemotely(FileManager::kPreLoadObjects, makePreLoadPayload(file, ids));
        EventManagerInternal::sendEventRemotely(
            FileManager::kUnloadPreLoadedObjects, makeUnloadPayload(file, formerKeys.size(), formerKeys));
    }
}

/// Gives the instance the id of the key, and its content the ids derived from that.
void QvSimulationFileManagerImpl::changeKey(
    QvPlatform::File const& file, InstanceKey const& former, InstanceKey const& key)
{
    // The candidates come from a copy, so the instance may have been activated or unloaded since.
    // The check also ensures that at() below finds the pool.
    if (!isPooled(file, former, &LoadedObjectsPool::inactive)) {
        return;
    }
    ++m_stateVersion;
    LoadedObjectsPool& pool = m_pools.at(file);
    // The key of a map entry is constant while it is in the map. Taking the node out allows the
    // key to be changed without making a new entry.
    auto entry = pool.inactive.extract(former);
    ObjectHandle const instance = entry.mapped();
    entry.key() = key;
    pool.inactive.insert(std::move(entry));
    pool.requested.erase(former);
    // Comes last, because observers of the id may change the pools. By now the instance is filed
    // under its new key, and the reference to the pool is not used again.
    instance.getExtension()->_setContentID(QvContentID::createFromWords(key.first, key.second));
}

bool QvSimulationFileManagerImpl::_deactivateObjectFromPool(QvPlatform::File const& file, InstanceKey const& key)
{
    QvScopedProfilingSection const section(getApplicationContext().getProfiler(), FileManager::kDeactivateSection);
    Qv::DepthGuard const operation(m_operationsInProgress);
    char const* const path = file.toNativePath().c_str();
    auto const pool = m_pools.find(file);
    if (pool == m_pools.end()) {
        Qv::LogWarn("QvSimulationFileManager: Cannot deactivate pre-loaded instance from file \"%s\" because there is "
                    "no pool associated to this file name.\n",
            path);
        return false;
    }
    // Only an active instance can be deactivated; a second call for the same key ends here with a
    // warning and false.
    auto const entry = pool->second.active.find(key);
    if (entry == pool->second.active.end()) {
        Qv::LogWarn("QvSimulationFileManager: Cannot deactivate pre-loaded instance from file \"%s\" because there is "
                    "no active instance with the given content ID.\n",
            path);
        return false;
    }
    if (!m_application) {
        Qv::LogWarn("QvSimulationFileManager: Cannot deactivate loaded instance from file \"%s\" because the "
                    "application is invalid.\n",
            path);
        return false;
    }
    ObjectHandle const instance = entry->second;
    // Moved before it is hidden, so that a hook called by ignoreExtension sees it as inactive and
    // can activate it again.
    moveInPool(file, key, &LoadedObjectsPool::active, &LoadedObjectsPool::inactive);
    Qv::AllSteps steps;
    steps.run([&] { m_application->getContentDispatcher()->ignoreExtension(instance.getExtension(), true); });
    // Activating it again has given it a name of its own, which the pool name must not replace.
    // The result is true in that case as well, since the deactivation did take place.
    if (isPooled(file, key, &LoadedObjectsPool::inactive)) { // No hook has activated it again.
        steps.run([&] { instance->setName(kPoolObjectName); });
    }
    steps.finish();
    return true;
}

// Finds the file by searching the pools for the content id, then leaves the work to the other
// overload.
bool QvSimulationFileManagerImpl::_deactivateObjectFromPool(ObjectHandle const& instance)
{
    if (!m_application) {
        return false;
    }
    InstanceKey const key = instance.getExtension()->getContentID().getRawIDAsWords();
    for (auto const& [file, pool] : m_pools) {
        if (pool.active.contains(key)) {
            // Passes a copy of the file, because hooks may erase the pool and with it the key that
            // the loop refers to. Returning at once also means that the loop does not continue
            // over changed pools.
            return _deactivateObjectFromPool(QvPlatform::File(file), key);
        }
    }
    Qv::LogWarn("QvSimulationFileManager: Unable to deactivate object '%s'. The object is not active.\n",
        instance->getName().c_str());
    return false;
}

// Goes through the map in ascending order of the keys, so equal pools give equal choices. The
// result holds at most count keys, and none for an unknown file.
std::vector<InstanceKey> QvSimulationFileManagerImpl::getUnusedInstances(
    QvPlatform::File const& file, unsigned long count) const
{
    std::vector<InstanceKey> keys;
    auto const pool = m_pools.find(file);
    if (pool != m_pools.end()) {
        for (auto const& [key, instance] : pool->second.inactive) {
            if (keys.size() == count) {
                break;
            }
            keys.push_back(key);
        }
    }
    return keys;
}

void QvSimulationFileManagerImpl::_unloadPreLoadedObjects(
    QvPlatform::File const& file, std::vector<InstanceKey> const& keys)
{
    QvScopedProfilingSection const section(getApplicationContext().getProfiler(), FileManager::kUnloadPreloadedSection);
    Qv::DepthGuard const operation(m_operationsInProgress);
    auto const pool = m_pools.find(file);
    if (pool == m_pools.end()) {
        return;
    }
    // The instances are first taken out of m_pools and removed from the application only at the
    // end. Hooks that run during the removal then find the pools in their final state.
    LoadedObjectsPool unloaded;
    for (InstanceKey const& key : keys) {
        // Both maps are searched, because an instance that was unused in the requesting process
        // may be active here. A key found in neither map is passed over.
        unloaded.active.insert(pool->second.active.extract(key));
        unloaded.inactive.insert(pool->second.inactive.extract(key));
    }
    // A pool without instances is dropped with its definition, so the next request for this file
    // loads it again. The local copy keeps the definition alive until the removal has been
    // started.
    if (pool->second.active.empty() && pool->second.inactive.empty()) {
        unloaded.definition = pool->second.definition;
        m_pools.erase(pool);
    }
    ++m_stateVersion;
    removeInstances(unloaded);
}

// Expects instances that are no longer in m_pools. The active ones go first, then the inactive
// ones, for which the dispatcher's ignoring is also undone.
void QvSimulationFileManagerImpl::removeInstances(LoadedObjectsPool const& pool)
{
    auto const remove = [this](ObjectHandle const& instance, bool isHidden) {
        // The handle is captured by value, so the instance lives until the step has run, even if
        // the pool passed in is gone by then.
        afterWalk([this, instance, isHidden] {
            m_application->remove(instance.getExtension());
            if (isHidden) {
                m_application->getContentDispatcher()->unignoreExtension(instance.getExtension());
            }
        });
    };
    Qv::AllSteps steps;
    for (auto const& [key, instance] : pool.active) {
        steps.run([&] { remove(instance, false); });
    }
    for (auto const& [key, instance] : pool.inactive) {
        steps.run([&] { remove(instance, true); });
    }
    steps.finish();
}

bool QvSimulationFileManagerImpl::_clearPreLoadedObjects()
{
    Qv::DepthGuard const operation(m_operationsInProgress);
    if (!m_application) {
        Qv::LogWarn("QvSimulationFileManager: Cannot unload pre-loaded instances. There is no application.\n");
        return false;
    }
    ++m_stateVersion;
    // Empties m_pools before any instance is removed. Hooks can therefore make new pools during
    // the loop without disturbing it, and those pools are kept.
    auto const pools = std::exchange(m_pools, {});
    Qv::AllSteps steps;
    for (auto const& [file, pool] : pools) {
        steps.run([&] { removeInstances(pool); });
    }
    steps.finish();
    return true;
}

} // namespace QvSim
