// Loading and unloading on this process.

#include "FileManagerConstants.h"
#include "LoadedObjectIndex.h"
#include "Qv/AllSteps.h"
#include "Qv/DepthGuard.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/UniqueNamesCollection.h"
#include "ReadPayload.h"
#include "application/ApplicationContext.h"
#include "application/ApplicationObject.h"
#include "application/QvApplication.h"
#include "archives/PathUtilities.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "events/EventManagerInternal.h"
#include "files/QvObjectSerializer.h"
#include "monitoring/ProcessMonitorModule.h"
#include "monitoring/QvScopedProfilingSection.h"
#include "objects/IMobile.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentRegistry.h"
#include "state/QvSimulationFileManagerFacade.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <optional>
#include <utility>

namespace QvSim {

using eLoadingStatus = QvSimulationFileManager::eLoadingStatus;
using Result = QvSimulationFileManagerImpl::RequestResult;

namespace {

/// In a requested name: stands for the name that the object has in its file.
constexpr char kNamePlaceholder[] = "${NAME}";

/// Sends an event to the facades of this process.
void notify(EventId event, QvUuid const& requestId, std::string const& text, Result result)
{
    EventManagerInternal::sendEventLocallyImmediately(
        event, EventData() << requestId << text << static_cast<std::int32_t>(result));
}

bool isFrom(QvObject const& object, QvPlatform::File const& file)
{
    return object.getDefinitionFileName() == Qv::QvString<512>(makeFullPath(file.toNativePath()));
}

/// The request to unload an object ends with the loads that its sender had heard of. False when the object here was
/// loaded by others: another process has put it in the place of the one that is meant. Older processes name no loads.
bool isMeant(EventData const& loads, std::set<QvUuid> const& loadsOfObject)
{
    if (loads._getRemainingSize() == 0) {
        return true;
    }
    for (QvUuid load = QvUuid::NullUuid(); readPayload(loads, load);) {
        if (loadsOfObject.contains(load)) {
            return true;
        }
    }
    return false;
}

/// Whether this process is going to announce its objects to all others soon.
bool isAboutToRejoin(ApplicationContext const& context)
{
    auto const* const monitor = dynamic_cast<Monitoring::ProcessMonitorModule const*>(context.getSimulatorMonitor());
    return monitor && monitor->isAboutToRejoin();
}

} // namespace

/// A load in progress. If a listener asks to unload the object before the load has ended, `unload` keeps the request
/// and _loadObject() carries it out at its end: the other processes load and unload the object, too.
struct QvSimulationFileManagerImpl::RunningLoad
{
    struct Unload
    {
        std::string name;
        QvUuid requestId;
    };

    RunningLoad(std::vector<RunningLoad*>& loads, QvUuid const& requestId, std::string const& name)
        : loads(loads)
        , requestId(requestId)
        , name(name)
    {
        loads.push_back(this);
    }

    ~RunningLoad() { loads.pop_back(); }

    RunningLoad(RunningLoad const&) = delete;
    RunningLoad& operator=(RunningLoad const&) = delete;

