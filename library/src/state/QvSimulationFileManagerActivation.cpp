// Activating and deactivating loaded objects. The modules are offered the active ones only.

#include "FileManagerConstants.h"
#include "LoadedObjectIndex.h"
#include "Qv/DepthGuard.h"
#include "QvPlatform/Log.h"
#include "ReadPayload.h"
#include "application/ApplicationContext.h"
#include "application/QvApplication.h"
#include "application/SimulatorMonitor.h"
#include "events/EventManagerInternal.h"
#include "objects/IMobile.h"
#include "objects/QvContentDispatcher.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <algorithm>
#include <utility>

namespace QvSim {

using InstanceKey = QvSimulationFileManagerImpl::InstanceKey;
using ObjectHandle = QvSimulationFileManagerImpl::ObjectHandle;

namespace {

/// Chooses an instance that this slave asks the master to activate. The answer takes some frames: meanwhile the next
/// request gets another instance, as long as there is one.
std::pair<InstanceKey, ObjectHandle> chooseForRequest(QvSimulationFileManagerImpl::LoadedObjectsPool& pool)
{
    // The pool must have an inactive instance, which activate() checks beforehand: otherwise the
    // iterator dereferenced at the end would be invalid.
    auto const isFree = [&](auto const& entry) { return !pool.requested.contains(entry.first); };
    auto chosen = std::find_if(pool.inactive.begin(), pool.inactive.end(), isFree);
    if (chosen == pool.inactive.end()) {
        // All inactive instances have been asked for, so the round starts again. With A and B
        // inactive, three requests in a row choose A, B and A.
        pool.requested.clear();
        chosen = pool.inactive.begin();
    }
    pool.requested.insert(chosen->first);
    return *chosen;
}

} // namespace

// Requests

ObjectHandle QvSimulationFileManagerImpl::activate(
    std::string const& file, std::string const& name, Matrix const& transform)
{
    if (!m_application) {
        Qv::LogWarn("QvSimulationFileManager: Cannot activate object '%s' from file '%s'. There is no application.\n",
            name.c_str(), file.c_str());
        return {};
    }
    QvPlatform::File const poolFile(file);
    auto const pool = m_pools.find(poolFile);
    if (pool == m_pools.end()) {
        Qv::LogWarn("QvSimulationFileManager: Unable to activate object '%s' from file '%s'. There is no pool "
                    "associated to that file.\n",
            name.c_str(), file.c_str());
        return {};
    }
    // Both branches below rely on this check: each takes an element from the inactive instances
    // without testing for the end.
    if (pool->second.inactive.empty()) {
        Qv::LogWarn("QvSimulationFileManager: Unable to activate object '%s' from file '%s'. There is no inactive "
                    "instance available in the pool.\n",
            name.c_str(), file.c_str());
        return {};
    }
    // A slave changes nothing in the pool's active or inactive instances here. It sends the key it
    // has chosen along, and returns an instance that may not be active yet.
    if (!m_application->isMaster()) {
        auto const [key, instance] = chooseForRequest(pool->second);
        EventManagerInternal::sendEventRemotely(FileManager::kActivatePreLoadedObject,
            EventData() << poolFile.toUniversalPath() << name << transform << key.first << key.second);
        return instance;
    }
    // The key is copied, so it does not depend on the pool's entry while the activation goes on.
    InstanceKey const key = pool->second.inactive.begin()->first;
    ObjectHandle const activated = _activateObjectFromPool(poolFile, name, key, true, transform);
    // A different name does not make the activation fail; the caller still gets the instance.
    if (activated && activated->getName() != name) {
        Qv::LogInfo("QvSimulationFileManager: Activated object's name is '%s' but '%s' was requested from file '%s'\n",
            activated->getName().c_str(), name.c_str(), file.c_str());
    }
    return activated;
}

ObjectHandle QvSimulationFileManagerImpl::activate(std::string const& name, Matrix const& transform)
{
    if (!m_application) {
        Qv::LogWarn("QvSimulationFileManager: Cannot activate object '%s'. There is no application.\n", name.c_str());
        return {};
    }
    if (m_application->isMaster()) {
        return _activateObject(name, true, transform);
    }
    EventManagerInternal::sendEventRemotely(FileManager::kActivateLoadedObject, EventData() << name << transform);
    // The handle tells which object this process has under the name, not that the activation has
    // succeeded.
    return ObjectHandle(getObject(name));
}

ObjectHandle QvSimulationFileManagerImpl::activate(ObjectHandle const& object, Matrix const& transform)
{
    // The request goes on by name alone. An object whose name leads to a different one is
    // therefore refused, or that other object would be activated in its place.
    if (!object || getObject(object->getName()) != object.getObject()) {
        return {};
    }
    return activate(object->getName(), transform);
}

bool QvSimulationFileManagerImpl::deactivate(std::string const& name)
{
    if (!m_application) {
        Qv::LogWarn("QvSimulationFileManager: Cannot deactivate object '%s'. There is no application.\n", name.c_str());
        return false;
    }
    if (m_application->isMaster()) {
        return _deactivateObject(name);
    }
    EventManagerInternal::sendEventRemotely(FileManager::kDeactivateObjectByName, EventData() << name);
    // On a slave, true means that the request was sent. Whether the master can carry it out is not
    // known here.
    return true;
}

bool QvSimulationFileManagerImpl::deactivate(ObjectHandle const& object)
{
    return object && deactivate(object->getName());
}

// Requests of other processes

void QvSimulationFileManagerImpl::_processActivateObjectEvent(EventData const& data)
{
    std::string name;
    // Other processes ignore the event. The payload is read in the order in which activate() wrote
    // it, the name before the transform.
    if (getApplicationContext().getSimulatorMonitor()->isMaster() && readPayload(data, name)) {
        Matrix transform = Matrix::kIdentity;
        // Without a readable transform the object is activated where it stands, rather than being
        // moved to the identity.
        bool const isPlaced = readPayload(data, transform);
        _activateObject(name, isPlaced, transform);
    }
}

void QvSimulationFileManagerImpl::_processDeactivateObjectByNameEvent(EventData const& data)
{
    std::string name;
    if (getApplicationContext().getSimulatorMonitor()->isMaster() && readPayload(data, name)) {
        _deactivateObject(name);
    }
}

// On this process

ObjectHandle QvSimulationFileManagerImpl::_activateObject(
    std::string const& name, bool applyTransform, Matrix const& transform)
{
    LoadedObject* const record = _getLoadedObject(name);
    ObjectHandle const object(record ? record->object.get() : nullptr);
    if (!object) {
        Qv::LogWarn("QvSimulationFileManager: Unable to activate '%s'. The object has not been found.\n", name.c_str());
        return {};
    }
    // An active object is returned as it is: the new transform is not applied and the state
    // version does not change.
    if (record->active) {
        Qv::LogWarn("QvSimulationFileManager: Unable to activate '%s'. It is already active.\n", name.c_str());
        return object;
    }
    Qv::DepthGuard const operation(m_operationsInProgress);
    // The record is updated before the dispatcher is called, so that code running from there
    // already finds the object active.
    record->active = true;
    ++m_stateVersion;
    // The object is placed before the dispatcher stops ignoring it, so modules do not meet it at
    // its old position first. Objects that are not IMobile are activated without being moved.
    if (applyTransform) {
        if (auto* const mobile = implementationAs<IMobile>(object.getExtension())) {
            mobile->setWorldTransform(transform);
        }
    }
    m_application->getContentDispatcher()->unignoreExtension(object.getExtension());
    return object;
}

bool QvSimulationFileManagerImpl::_deactivateObject(std::string const& name)
{
    LoadedObject* const record = _getLoadedObject(name);
    // An object that is being unloaded must not be hidden: it would still be hidden when it is loaded again.
    if (record && !m_index->isLeaving(*record->object)) {
        // An inactive loaded object ends the search, even if a pool has an active instance of the
        // same name.
        if (!record->active) {
            Qv::LogWarn(
                "QvSimulationFileManager: Unable to deactivate object '%s'. The object is not active.\n", name.c_str());
            return false;
        }
        Qv::DepthGuard const operation(m_operationsInProgress);
        record->active = false;
        ++m_stateVersion;
        // Holds the object during the dispatcher call, whatever happens to its record meanwhile.
        Qv::QvSmartPtr<QvObject> const object = record->object;
        m_application->getContentDispatcher()->ignoreExtension(object.get(), true);
        return true;
    }
    // Reached when no loaded object has the name, or when the one found is being unloaded. Pool
    // instances are therefore second choice.
    ObjectHandle const instance = findActiveInstance(name);
    if (instance && _deactivateObjectFromPool(instance)) {
        return true;
    }
    Qv::LogWarn(
        "QvSimulationFileManager: Unable to deactivate object '%s'. The object has not been found.\n", name.c_str());
    return false;
}

// Compares the present names of the active instances, pool by pool, and takes the first match.
// Inactive instances are not considered; an empty handle means that there is no match.
ObjectHandle QvSimulationFileManagerImpl::findActiveInstance(std::string const& name) const
{
    for (auto const& [file, pool] : m_pools) {
        for (auto const& [key, instance] : pool.active) {
            if (instance->getName() == name) {
                return instance;
            }
        }
    }
    return {};
}

} // namespace QvSim
