#pragma once

#include "Qv/QvString.h"
#include "QvData/DelegateConnection.h"
#include "QvData/Field.h"
#include "QvData/FilenameField.h"
#include "QvPlatform/File.h"
#include "QvPlatform/Timer.h"
#include "application/ISlaveDataProducer.h"
#include "events/EventData.h"
#include "events/EventListenerList.h"
#include "extensions/IApplicationExtension.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IExtension.h"
#include "extensions/IExtensionState.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "extensions/QvWeakInterface.h"
#include "monitoring/QvProcessID.h"
#include "objects/IObject.h"
#include "state/QvSimulationFileManager.h"
#include "state/QvSimulationFileManagerFacade.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace QvSim {

class ApplicationContext;
class LoadedObjectIndex;
class SystemProcessesMonitor;

/// The simulation file manager of the application, which makes and owns it.
///
/// Every process has one. A process carries out a request at once and sends it to the others by event. Each process
/// tells all others how far it has come with a request; from these reports each derives the same global status.
///
/// Everything runs on the simulation thread; other threads go through QvSimulationFileManagerFacade. Listeners may call
/// the manager: it acts at once, but unloads an object that is being loaded only after the load. While the application
/// walks over its modules, objects enter and leave it only after the walk, and pooled objects cannot be activated.
class QvSimulationFileManagerImpl : public QvSimulationFileManager,
                                    public IApplicationInternal,
                                    public IApplicationExtension,
                                    public IExtension,
                                    public IExtensionState,
                                    public ISlaveDataProducer
{
public:
    using Matrix = QvMath::Matrix44T<double>;
    using ObjectHandle = QvSmartInterface<IObject>;
    using RequestResult = QvSimulationFileManagerFacade::Listener::RequestResult;
    /// The words of an instance's content id.
    using InstanceKey = std::pair<std::uint64_t, std::uint64_t>;

    /// A request to load or unload an object, and how far each process has come with it.
    struct AssetInfo
    {
        QvPlatform::File file;
        std::string objectName;
        QvWeakInterface<IObject> object;
        /// The request ends without the reports of processes that have not answered.
        bool canceled = false;
        /// The same request may have loaded an object before, as this process has made it or has unloaded an object of
        /// it. Reports of an unload may then be about the earlier object.
        bool mayBeRepeated = false;
        eLoadingStatus globalStatus = eLoadingStatus::kUnknown;
        std::map<Monitoring::QvProcessID, eLoadingStatus> statusPerProcess;
        /// Processes that may still have the object, which this one has unloaded.
        std::set<Monitoring::QvProcessID> yetToUnload;
    };

    /// Instances of one file that were made in advance. Those in use are offered to the modules, the others are not.
    struct LoadedObjectsPool
    {
        ObjectHandle definition;
        std::map<InstanceKey, ObjectHandle> active;
        std::map<InstanceKey, ObjectHandle> inactive;
        /// Inactive instances that this slave has asked the master to activate.
        std::set<InstanceKey> requested;
    };

    static QvFactoryKey const kInternalFactoryKey;

    static QvSmartInterface<QvSimulationFileManagerImpl> create(QvSmartInterface<SystemProcessesMonitor> monitor);
    /// Empty for a context outside any application.
    static QvSmartInterface<QvSimulationFileManagerImpl> getFrom(ApplicationContext const& context);

    QvSimulationFileManagerImpl(QvSmartInterface<SystemProcessesMonitor> monitor, QvExtension* proxy);
    ~QvSimulationFileManagerImpl() override;

    /// Unloads all loaded objects, the last one first. Pools stay.
    void clean() override;
    QvObject* loadObject(std::string const& file, std::string const& name, Matrix const& transform) override;
    bool unloadObject(std::string const& name) override;
    bool unloadObject(QvObject* object) override;
    bool unloadObject(QvUuid const& requestId) override;
    QvObject* getObject(std::string const& name) override;
    std::vector<LoadedObject> const& getAllObjects() const override;
    /// True for hooks and listeners that are called while objects are loaded, unloaded, activated or deactivated.
    bool hasOperationInProgress() const override;
    eLoadingStatus getLoadingStatus(QvUuid const& requestId) const override;
    eLoadingStatus getLoadingStatus(std::string const& file) const override;
    void registerListener(Listener* listener) override;
    void unregisterListener(Listener* listener) override;
    /// A load in progress runs to its end, but the request counts as failed.
    bool cancelLoading(QvUuid const& requestId) override;

    void onStateSave(std::ostream& stream) override;
    void onStateRestore(std::istream& stream) override;
    void publishSlaveData(std::ostream& stream) override;
    void receiveSlaveData(std::istream& stream) override;
    int getRestoreStatePriority() const override;
    void onAddToApplication(QvApplication* application) override;
    void onRemoveFromApplication(QvApplication* application) override;
    void onPostUpdate() override;

    // The modules are offered active objects only. The master activates and deactivates; other processes send it a
    // request, and answer as if it had succeeded.

    /// Activates an instance from the pool of the file.
    ObjectHandle activate(std::string const& file, std::string const& name, Matrix const& transform);
    ObjectHandle activate(std::string const& name, Matrix const& transform);
    ObjectHandle activate(ObjectHandle const& object, Matrix const& transform);
    bool deactivate(std::string const& name);
    bool deactivate(ObjectHandle const& object);

    // Pools, on all processes. Only files whose object is of the type TypeUuids::kMechanism, which a dynamics plug-in
    // provides, have one.

    std::vector<ObjectHandle> preLoadObjects(std::string const& fileName, unsigned long count);
    /// Unloads inactive instances only, and answers how many.
    unsigned long unloadPreLoadedObjects(std::string const& fileName, unsigned long count);
    void clearPreLoadedObjects();

    // As loadObject() and unloadObject(), for requests that have an id already.
    QvObject* _requestObjectLoad(
        std::string const& file, std::string const& name, QvUuid const& requestId, Matrix const& transform);
    bool _requestObjectUnload(std::string const& name, QvUuid const& requestId);

    /// Reports what was loaded and unloaded since the last frame. For a process that leaves the network: the others
    /// wait for its reports.
    void _sendPendingStatuses();
    /// Unloads everything here only. For an application that has given up all its content, while other processes keep
    /// theirs.
    void _forgetContent();
    /// Unloads the loaded objects without telling the other processes. For an application that ends while the
    /// simulation goes on there.
    void _leaveContent();

private:
    /// A load in progress.
    struct RunningLoad;
    /// What a key frame or the master tells of a pool.
    struct PoolStatuses;
    struct ActiveStatuses;
    using PooledInstances = std::map<InstanceKey, ObjectHandle> LoadedObjectsPool::*;

    /// A call that every listener gets, and the warning that is logged when one throws.
    struct Report
    {
        char const* failure;
        std::function<void(Listener&)> call;
    };

    // A function with the name of a public one and an underscore, such as _loadObject(), does the same on this process
    // only.

    // QvSimulationFileManagerImpl.cpp

    void afterWalk(std::function<void()> call) const;
    LoadedObject* _getLoadedObject(std::string const& name);
    LoadedObject* findRecord(QvObject const* object);
    void forEachLoadedName(std::function<void(std::string const&)> const& call) const;

    // QvSimulationFileManagerLoading.cpp: loading and unloading on this process

    QvObject* _loadObject(
        QvPlatform::File const& file, std::string const& name, QvUuid const& requestId, Matrix const& transform);
    bool _unloadObject(std::string const& name, QvUuid const& requestId);
    bool _unloadObject(QvUuid const& requestId);
    void _makeUniqueName(std::string& name) const;
    void _cleanUpUnloadedFile(QvPlatform::File const& file);
    void _processLoadObjectEvent(EventData const& data);
    void _processUnloadObjectEvent(EventData const& data);
    RunningLoad* findRunningLoad(std::string const& name, QvUuid const& requestId) const;
    QvObject* repeatIfLoaded(QvUuid const& requestId, QvPlatform::File const& file);
    RequestResult runLoad(RunningLoad& load, QvPlatform::File const& file, Matrix const& transform);
    Qv::QvSmartPtr<QvObject> makeInstance(
        QvObject& definition, std::string const& name, QvPlatform::File const& file) const;
    bool canRecycle(QvExtension& present, QvObject const& definition) const;
    bool enter(
        LoadedObject const& loaded, std::string const& loadName, QvUuid const& requestId, Matrix const& transform);
    void noteLoaded(RunningLoad& load, QvObject& object, QvPlatform::File const& file);
    bool unloadHere(std::string const& name, QvUuid const& requestId);
    void awaitReports(QvUuid const& requestId);
    void unloadFrom(QvObject& object, QvUuid const& requestId);
    void leaveApplication(QvObject& object);
    void forget(QvObject& object);

    // QvSimulationFileManagerActivation.cpp

    ObjectHandle _activateObject(std::string const& name, bool applyTransform, Matrix const& transform);
    bool _deactivateObject(std::string const& name);
    void _processActivateObjectEvent(EventData const& data);
    void _processDeactivateObjectByNameEvent(EventData const& data);
    ObjectHandle findActiveInstance(std::string const& name) const;

    // QvSimulationFileManagerStatuses.cpp: how far the processes have come with each request

    void _changeLocalLoadingStatus(
        QvUuid const& requestId, QvPlatform::File const& file, std::string const& objectName, eLoadingStatus status);
    void _onLoadingStatusChanged(QvUuid const& requestId, QvPlatform::File const& file, std::string const& objectName,
        Monitoring::QvProcessID const& process, eLoadingStatus status);
    void _notifyGlobalLoadingStatus(
        QvUuid const& requestId, QvPlatform::File const& file, std::string const& objectName, eLoadingStatus status);
    void _setGlobalStatusesDirty();
    std::set<Monitoring::QvProcessID> const& _getProcesses();
    bool _cancelLoading(QvUuid const& requestId);
    void _sendAllLoadingStatus();
    void _processLoadingStatusEvent(EventData const& data);
    void _processRequestStatusEvent(EventData const& data);
    void _processCancelLoadingEvent(EventData const& data);
    void _onNewNetworkApplicationAdded(EventData const& data);
    void setGlobalStatus(QvUuid const& requestId, AssetInfo& request, eLoadingStatus status);
    void confirmAbsence(QvUuid const& requestId);
    void endRequest(QvUuid const& requestId, QvObject const& object);
    void addReport(char const* failure, std::function<void(Listener&)> call);
    void tellListeners();
    bool forgetLostProcesses(AssetInfo& request) const;
    std::vector<QvUuid> getOpenRequests() const;
    void endWithoutLostProcesses();
    void checkOpenRequests();
    void repeatOwnStatus(QvUuid const& requestId);
    void announce(QvObject& object);

    // QvSimulationFileManagerPools.cpp

    std::vector<ObjectHandle> _preLoadObjects(
        QvPlatform::File const& file, unsigned long count, std::vector<QvContentID> const& ids);
    ObjectHandle _activateObjectFromPool(QvPlatform::File const& file, std::string const& name, InstanceKey const& key,
        bool setTransform, Matrix const& transform);
    bool _deactivateObjectFromPool(QvPlatform::File const& file, InstanceKey const& key);
    bool _deactivateObjectFromPool(ObjectHandle const& instance);
    void _unloadPreLoadedObjects(QvPlatform::File const& file, std::vector<InstanceKey> const& keys);
    bool _clearPreLoadedObjects();
    void _processPreLoadObjectsEvent(EventData const& data);
    void _processUnloadPreLoadedObjectsEvent(EventData const& data);
    void _processClearPreLoadedObjectsEvent(EventData const& data);
    void _processActivatePoolObjectEvent(EventData const& data);
    void announcePools() const;
    ObjectHandle loadMechanism(QvPlatform::File const& file, int wanted);
    void addToPool(QvPlatform::File const& file, ObjectHandle const& instance);
    bool isPooled(QvPlatform::File const& file, InstanceKey const& key, PooledInstances instances) const;
    void moveInPool(QvPlatform::File const& file, InstanceKey const& key, PooledInstances from, PooledInstances to);
    void takeKeys(QvPlatform::File const& file, std::vector<InstanceKey> const& keys);
    void changeKey(QvPlatform::File const& file, InstanceKey const& former, InstanceKey const& key);
    std::vector<InstanceKey> getUnusedInstances(QvPlatform::File const& file, unsigned long count) const;
    void removeInstances(LoadedObjectsPool const& pool);

    // QvSimulationFileManagerState.cpp: which objects are active, for key frames and slaves, and what users may see

    void _serializeActiveStatuses(std::ostream& stream);
    void writePools(EventData& data) const;
    void writeLoadedObjects(EventData& data) const;
    void writeDefinitions(EventData& data) const;
    void _deserializeActiveStatuses(std::istream& stream);
    static ActiveStatuses readActiveStatuses(std::string const& block);
    void applyActiveStatuses(ActiveStatuses const& statuses);
    void findMovedPools(std::vector<PoolStatuses>& pools) const;
    void applyPools(std::vector<PoolStatuses> const& pools);
    bool hasPoolOrWarn(QvPlatform::File const& file);
    void applyLoadedObjects(std::vector<std::pair<InstanceKey, bool>> const& objects);
    void _onDumpInternalStatusChanged();
    void _dumpInternalStatus() const;
    void _dumpInternalStatusInOutput();

    QvData::Field<bool> m_dumpInternalStatus;
    QvData::Field<Qv::QvString<512>> m_dumpFile;
    QvApplication* m_application = nullptr;
    QvSmartInterface<SystemProcessesMonitor> m_processMonitor;
    /// Also processes that have left a short while ago.
    std::set<Monitoring::QvProcessID> m_processes;
    std::vector<LoadedObject> m_loadedObjects;
    std::map<QvPlatform::File, LoadedObjectsPool> m_pools;
    EventListenerList m_eventListeners;
    int m_operationsInProgress = 0;
    std::vector<Listener*> m_listeners;
    std::map<QvUuid, AssetInfo> m_requests;
    /// Reports that go out at the end of the frame.
    std::vector<EventData> m_pendingStatuses;
    QvData::DelegateConnection m_dumpObserver;
    /// Requests may be waiting for reports; m_statusTimer measures how long none has changed.
    bool m_globalStatusesDirty = false;
    Timer::Timer m_statusTimer;
    Timer::Time m_lastLossCheck;
    std::unique_ptr<LoadedObjectIndex> m_index;
    std::vector<RunningLoad*> m_runningLoads;
    /// Requests that failed or whose object was unloaded. They are kept until their file is loaded again.
    std::set<QvUuid> m_endedRequests;
    std::deque<Report> m_reports;
    bool m_isTellingListeners = false;
    /// Grows with every change of the pools, of the loaded objects and of which are active.
    std::uint64_t m_stateVersion = 1;
    /// The block that _serializeActiveStatuses() wrote last. Valid while m_activeStatusesVersion equals m_stateVersion.
    EventData m_activeStatuses;
    std::uint64_t m_activeStatusesVersion = 0;
    /// The last block from the master's frames, and m_stateVersion after it was applied. An equal one is skipped.
    std::string m_receivedStatuses;
    /// Where the next block is read: a member, so that its memory is used again.
    std::string m_incomingStatuses;
    std::uint64_t m_receivedVersion = 0;
    /// Pools that a key frame or the master has, but not this process. Each is warned of once.
    std::set<QvPlatform::File> m_missingPools;
};

} // namespace QvSim
