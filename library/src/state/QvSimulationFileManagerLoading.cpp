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

/// Stands for the name that the file gives its object.
constexpr char kNamePlaceholder[] = "${NAME}";

/// For the facades of this process.
void notify(EventId event, QvUuid const& requestId, std::string const& text, Result result)
{
    EventManagerInternal::sendEventLocallyImmediately(
        event, EventData() << requestId << text << static_cast<std::int32_t>(result));
}

bool isFrom(QvObject const& object, QvPlatform::File const& file)
{
    return object.getDefinitionFileName() == Qv::QvString<512>(makeFullPath(file.toNativePath()));
}

} // namespace

/// Lives as long as the load. Listeners may unload the object meanwhile: then it comes and goes again, as on the other
/// processes.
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
    /// The requested one, then that of the object.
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
        steps.run([&] {
            EventManagerInternal::sendEventRemotelyImmediately(
                FileManager::kLoadObject, EventData() << requestId << name << file << transform);
        });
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
    Qv::AllSteps steps;
    if (m_application) {
        QvObject const* const object = getObject(name);
        steps.run([&] {
            EventManagerInternal::sendEventRemotelyImmediately(FileManager::kUnloadObject,
                EventData() << (object ? m_index->getLoadName(*object) : name) << requestId);
        });
    }
    bool isUnloaded = false;
    steps.run([&] { isUnloaded = unloadHere(name, requestId); });
    if (!isUnloaded && !name.empty()) {
        m_unheardObjects.insert_or_assign(name, Timer::Time());
    }
    steps.finish();
    return isUnloaded;
}

// Requests of the others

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
    readPayload(data, transform);
    _loadObject(QvPlatform::File(file), name, requestId, transform);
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
        // It may be called something else here.
        QvObject const* const object = m_index->findByLoadName(name);
        unloadHere(object ? std::string(object->getName()) : name, requestId);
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

/// Every process hears again of the objects that it has when another one joins. Null for others.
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
        // Another process asked for it at the same time.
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

/// The ids follow from the names, so that all processes and runs have the same. Who still holds an object that was
/// unloaded gets it back. Null when there can be no instance.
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

/// Takes the object into the list and the application; false when that refuses it.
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
        if (m_index->contains(*held)) { // It may be unloaded again by now.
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
        // Objects that other processes failed to load are still there to be unloaded.
        bool const isOver = request->second.file == file && !request->second.object && !findRunningLoad("", *ended);
        if (isOver) {
            m_requests.erase(request);
            ended = m_endedRequests.erase(ended);
        } else {
            ++ended;
        }
    }
}

// Unloading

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
        return true; // It has left already, which the others are about to hear.
    }
    awaitReports(requestId);
    _changeLocalLoadingStatus(requestId, request.file, request.objectName, eLoadingStatus::kInProgress);
    _changeLocalLoadingStatus(requestId, request.file, request.objectName, eLoadingStatus::kUnloaded);
    return true;
}

/// Every process has to report its unload. Some may have done so before this one was asked.
void QvSimulationFileManagerImpl::awaitReports(QvUuid const& requestId)
{
    AssetInfo& request = m_requests[requestId];
    forgetLostProcesses(request);
    for (auto& [process, status] : request.statusPerProcess) {
        if (status != eLoadingStatus::kInProgress && status != eLoadingStatus::kUnloaded) {
            status = eLoadingStatus::kUnknown;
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
        return true; // Asked for by somebody who hears that it leaves.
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

/// What fails on the way out keeps nothing here: the object leaves all the same.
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
        attempt([&] { _changeLocalLoadingStatus(load, file, name, eLoadingStatus::kInProgress); });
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
        if (isLater && m_index->contains(*leaving)) { // It was loaded again meanwhile.
            m_application->add(leaving.get());
        }
    });
}

/// Takes the object out of the list, which may have been its last owner.
void QvSimulationFileManagerImpl::forget(QvObject& object)
{
    for (QvUuid const& load : m_index->getRequests(object)) {
        m_requests[load].object = nullptr;
    }
    m_index->remove(object);
    ++m_stateVersion;
    if (LoadedObject* const record = findRecord(&object)) {
        // The end of an object calls hooks: they find the list as it is afterwards.
        LoadedObject const released = std::move(*record);
        m_loadedObjects.erase(m_loadedObjects.begin() + (record - m_loadedObjects.data()));
    }
}

} // namespace QvSim