    std::vector<RunningLoad*>& loads;
    QvUuid const requestId;
    /// The requested name, then the name of the loaded object.
    std::string name;
    Qv::QvSmartPtr<QvObject> object;
    std::optional<Unload> unload;
};

QvSimulationFileManagerImpl::RunningLoad* QvSimulationFileManagerImpl::findRunningLoad(
    std::string const& name, QvUuid const& requestId) const
{
    auto const load = std::find_if(m_runningLoads.begin(), m_runningLoads.end(), [&](RunningLoad const* running) {
        return name.empty() ? running->requestId == requestId : running->name == name;
    });
    return load == m_runningLoads.end() ? nullptr : *load;
}

// Requests of this process

QvObject* QvSimulationFileManagerImpl::loadObject(
    std::string const& file, std::string const& name, Matrix const& transform)
{
    return _requestObjectLoad(file, name, QvUuid(), transform);
}

QvObject* QvSimulationFileManagerImpl::_requestObjectLoad(
    std::string const& file, std::string const& name, QvUuid const& requestId, Matrix const& transform)
{
    if (!name.empty() && (getObject(name) || findRunningLoad(name, requestId))) {
        Qv::LogDebug("QvSimulationFileManager: '%s' is already loaded.\n", name.c_str());
        if (m_application) {
            notify(kObjectLoadedEventID, requestId, name, Result::kRequestAlreadyLoaded);
        }
        return nullptr;
    }
    Qv::AllSteps steps;
    if (m_application) {
        // Others may have kept the object from the time before. Only the announcement has the name by which they
        // recognise it.
        if (!name.empty() || !isAboutToRejoin(getApplicationContext())) {
            steps.run([&] {
                EventManagerInternal::sendEventRemotelyImmediately(
                    FileManager::kLoadObject, EventData() << requestId << name << file << transform);
            });
        }
        m_requests[requestId].mayBeRepeated = true;
    }
    QvObject* object = nullptr;
    steps.run([&] { object = _loadObject(QvPlatform::File(file), name, requestId, transform); });
    steps.finish();
    return object;
}

bool QvSimulationFileManagerImpl::unloadObject(std::string const& name)
{
    return _requestObjectUnload(name, QvUuid::NullUuid());
}

bool QvSimulationFileManagerImpl::unloadObject(QvObject* object)
{
    return object && _requestObjectUnload(object->getName(), QvUuid::NullUuid());
}

bool QvSimulationFileManagerImpl::unloadObject(QvUuid const& requestId)
{
    return _requestObjectUnload("", requestId);
}

bool QvSimulationFileManagerImpl::_requestObjectUnload(std::string const& name, QvUuid const& requestId)
{
    // After this process has renamed an object, the others still have the object under its former name.
    QvObject const* const named = getObject(name);
    QvObject const* const object = named ? named : m_index->findByLoadName(name);
    std::string const presentName = object ? std::string(object->getName()) : name;
    Qv::AllSteps steps;
    if (m_application) {
        std::string const loadName = object ? m_index->getLoadName(*object) : name;
        EventData data;
        data << loadName << requestId;
        for (auto const& [load, request] : m_requests) {
            if (request.objectName == loadName) {
                data << load;
            }
        }
        steps.run([&] { EventManagerInternal::sendEventRemotelyImmediately(FileManager::kUnloadObject, data); });
    }
    bool isUnloaded = false;
    steps.run([&] { isUnloaded = unloadHere(presentName, requestId); });
    steps.finish();
    return isUnloaded;
}

// Requests of other processes

void QvSimulationFileManagerImpl::_processLoadObjectEvent(EventData const& data)
{
    QvUuid requestId = QvUuid::NullUuid();
    std::string name;
    std::string file;
    if (!readPayload(data, requestId, name, file)) {
        Qv::LogWarn("QvSimulationFileManager: a process has asked for an object, but the request is cut off.\n");
        return;
    }
    Matrix transform = Matrix::kIdentity;
    std::string announcingHost;
    std::int32_t announcingProcess = 0;
    readPayload(data, transform, announcingHost, announcingProcess);
    // A process that announces the object to newcomers may not have heard yet that the object was unloaded.
    auto const former = m_requests.find(requestId);
    if (former == m_requests.end() || !former->second.yetToUnload.contains({announcingHost, announcingProcess})) {
        _loadObject(QvPlatform::File(file), name, requestId, transform);
    }
}

void QvSimulationFileManagerImpl::_processUnloadObjectEvent(EventData const& data)
{
    std::string name;
    QvUuid requestId = QvUuid::NullUuid();
    if (readPayload(data, name)) {
        readPayload(data, requestId);
        auto const request = m_requests.find(requestId);
        std::string const& loadName = name.empty() && request != m_requests.end() ? request->second.objectName : name;
        getApplicationContext().getData()->m_extensionBroadcaster->_forgetOwner(LoadedObjectIndex::makeID(loadName));
        // The object may have another name on this process.
        QvObject const* const object = m_index->findByLoadName(name);
        if (!object || isMeant(data, m_index->getRequests(*object))) {
            unloadHere(object ? std::string(object->getName()) : name, requestId);
        }
    }
}

// Loading

QvObject* QvSimulationFileManagerImpl::_loadObject(
    QvPlatform::File const& file, std::string const& name, QvUuid const& requestId, Matrix const& transform)
{
    QvScopedProfilingSection const section(getApplicationContext().getProfiler(), FileManager::kLoadSection);
    if (!m_application) {
        return nullptr;
    }
    if (QvObject* const present = repeatIfLoaded(requestId, file)) {
        return present;
    }
    Qv::DepthGuard const operation(m_operationsInProgress);
    std::optional<RunningLoad> load(std::in_place, m_runningLoads, requestId, name);
    auto result = Result::kRequestFailed;
    Qv::AllSteps steps;
    if (!steps.run([&] { result = runLoad(*load, file, transform); })) {
        steps.run([&] {
            if (load->object) {
                leaveApplication(*load->object);
                forget(*load->object);
            }
        });
        steps.run([&] { _changeLocalLoadingStatus(requestId, file, name, eLoadingStatus::kLoadingFailed); });
    }
    steps.run([&] {
        notify(kObjectLoadedEventID, requestId, result == Result::kRequestSucceeded ? load->name : "", result);
    });
    Qv::QvSmartPtr<QvObject> const object = load->object;
    std::optional<RunningLoad::Unload> const unload = load->unload;
    load.reset();
    if (unload) {
        steps.run([&] { unloadHere(unload->name, unload->requestId); });
    }
    steps.finish();
    return object && m_index->contains(*object) ? object.get() : nullptr;
}

/// When a process joins, the others send all their load requests again. If this process has loaded the object already,
/// it only repeats its status and answers the object; otherwise null.
QvObject* QvSimulationFileManagerImpl::repeatIfLoaded(QvUuid const& requestId, QvPlatform::File const& file)
{
    auto const request = m_requests.find(requestId);
    if (request == m_requests.end() || !request->second.object) {
        return nullptr;
    }
    QvObject* const object = request->second.object.getExtension()->toObject();
    _changeLocalLoadingStatus(requestId, file, object->getName(), eLoadingStatus::kLoaded);
    return object;
}

QvSimulationFileManagerImpl::RequestResult QvSimulationFileManagerImpl::runLoad(
    RunningLoad& load, QvPlatform::File const& file, Matrix const& transform)
{
    std::string const requestedName = load.name;
    std::string const& path = file.toNativePath();
    auto const fail = [&](Result result) {
        _changeLocalLoadingStatus(load.requestId, file, requestedName, eLoadingStatus::kLoadingFailed);
        return result;
    };
    _changeLocalLoadingStatus(load.requestId, file, requestedName, eLoadingStatus::kInProgress);
    if (QvObject* const present = getObject(requestedName)) {
        // Another process has requested an object of this name at the same time.
        if (!isFrom(*present, file)) {
            Qv::LogWarn(
                "QvSimulationFileManager: Duplicate name %s while loading %s.", requestedName.c_str(), path.c_str());
            return fail(Result::kRequestAlreadyLoaded);
        }
        noteLoaded(load, *present, file);
        return Result::kRequestSucceeded;
    }
    _cleanUpUnloadedFile(file);
    notify(kObjectAboutToLoadID, load.requestId, path, Result::kRequestSucceeded);

    QvObjectSerializer serializer;
    if (!serializer.load(path, 0)) {
        Qv::LogWarn("QvSimulationFileManager: Error loading %s.", path.c_str());
        return fail(Result::kRequestFailed);
    }
    Qv::QvSmartPtr<QvObject> const definition(serializer.getObject());
    if (!definition) {
        Qv::LogWarn("QvSimulationFileManager: Object not valid in %s.", path.c_str());
        return fail(Result::kRequestFailed);
    }
    std::string name = definition->getName();
    if (!requestedName.empty()) {
        name = boost::replace_all_copy(requestedName, kNamePlaceholder, name);
    }
    _makeUniqueName(name);
    load.object = makeInstance(*definition, name, file);
    load.name = load.object ? load.object->getName() : "";
    if (!load.object || !enter({definition, load.object, true}, name, load.requestId, transform)) {
        load.object = nullptr;
        Qv::LogWarn("QvSimulationFileManager: Cannot create an instance of %s.", path.c_str());
        return fail(Result::kRequestObjectUnavailable);
    }
    noteLoaded(load, *load.object, file);
    return Result::kRequestSucceeded;
}

void QvSimulationFileManagerImpl::_makeUniqueName(std::string& name) const
{
    if (!m_index->find(name)) {
        return;
    }
    StringUtils::UniqueNamesCollection names(1);
    for (LoadedObject const& loaded : m_loadedObjects) {
        names.add(loaded.object->getName());
    }
    name = names.add(name);
}

/// The id is derived from the name, so that it is the same in all processes and runs. An object that was unloaded but
/// is still referenced has this id already: then it is used again. Null when there can be no instance.
Qv::QvSmartPtr<QvObject> QvSimulationFileManagerImpl::makeInstance(
    QvObject& definition, std::string const& name, QvPlatform::File const& file) const
{
    QvContentID const id = LoadedObjectIndex::makeID(name);
    QvExtension* const present = QvContentRegistry::getExtension(id);
    if (!present) {
        Qv::QvSmartPtr<QvObject> const instance = definition.instantiate(id);
        if (instance) {
            instance->setName(name.c_str());
        }
        return instance;
    }
    if (!canRecycle(*present, definition)) {
        Qv::LogWarn("QvSimulationFileManager: The object '%s' is already in memory and cannot be recycled from file "
                    "'%s'.\n",
            present->getName().c_str(), file.toNativePath().c_str());
        return {};
    }
    Qv::QvSmartPtr<QvObject> const recycled(present->toObject());
    afterWalk([recycled, successor = Qv::QvSmartPtr<QvObject>(&definition)] {
        recycled->replaceDefinition(successor.get());
    });
    recycled->setName(name.c_str());
    Qv::LogDebug(
        "QvSimulationFileManager: The object '%s' was already in memory, it will be recycled from file '%s'.\n",
        recycled->getName().c_str(), file.toNativePath().c_str());
    return recycled;
}

bool QvSimulationFileManagerImpl::canRecycle(QvExtension& present, QvObject const& definition) const
{
    QvObject const* const object = present.toObject();
    QvObject const* const owner = present.getOwner();
    return object && object->getDefinition().isSet() &&
           object->getCreationKey().uuid == definition.getCreationKey().uuid && !m_index->contains(*object) &&
           (!owner || owner == m_application->getApplicationObject()->getObjectProxy());
}

/// Adds the object to the list and to the application. False when the application refuses the object.
bool QvSimulationFileManagerImpl::enter(
    LoadedObject const& loaded, std::string const& loadName, QvUuid const& requestId, Matrix const& transform)
{
    QvObject& object = *loaded.object;
    if (!(transform == Matrix::kIdentity)) {
        if (auto* const mobile = implementationAs<IMobile>(&object)) {
            mobile->setWorldTransform(transform);
        }
    }
    m_loadedObjects.push_back(loaded);
    ++m_stateVersion;
    m_index->add(object, loadName);
    m_index->addRequest(object, requestId);
    afterWalk([this, held = loaded.object] {
        if (m_index->contains(*held)) { // Not unloaded before the walk ended.
            m_application->add(held.get());
        }
    });
    QvObject const* const root = m_application->getApplicationObject()->getObjectProxy();
    if (object.getOwner() == root || root->_hasToWait(&object)) {
        return true;
    }
    forget(object);
    return false;
}

void QvSimulationFileManagerImpl::noteLoaded(RunningLoad& load, QvObject& object, QvPlatform::File const& file)
{
    load.name = object.getName();
    m_index->addRequest(object, load.requestId);
    AssetInfo& request = m_requests[load.requestId];
    request.object = &object;
    request.objectName = load.name;
    _changeLocalLoadingStatus(load.requestId, file, load.name, eLoadingStatus::kLoaded);
}

void QvSimulationFileManagerImpl::_cleanUpUnloadedFile(QvPlatform::File const& file)
{
    for (auto ended = m_endedRequests.begin(); ended != m_endedRequests.end();) {
        auto const request = m_requests.find(*ended);
        // A request that failed on another process may have loaded its object here: it is still needed to unload that.
        bool const isOver = request->second.file == file && !request->second.object && !findRunningLoad("", *ended);
        if (isOver) {
            m_requests.erase(request);
            ended = m_endedRequests.erase(ended);
        } else {
            ++ended;
        }
    }
}

// Unloading. The public functions and _requestObjectUnload() ask all processes. On each, unloadHere() waits for a load
// in progress, _unloadObject() finds the object, and unloadFrom() removes it.

bool QvSimulationFileManagerImpl::unloadHere(std::string const& name, QvUuid const& requestId)
{
    if (RunningLoad* const load = findRunningLoad(name, requestId)) {
        load->unload = {name, requestId};
        return true;
    }
    return name.empty() ? _unloadObject(requestId) : _unloadObject(name, requestId);
}

bool QvSimulationFileManagerImpl::_unloadObject(QvUuid const& requestId)
{
    auto const entry = m_requests.find(requestId);
    if (entry == m_requests.end()) {
        Qv::LogWarn("QvSimulationFileManager: unload cannot validate request id '%s'.", requestId.toString().c_str());
        return false;
    }
    AssetInfo const request = entry->second;
    if (request.globalStatus == eLoadingStatus::kUnloaded) {
        return true;
    }
    if (request.object) {
        return _unloadObject(request.object->getName(), requestId);
    }
    auto const own = request.statusPerProcess.find(Monitoring::QvProcessID::currentProcessID());
    if (own != request.statusPerProcess.end() &&
        (own->second == eLoadingStatus::kInProgress || own->second == eLoadingStatus::kUnloaded)) {
        return true; // The object has left already, and the report is on its way.
    }
    awaitReports(requestId);
    _changeLocalLoadingStatus(requestId, request.file, request.objectName, eLoadingStatus::kInProgress);
    _changeLocalLoadingStatus(requestId, request.file, request.objectName, eLoadingStatus::kUnloaded);
    return true;
}

/// Makes the request wait until every process has reported its unload. Reports that came before this process was asked
/// still count.
void QvSimulationFileManagerImpl::awaitReports(QvUuid const& requestId)
{
    AssetInfo& request = m_requests[requestId];
    forgetLostProcesses(request);
    for (auto& [process, status] : request.statusPerProcess) {
        if (status != eLoadingStatus::kInProgress && status != eLoadingStatus::kUnloaded) {
            status = eLoadingStatus::kUnknown;
            request.yetToUnload.insert(process);
        }
    }
}

bool QvSimulationFileManagerImpl::_unloadObject(std::string const& name, QvUuid const& requestId)
{
    Qv::QvSmartPtr<QvObject> object(getObject(name));
    if (!object) {
        if (m_application) {
            notify(kObjectUnloadedEventID, requestId, "", Result::kRequestObjectUnavailable);
        }
        Qv::LogWarn("QvSimulationFileManager: Cannot find object '%s' to unload.", name.c_str());
        return false;
    }
    if (!m_index->startLeaving(*object)) {
        return true; // A hook that was told of the unload has asked for it again.
    }
    QvScopedProfilingSection const section(getApplicationContext().getProfiler(), FileManager::kUnloadSection);
    Qv::DepthGuard const operation(m_operationsInProgress);
    unloadFrom(*object, requestId);

    Qv::QvWeakPtr<QvObject> const remaining(object);
    object = nullptr;
    if (remaining.valid()) {
        Qv::LogInfo("QvSimulationFileManager: Object %s has references after unload.", name.c_str());
    }
    return true;
}

/// Removes the object even when some of the steps throw.
void QvSimulationFileManagerImpl::unloadFrom(QvObject& object, QvUuid const& requestId)
{
    std::string const name = object.getName();
    QvPlatform::File const file(object.getDefinitionFileName().c_str());
    auto const loads = m_index->getRequests(object);
    Qv::AllSteps steps;
    bool isDone = true;
    auto const attempt = [&](auto const& step) { isDone = steps.run(step) && isDone; };
    auto const tell = [&](EventId event, Result result) {
        if (m_application) {
            attempt([&] { notify(event, requestId, name, result); });
        }
    };
    for (QvUuid const& load : loads) {
        awaitReports(load);
        m_requests[load].mayBeRepeated = true;
        attempt([&] { _changeLocalLoadingStatus(load, file, name, eLoadingStatus::kInProgress); });
    }
    if (m_application && !loads.empty()) { // The object leaves all processes.
        attempt([&] { getApplicationContext().getData()->m_extensionBroadcaster->popAllBelow(object); });
    }
    attempt([&] { leaveApplication(object); });
    tell(kObjectAboutToUnloadID, Result::kRequestSucceeded);
    attempt([&] { forget(object); });
    tell(kObjectUnloadedEventID, isDone ? Result::kRequestSucceeded : Result::kRequestFailed);
    for (QvUuid const& load : loads) {
        attempt([&] {
            _changeLocalLoadingStatus(
                load, file, name, isDone ? eLoadingStatus::kUnloaded : eLoadingStatus::kLoadingFailed);
        });
    }
    steps.finish();
}

void QvSimulationFileManagerImpl::leaveApplication(QvObject& object)
{
    if (!m_application) {
        return;
    }
    LoadedObject const* const record = findRecord(&object);
    bool const isHidden = record && !record->active;
    bool const isLater = getApplicationContext().isProcessingUpdate();
    afterWalk([this, isHidden, isLater, leaving = Qv::QvSmartPtr<QvObject>(&object)] {
        if (isHidden) {
            m_application->getContentDispatcher()->unignoreExtension(leaving.get());
        }
        m_application->remove(leaving.get());
        if (isLater && m_index->contains(*leaving)) { // Loaded again during the walk.
            m_application->add(leaving.get());
        }
    });
}

/// Removes the object from the list, which may destroy the object.
void QvSimulationFileManagerImpl::forget(QvObject& object)
{
    for (QvUuid const& load : m_index->getRequests(object)) {
        m_requests[load].object = nullptr;
    }
    m_index->remove(object);
    ++m_stateVersion;
    if (LoadedObject* const record = findRecord(&object)) {
        // Destroyed after the erase(): the end of an object calls hooks, which must not find it in the list.
        LoadedObject const released = std::move(*record);
        m_loadedObjects.erase(m_loadedObjects.begin() + (record - m_loadedObjects.data()));
    }
}

} // namespace QvSim
