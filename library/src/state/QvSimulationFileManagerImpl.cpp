/*
 * Sets up the manager of a process's loaded objects, ties it to an application and its events,
 * answers queries and empties the manager again. onAddToApplication() routes the FileManager
 * events to their handlers. Loading enters an object in both m_loadedObjects and m_index, forget()
 * takes it out of both, and the queries here read them. m_application is null outside an
 * application, and then nothing can be loaded. Of the three ways to empty the manager, clean()
 * asks all processes to unload, _leaveContent() unloads on this process alone, and
 * _forgetContent() also resets the requests and clears the pre-loaded objects.
 */
#include "state/QvSimulationFileManagerImpl.h"

#include "FileManagerConstants.h"
#include "LoadedObjectIndex.h"
#include "Qv/AllSteps.h"
#include "QvPlatform/Directory.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "application/QvApplication.h"
#include "events/EventManagerInternal.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/SystemProcessesMonitor.h"

#include <algorithm>
#include <utility>

namespace QvSim {

QvFactoryKey const QvSimulationFileManagerImpl::kInternalFactoryKey{
    QvUuid("46728548-BA74-4C4D-9448-3DBDEC6D1295"), "Application", "Simulation File Manager", ""};

namespace FileManager {

namespace {

constexpr char kApplication[] = "Application";
constexpr char kNetwork[] = "Network";

} // namespace

QvProfilingSectionInfo const* const kLoadSection =
    QvProfiler::registerSection("QvSimulationFileManager.Load", kApplication, "Load Object");
QvProfilingSectionInfo const* const kUnloadSection =
    QvProfiler::registerSection("QvSimulationFileManager.Unload", kApplication, "Unload Object");
QvProfilingSectionInfo const* const kPreloadSection =
    QvProfiler::registerSection("QvSimulationFileManager.Preload", kApplication, "Preload Objects");
QvProfilingSectionInfo const* const kUnloadPreloadedSection =
    QvProfiler::registerSection("QvSimulationFileManager.UnloadPreloaded", kApplication, "Unload Preload Objects");
QvProfilingSectionInfo const* const kActivateSection =
    QvProfiler::registerSection("QvSimulationFileManager.Activate", kApplication, "Activate an Object");
QvProfilingSectionInfo const* const kDeactivateSection =
    QvProfiler::registerSection("QvSimulationFileManager.Deactivate", kApplication, "Deactivate an Object");
QvProfilingSectionInfo const* const kSerializeSection = QvProfiler::registerSection(
    "QvSimulationFileManager.SerializeActiveStatuses", kNetwork, "Serialize Active Statuses");
QvProfilingSectionInfo const* const kSerializePoolsSection =
    QvProfiler::registerSection("ObjectPool", kNetwork, "Serialize Active Statuses for Object Pool");
QvProfilingSectionInfo const* const kSerializeObjectsSection =
    QvProfiler::registerSection("Objects", kNetwork, "Serialize Active Statuses for Other Objects.");
QvProfilingSectionInfo const* const kSetDataSection =
    QvProfiler::registerSection("SetData", kNetwork, "Set the Serialization Data.");

// _processLoadObjectEvent() reads the payload in this order: request id, name, file, transform,
// announcing host, announcing process. The sender of a new request stops after the transform. A
// payload that ends before the file is dropped.
EventId const kLoadObject = EventManagerInternal::createInternalEventId("QvSimulationFileManager: Load Object");
EventId const kCancelLoadingObject =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Cancel Loading Object");
// The payload starts with the name under which the object was loaded, not a later one, then the id
// of the unload request, then the ids of the loads that the sender knows for that name. The
// receiver compares these ids with its own object before it unloads it.
EventId const kUnloadObject = EventManagerInternal::createInternalEventId("QvSimulationFileManager: Unload Object");
EventId const kPreLoadObjects =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Pre-Load Objects");
EventId const kUnloadPreLoadedObjects =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Unload Pre-Loaded Objects");
EventId const kClearPreLoadedObjects =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Clear Pre-Loaded Objects");
EventId const kActivatePreLoadedObject =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Activate a Pre-Loaded Object");
EventId const kActivateLoadedObject =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Activate a Loaded Object");
EventId const kDeactivateObjectByName =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Deactivate an Object by name");
EventId const kFileStatus = EventManagerInternal::createInternalEventId("QvSimulationFileManager: File Status");
EventId const kRequestStatus = EventManagerInternal::createInternalEventId("QvSimulationFileManager: Request Status");

} // namespace FileManager

QvSmartInterface<QvSimulationFileManagerImpl> QvSimulationFileManagerImpl::create(
    QvSmartInterface<SystemProcessesMonitor> monitor)
{
    Qv::QvSmartPtr<QvExtension> const proxy(new QvExtension);
    auto* const manager = new QvSimulationFileManagerImpl(std::move(monitor), proxy.get());
    manager->setFactoryKey(kInternalFactoryKey);
    return QvSmartInterface<QvSimulationFileManagerImpl>(proxy);
}

// Null for a detached context, and also when the context's file manager is of another class. A
// facade's Request counts as arrived only if this finds a manager.
QvSmartInterface<QvSimulationFileManagerImpl> QvSimulationFileManagerImpl::getFrom(ApplicationContext const& context)
{
    auto const data = context.getData();
    return data ? dynamic_cast<QvSimulationFileManagerImpl*>(data->m_simulationFileManager) : nullptr;
}

QvSimulationFileManagerImpl::QvSimulationFileManagerImpl(
    QvSmartInterface<SystemProcessesMonitor> monitor, QvExtension* proxy)
    : IExtension(proxy, 0)
    , ISlaveDataProducer(proxy)
    , m_dumpInternalStatus("Dump Internal Status", false, proxy->getInputContainer())
    , m_dumpFile("Dump File",
          Qv::QvString<512>(QvPlatform::Directory(QvPlatform::Directory::kTemporary)
                                .file("QvSimulationFileManagerImpl_Dump.csv")
                                .toNativePath()),
          proxy->getInputContainer())
    , m_processMonitor(std::move(monitor))
    , m_index(std::make_unique<LoadedObjectIndex>(m_loadedObjects))
{
    m_dumpFile.setNameFilters({"Comma-Separated Values File (*.csv)"});
}

QvSimulationFileManagerImpl::~QvSimulationFileManagerImpl()
{
    // An exception that left the destructor would end the program, so a failed unload is only
    // logged.
    try {
        clean();
    } catch (...) {
        Qv::LogErrorNoThrow("QvSimulationFileManager: an object could not be unloaded when the manager ended.\n");
    }
    // The handlers are bound to this object, so none may stay registered once it is gone, whether
    // or not clean() has failed.
    m_eventListeners.unregister();
}

// The application

void QvSimulationFileManagerImpl::onAddToApplication(QvApplication* application)
{
    m_application = application;
    EventManager& events = *application->getApplicationContext().getEventManager();
    // Collects each registration in m_eventListeners, so that a single unregister() ends them all
    // when the manager leaves the application.
    auto const listen = [&](EventId event, void (QvSimulationFileManagerImpl::*handler)(EventData const&)) {
        m_eventListeners << events.registerListener(event, this, handler);
    };
    using Self = QvSimulationFileManagerImpl;
    listen(FileManager::kLoadObject, &Self::_processLoadObjectEvent);
    listen(FileManager::kCancelLoadingObject, &Self::_processCancelLoadingEvent);
    listen(FileManager::kUnloadObject, &Self::_processUnloadObjectEvent);
    listen(FileManager::kActivateLoadedObject, &Self::_processActivateObjectEvent);
    listen(FileManager::kDeactivateObjectByName, &Self::_processDeactivateObjectByNameEvent);
    listen(QvApplication::kNewNetworkApplicationAddedEvent, &Self::_onNewNetworkApplicationAdded);
    listen(FileManager::kPreLoadObjects, &Self::_processPreLoadObjectsEvent);
    listen(FileManager::kClearPreLoadedObjects, &Self::_processClearPreLoadedObjectsEvent);
    listen(FileManager::kActivatePreLoadedObject, &Self::_processActivatePoolObjectEvent);
    listen(FileManager::kUnloadPreLoadedObjects, &Self::_processUnloadPreLoadedObjectsEvent);
    listen(FileManager::kFileStatus, &Self::_processLoadingStatusEvent);
    listen(FileManager::kRequestStatus, &Self::_processRequestStatusEvent);

    m_dumpObserver.destroy();
    m_dumpObserver =
        m_dumpInternalStatus.addObserver([this](QvData::FieldBase const&) { _onDumpInternalStatusChanged(); });
}

// Stops the timer, the observer and the event handlers before m_application becomes null. The
// loaded objects stay in the list: an unload after this still takes them out of it, but tells
// neither other processes nor the facades.
void QvSimulationFileManagerImpl::onRemoveFromApplication(QvApplication*)
{
    m_globalStatusesDirty = false;
    m_statusTimer.stop();
    m_statusTimer.reset();
    m_dumpObserver.destroy();
    m_eventListeners.unregister();
    m_application = nullptr;
}

/// Calls at once, but never while the application walks its modules: then right after the walk.
void QvSimulationFileManagerImpl::afterWalk(std::function<void()> call) const
{
    ApplicationContext const context = getApplicationContext();
    if (!context.isProcessingUpdate()) {
        call();
        return;
    }
    // The manager may be destroyed or leave its application while the call waits in the queue.
    // Callers such as enter() capture `this` and use m_application unchecked, so the call is
    // dropped in both cases.
    QvWeakInterface<QvSimulationFileManagerImpl> const self(getProxy());
    context.executeLater([self, call = std::move(call)] {
        if (self && self->m_application) {
            call();
        }
    });
}

// Listeners and queries

void QvSimulationFileManagerImpl::registerListener(Listener* listener)
{
    // With one entry per listener, a single unregisterListener() is enough to remove it.
    if (std::find(m_listeners.begin(), m_listeners.end(), listener) != m_listeners.end()) {
        Qv::LogWarn("QvSimulationFileManager: listener already present, won't add it twice.\n");
        return;
    }
    m_listeners.push_back(listener);
}

void QvSimulationFileManagerImpl::unregisterListener(Listener* listener)
{
    auto const entry = std::find(m_listeners.begin(), m_listeners.end(), listener);
    if (entry != m_listeners.end()) {
        m_listeners.erase(entry);
    }
}

// Looks for the present name on this process. An object that was renamed here is found under its
// former name only by findByLoadName() of the index.
QvObject* QvSimulationFileManagerImpl::getObject(std::string const& name)
{
    return m_index->find(name);
}

// Answers the live list, not a copy. A load or unload changes it and may invalidate iterators and
// references, so don't call either while walking it; forEachLoadedName() is made for that.
std::vector<QvSimulationFileManager::LoadedObject> const& QvSimulationFileManagerImpl::getAllObjects() const
{
    return m_loadedObjects;
}

bool QvSimulationFileManagerImpl::hasOperationInProgress() const
{
    // A count and not a flag, because operations nest. An unload requested during a load runs at
    // the end of _loadObject() while the load's guard still lives: the count goes 1, 2, 1, 0.
    return m_operationsInProgress > 0;
}

int QvSimulationFileManagerImpl::getRestoreStatePriority() const
{
    return 0;
}

QvSimulationFileManager::LoadedObject* QvSimulationFileManagerImpl::_getLoadedObject(std::string const& name)
{
    // For an unknown name the index gives null, which matches no record that enter() adds, so the
    // answer is null as well.
    return findRecord(m_index->find(name));
}

// The pointer leads into m_loadedObjects and holds only until the list changes. forget() also
// computes the position to erase from it.
QvSimulationFileManager::LoadedObject* QvSimulationFileManagerImpl::findRecord(QvObject const* object)
{
    auto const record = std::find_if(m_loadedObjects.begin(), m_loadedObjects.end(),
        [&](LoadedObject const& loaded) { return loaded.object == object; });
    return record == m_loadedObjects.end() ? nullptr : &*record;
}

/// Goes through the list from its end. `call` may load and unload objects, or fail to unload one: each place of the
/// list gets one call, so that the loop ends.
void QvSimulationFileManagerImpl::forEachLoadedName(std::function<void(std::string const&)> const& call) const
{
    Qv::AllSteps steps;
    // With three objects and no change, `next` goes 3, 2, 1. If the first call unloads two of
    // them, one is left and min(2, 1) goes on with place 1 instead of reading past the end.
    for (std::size_t next = m_loadedObjects.size(); next > 0; next = std::min(next - 1, m_loadedObjects.size())) {
        // A copy, because the call may destroy the object that owns the name.
        std::string const name = m_loadedObjects[next - 1].object->getName();
        steps.run([&] { call(name); });
    }
    steps.finish();
}

void QvSimulationFileManagerImpl::clean()
{
    Qv::AllSteps steps;
    // unloadObject() also sends the request to the other processes while there is an application.
    // A failure here must not keep the reports below from being queued.
    steps.run([&] { forEachLoadedName([this](std::string const& name) { unloadObject(name); }); });
    if (m_application) {
        // Reports are sent at the end of a frame. If the application ends now, there is none, so they are sent by this
        // call.
        QvWeakInterface<QvSimulationFileManagerImpl> const self(getProxy());
        // The weak reference is needed because the destructor calls clean(), too: the manager may
        // be gone when the queue gets to this.
        getApplicationContext().executeLater([self] {
            if (self) {
                self->_sendPendingStatuses();
            }
        });
    }
    steps.finish();
}

void QvSimulationFileManagerImpl::_leaveContent()
{
    Qv::AllSteps steps;
    // Comes first, so that the reports still pending go out before the index forgets the requests
    // they belong to.
    steps.run([&] { _sendPendingStatuses(); });
    // The requests go on without this process, which must not report that their objects are unloaded.
    m_index->forgetRequests();
    // _unloadObject() sends no unload request, unlike unloadObject(). As the index has no requests
    // any more, unloadFrom() reports no status and leaves the object's entries in the broadcaster
    // alone.
    steps.run([&] { forEachLoadedName([this](std::string const& name) { _unloadObject(name, QvUuid::NullUuid()); }); });
    steps.finish();
}

void QvSimulationFileManagerImpl::_forgetContent()
{
    Qv::AllSteps steps;
    steps.run([&] { _leaveContent(); });
    for (auto& [id, request] : m_requests) {
        // forget() clears this pointer only for requests that the index still knows, and
        // _leaveContent() has made it forget them. If it stayed set, repeatIfLoaded() would answer
        // a repeated request with the old object instead of loading it.
        request.object = nullptr; // Somebody may still hold it.
        // Otherwise _processLoadObjectEvent() would ignore the load requests that these processes
        // announce again.
        request.yetToUnload.clear(); // What others announce to this process from now on is new to it.
        // The entry stays in the map. Once it counts as unloaded, a later unload by its id
        // succeeds without doing anything.
        setGlobalStatus(id, request, eLoadingStatus::kUnloaded);
    }
    steps.run([&] { _clearPreLoadedObjects(); });
    steps.finish();
}

} // namespace QvSim
