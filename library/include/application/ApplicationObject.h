#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "QvData/DelegateConnection.h"
#include "QvData/EnumField.h"
#include "QvData/Field.h"
#include "application/QvSimulatorModuleSequence.h"
#include "application/eApplicationMode.h"
#include "application/eCommunicationModel.h"
#include "application/eSynchronizationMode.h"
#include "extensions/IApplicationExtension.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IExtension.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "objects/ExtensionList.h"
#include "objects/IAcceptSimulatorModule.h"
#include "objects/IObject.h"

#include <cstdint>
#include <memory>
#include <string>

namespace Qv {

class AllSteps;

} // namespace Qv

namespace QvSim {

namespace Monitoring {

class ProcessMonitorModule;

} // namespace Monitoring

class ApplicationContextData;
class ApplicationModule;
class ConnectionModule;
class ControlPresetModule;
class ISlaveDataListener;
class ISlaveDataPlayer;
class NetworkConfiguration;
class ProfilerModule;
class QvContentDispatcher;
class QvContentSerialization;
class QvRoleSeatModule;
class QvTimeSyncInterface;
class SlaveData;

/// Hosts may set this before they make an application. With 2, the application offers its content to its own modules
/// and to the dynamics engine, but to no other module that is added. Other values have no effect.
extern int gDefaultApplicationType;

/// The root of everything that a running application holds. It makes the application's own modules, runs the module
/// sequence, offers content to the modules and publishes the state of the application in its output fields. In every
/// frame it sends one replication frame to the slaves or, on a slave, takes one from the master.
///
/// The application owns it. Belongs to the simulation thread.
class ApplicationObject : public IObject,
                          public IApplicationExtension,
                          public IAcceptSimulatorModule,
                          public IApplicationInternal
{
public:
    static QvFactoryKey const kInternalFactoryKey;
    /// Hertz.
    static constexpr double kSmallestFrameRate = 0.0001;

    static QvSmartInterface<ApplicationObject> create();

    explicit ApplicationObject(QvObject* proxy);
    ~ApplicationObject() override;

    /// The application's own modules come and go with the application; null detaches.
    void setApplication(QvApplication* application);

    /// The application's own modules are accepted only while this object makes them.
    bool isCompatible(QvExtension* extension) const override;
    bool onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;
    void onAddToApplication(QvApplication* application) override;
    void onRemoveFromApplication(QvApplication* application) override;

    /// These two ask no other process: they are for changes that all have agreed on.
    void setApplicationModeImmediately(eApplicationMode mode);
    void setPauseImmediately(bool paused);
    void setDataStorePath(std::string const& path);
    /// Loads the control presets of the data store in the next frame.
    void loadControlPresets();
    void _enableNetwork(bool enable);

    bool isMaster() const;
    bool isSlave() const;
    /// Moves frame number and simulation time on.
    void tickTime();
    void setSimulationTime(double time);
    void setSimulationFrame(std::uint32_t frame);
    void sendSlaveData();
    void receiveSlaveData();
    void _playSlaveData();

    QvData::Field<eSynchronizationMode> m_synchronizationMode;
    QvData::Field<double> m_simulationFrameRate;
    QvData::Field<eCommunicationModel> m_communicationModel;
    QvData::Field<eApplicationMode> m_applicationMode;
    QvData::Field<std::string> m_dataStorePath;
    QvData::Field<std::string> m_node;
    QvData::Field<bool> m_syncDoneByGraphicsModule;

    QvContentDispatcher* getContentDispatcher() const;

    QvSimulatorModuleSequence const& getModuleSequence() const { return m_moduleSequence; }

    /// The modules that were added, without the application's own, in the order of addition.
    Qv::QvArray<QvSmartInterface<ISimulatorModule>> const& getModules() const { return m_modules; }

    /// The other extensions that were added, in the order of addition. Valid until an extension comes or goes.
    Qv::QvArray<QvSmartInterface<IExtension>> const& getExtensions() const { return m_extensions.get(); }

    /// The application's own modules, in the order of creation.
    Qv::QvArray<QvSmartInterface<IExtension>> const& getInternals() const { return m_internals; }

    /// Null while the object is attached to no application.
    ApplicationModule* getApplicationModule() const;
    ProfilerModule* getProfilerModule() const;

    /// Answers what replicates the content in the present role of the process (master, slave or alone), and makes a new
    /// one when the role has changed. Callers have to hold the answer: a value that is applied may change the role.
    /// Null while the object is attached to no application.
    std::shared_ptr<QvContentSerialization> updateContentSerialization();

private:
    void leaveContentSerialization();
    void createInternalModules(ApplicationContextData& services);
    template <class T>
    QvSmartInterface<T> addInternal(QvSmartInterface<T> const& module, char const* name);
    void becomeMaster(bool master);
    /// To be asked after each hook of an addition: the hook may have removed the extension, and the lists must not take
    /// it in.
    bool isChild(QvExtension const& extension) const;
    void addModule(QvExtension* extension);
    void removeModule(QvExtension* extension);
    void addContent(QvExtension* extension, Qv::AllSteps& steps);
    void removeContent(QvExtension* extension, Qv::AllSteps& steps);
    void observeVSync(QvExtension* graphicsModule);
    static void disableKinematicChannel(NetworkConfiguration& network, QvExtension const& extension);
    void notifyModulesOfModeChange(eApplicationMode previous, eApplicationMode next);
    void notifySlaveDataListeners(SlaveData& frame);

    int m_applicationType;
    Qv::QvSmartPtr<QvContentDispatcher> m_contentDispatcher;
    QvSimulatorModuleSequence m_moduleSequence;
    Qv::QvArray<QvSmartInterface<ISimulatorModule>> m_modules;
    /// Mutable, because get() closes the gaps that removals leave.
    mutable ExtensionList<QvSmartInterface<IExtension>> m_extensions;
    Qv::QvArray<QvSmartInterface<IExtension>> m_internals;
    QvSmartInterface<ProfilerModule> m_profilerModule;
    QvSmartInterface<Monitoring::ProcessMonitorModule> m_processMonitorModule;
    QvSmartInterface<ApplicationModule> m_applicationModule;
    QvSmartInterface<ConnectionModule> m_connectionModule;
    QvSmartInterface<QvRoleSeatModule> m_roleSeatModule;
    QvSmartInterface<ControlPresetModule> m_controlPresetModule;
    QvData::DelegateConnection m_vSyncObserver;
    /// True while the application's own modules are added or removed.
    bool m_internalPhase = false;
    bool m_hasDynamicsEngine = false;
    QvSmartInterface<NetworkConfiguration> m_networkConfiguration;
    std::shared_ptr<QvContentSerialization> m_contentSerialization;
    std::unique_ptr<SlaveData> m_slaveData;
    Qv::QvArray<QvSmartInterface<ISlaveDataListener>> m_slaveDataListeners;
    QvSmartInterface<ISlaveDataPlayer> m_slaveDataPlayer;
    std::unique_ptr<QvTimeSyncInterface> m_timeSync;
    std::uint64_t m_sequenceNumber = 0;
    float m_frameTimestamp = 0;
    /// Empty between the notifications: only its memory is used again.
    Qv::QvArray<QvSmartInterface<ISlaveDataListener>> m_notifiedListeners;
};

} // namespace QvSim
