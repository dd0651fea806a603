/*
 * Forms the root object of an application: it creates the internal modules, publishes them as
 * services in the context data and keeps the lists of modules and content up to date. Added
 * extensions go to addModule() or addContent(), removed ones to removeModule() or removeContent();
 * a dynamics engine among them makes this process the master on the network. While m_internalPhase
 * is set, the object adds or removes its own modules, and several rules for other extensions are
 * turned round or skipped. onAddToApplication() must come before mode or pause changes, since
 * these use the application module created there. onRemoveFromApplication() takes the services
 * back first, then lets waiting functions run and removes the modules last.
 */
#include "application/ApplicationObject.h"

#include "Qv/AllSteps.h"
#include "Qv/FlagGuard.h"
#include "Qv/ForEachRemaining.h"
#include "QvPlatform/Directory.h"
#include "QvPlatform/Filesystem.h"
#include "QvPlatform/Log.h"
#include "application/AnimationModule.h"
#include "application/ApplicationModule.h"
#include "application/ExecuteLaterManager.h"
#include "application/FeatureSet.h"
#include "application/ISlaveDataListener.h"
#include "application/ISlaveDataPlayer.h"
#include "application/Python3Manager.h"
#include "application/QvApplication.h"
#include "application/QvSimulatorModule.h"
#include "application/RemoteAccessManagerInternal.h"
#include "connections/ConnectionModule.h"
#include "distribution/NetworkConfiguration.h"
#include "distribution/QvContentSerialization.h"
#include "distribution/QvTimeSyncInterface.h"
#include "distribution/SlaveData.h"
#include "events/QvEventDispatcher.h"
#include "extensions/CallPlugin.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/TypeUuids.h"
#include "modules/ConfigurationModule.h"
#include "modules/KeyFrameModule.h"
#include "monitoring/MetricsManagerImplementation.h"
#include "monitoring/ProcessMonitorModule.h"
#include "monitoring/ProfilerModule.h"
#include "monitoring/SystemProcessesMonitor.h"
#include "monitoring/UnitSystemImplementation.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvObject.h"
#include "state/QvSimulationFileManagerImpl.h"
#include "stations/ControlPresetModule.h"
#include "stations/QvRoleSeatModule.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <mutex>

namespace QvSim {

// Read once in the constructor of ApplicationObject. A later change affects only objects created
// after it.
int gDefaultApplicationType = 0;

QvFactoryKey const ApplicationObject::kInternalFactoryKey{
    QvUuid("4836E8FA-6BDB-4D3F-8BFC-3846EAA48030"), "Application", "Object", ""};

namespace {

QvFactoryKey const kRemoteAccessKey{
    QvUuid(TypeUuids::kRemoteAccessModule), "Application", "Remote Access Module", "QvRemoteAccessPlugin"};
QvFactoryKey const kPython3Key{QvUuid(TypeUuids::kPython3Module), "Scripting", "Python 3 Module", "QuorinPythonPlugin"};

/// All processes reach the file managers of the others by it.
QvContentID const kFileManagerID = QvContentID::createFromUuid(QvUuid("7625BFDC-FCD1-4B5A-B74C-D1B1FAEBBC5A"));

// The modules with a special part in the application come from plug-ins.
QvUuid const kDynamicsEngine(TypeUuids::kDynamicsEngine);
QvUuid const kGraphicsModule(TypeUuids::kGraphicsModule);

/// See gDefaultApplicationType.
constexpr int kTypeWithoutContent = 2;

/// What the remote access attaches to; its plug-in gives the numbers their meaning.
constexpr int kRemoteAccessCodes[] = {0, 1, 3};

/// For functions that hand over others. One that hands itself over again is not called any more after these rounds.
constexpr int kLastRounds = 20;
/// The limit is for a function that itself waits for one of the waiting threads.
constexpr std::chrono::milliseconds kLongestWaitForLastFunctions(500);

template <class List, class Value>
void addOnce(List& list, Value const& value)
{
    if (std::find(list.begin(), list.end(), value) == list.end()) {
        list.push_back(value);
    }
}

// Other threads hand over their functions through this pointer, so it is written only under the
// mutex.
void setExecuteLaterManager(ApplicationContextData& services, ExecuteLaterManager* manager)
{
    std::lock_guard const lock(services.m_executeLaterMutex);
    services.m_executeLaterManager = manager;
}

/// Other threads may wait for what they have handed over. From now on they call their functions themselves.
void callLastFunctions(ApplicationContextData& services)
{
    {
        // The limit is set before the first round, under the same mutex that guards the manager,
        // so that it is in place when the last functions start to run.
        std::lock_guard const lock(services.m_executeLaterMutex);
        services.m_lastFunctionsLimit = std::chrono::steady_clock::now() + kLongestWaitForLastFunctions;
    }
    // All 20 rounds are run even if nothing is waiting. A function handed over during one round
    // can thus still be called in a later one.
    for (int i = 0; i < kLastRounds; ++i) {
        services.m_executeLaterManager->executeFunctionsInPostModuleSequence();
    }
    // The pointer is cleared before the threads are woken, so that they find no manager and do not
    // hand over their functions again.
    setExecuteLaterManager(services, nullptr);
    services.m_lastFunctionsCalled.notify_all();
}

} // namespace

// The application object has nobody above it that would manage and activate it, so it does for its
// own proxy what addModule() does for modules. The returned handle is made from the proxy and
// keeps it alive.
QvSmartInterface<ApplicationObject> ApplicationObject::create()
{
    Qv::QvSmartPtr<QvObject> const proxy(new QvObject);
    auto* const object = new ApplicationObject(proxy.get());
    object->setFactoryKey(kInternalFactoryKey);
    proxy->getFieldsContainer()->_incrementManageCount();
    proxy->getFieldsContainer()->_activate();
    return QvSmartInterface<ApplicationObject>(proxy);
}

// The fields are created in the output container of the proxy, which makes them outputs of the
// object. The mode starts as kSimulating and reaches the context data in onAddToApplication().
ApplicationObject::ApplicationObject(QvObject* proxy)
    : IObject(proxy, 0)
    , m_synchronizationMode("Synchronization Mode", eSynchronizationMode::kSWAndVSync, proxy->getOutputContainer())
    , m_simulationFrameRate(
          "Simulation Frame Rate", ApplicationContextData::kDefaultFrameRate, proxy->getOutputContainer())
    , m_communicationModel("Communication Model", eCommunicationModel::kAutomatic, proxy->getOutputContainer())
    , m_applicationMode("Application Mode", eApplicationMode::kSimulating, proxy->getOutputContainer())
    , m_dataStorePath("Data Store Path", std::string(), proxy->getOutputContainer())
    , m_node("Node", std::string(), proxy->getOutputContainer())
    , m_syncDoneByGraphicsModule("Sync Done by Graphics Module", false, proxy->getOutputContainer())
    , m_applicationType(gDefaultApplicationType)
    , m_contentDispatcher(new QvContentDispatcher)
    , m_slaveData(std::make_unique<SlaveData>())
{
    m_simulationFrameRate.setValidRange(kSmallestFrameRate, std::numeric_limits<double>::max());
    m_simulationFrameRate.setPhysicalDimension(Qv::QvPhysicalDimension::kFrequency);
}

ApplicationObject::~ApplicationObject() = default;

QvContentDispatcher* ApplicationObject::getContentDispatcher() const
{
    return m_contentDispatcher.get();
}

ApplicationModule* ApplicationObject::getApplicationModule() const
{
    return m_applicationModule.get();
}

ProfilerModule* ApplicationObject::getProfilerModule() const
{
    return m_profilerModule.get();
}

// Null detaches the object: it then has an empty context. Code that runs after this, such as
// onRemoveFromApplication(), must get the context from the application it is given.
void ApplicationObject::setApplication(QvApplication* application)
{
    getProxy()->getFieldsContainer()->_setApplicationContext(
        application ? application->getApplicationContext() : ApplicationContext());
    _setApplication(application);
}

// Accepts exactly one kind at a time: internal extensions during the internal phase and the others
// outside it. Whatever createInternalModules() adds must therefore implement IApplicationInternal.
bool ApplicationObject::isCompatible(QvExtension* extension) const
{
    return (implementationAs<IApplicationInternal>(extension) != nullptr) == m_internalPhase;
}

// The application's own modules

template <class T>
QvSmartInterface<T> ApplicationObject::addInternal(QvSmartInterface<T> const& module, char const* name)
{
    QvExtension* const extension = module.getExtension();
    extension->setName(name);
    getObjectProxy()->add(extension);
    // This list keeps the module alive while the context data holds a plain pointer to it, and it
    // tells onRemoveFromApplication() what to remove.
    m_internals.emplace_back(extension);
    return module;
}

// Creates the modules and enters them in the context data as plain pointers without ownership.
// They stay valid because m_internals holds the references, so onRemoveFromApplication() has to
// clear them before it lets go of the modules.
void ApplicationObject::createInternalModules(ApplicationContextData& services)
{
    m_applicationModule = addInternal(ApplicationModule::create(), "Application Module");
    m_connectionModule = addInternal(ConnectionModule::create(), "Connection Module");
    m_roleSeatModule = addInternal(QvRoleSeatModule::create(), "RoleSeat Module");
    services.m_roleSeatManager = m_roleSeatModule.get();
    addInternal(QvContent::ConfigurationModule::create(), "Configuration Module");
    m_controlPresetModule = addInternal(ControlPresetModule::create(), "ControlPreset Module");
    services.m_controlPresetsManager = m_controlPresetModule.get();
    m_processMonitorModule = addInternal(Monitoring::ProcessMonitorModule::create(), "ProcessMonitor Module");
    services.m_simulatorMonitor = m_processMonitorModule.get();
    services.m_keyFrameManager = addInternal(QvContent::KeyFrameModule::create(), "KeyFrame Module").get();
    m_profilerModule = addInternal(ProfilerModule::create(), "Profiler Module");
    services.m_profiler = m_profilerModule.get();
    services.m_metricsManager = addInternal(MetricsManagerImplementation::create(), "Metrics Manager").get();
    addInternal(AnimationModule::create(), "Animation module");
    // Comes before the file manager, which is given the monitor when it is created.
    auto const processesMonitor = addInternal(SystemProcessesMonitor::create(), "SystemProcessesMonitor");
    auto const fileManager = QvSimulationFileManagerImpl::create(processesMonitor);
    fileManager->setContentID(kFileManagerID);
    services.m_simulationFileManager = addInternal(fileManager, "Simulation File Manager").get();
    // Set through the locking function, unlike the other services, because this one is used by
    // other threads as well.
    setExecuteLaterManager(services, addInternal(ExecuteLaterManager::create(), "Execute Later Manager").get());
    services.m_unitSystem = addInternal(UnitSystemImplementation::create(), "Unit System").get();

    // The plug-in may be absent. tryCreate() then gives nothing and the application goes on
    // without remote access; the same holds for Python below.
    QvSmartInterface<RemoteAccessManager> const remoteAccess(QvExtensionFactory::tryCreate(kRemoteAccessKey));
    if (remoteAccess) {
        services.m_remoteAccessManager = addInternal(remoteAccess, "Remote Access Module").get();
    }
    if (FeatureSet::areNotReadyFeaturesAvailable()) {
        QvSmartInterface<Python3Manager> const python(QvExtensionFactory::tryCreate(kPython3Key));
        if (python) {
            services.m_python3Manager = addInternal(python, "Python 3 Module").get();
        }
    }
}

// Publishes the mode, creates the internal modules and then puts off the attaching of the remote
// access until the application calls its waiting functions.
void ApplicationObject::onAddToApplication(QvApplication* application)
{
    ApplicationContext const context = application->getApplicationContext();
    ApplicationContextData& services = *context.getData();
    services.m_applicationMode = m_applicationMode.getValue();
    {
        // The flag has to be set while the modules are added. It makes isCompatible() accept them,
        // has them registered with the dispatcher for each application type and keeps addModule()
        // from using the role seat module, which does not exist yet when the first ones arrive.
        Qv::FlagGuard const internalPhase(m_internalPhase);
        createInternalModules(services);
        // createInternalModules() has filled these lists, but they are only for what is added later.
        m_modules.clear();
        m_extensions = {};
    }
    updateContentSerialization();

    QvWeakInterface<ApplicationObject> const self(getProxy());
    context.executeLater([self, context] {
        // A dynamic_cast of null gives null, so this also covers an application without remote
        // access and one that has been removed before the function is called.
        auto* const remoteAccess = dynamic_cast<RemoteAccessManagerInternal*>(context.getRemoteAccessManager());
        if (self && remoteAccess) {
            for (int const code : kRemoteAccessCodes) {
                remoteAccess->attach(code);
            }
        }
    });
}

// Takes down what onAddToApplication() has built. The order matters: the remote access is detached
// while its manager is still known, the services are cleared, the last functions are called while
// the modules still exist, and only then are the modules removed.
void ApplicationObject::onRemoveFromApplication(QvApplication* application)
{
    leaveContentSerialization();
    // The object's own context is detached by now.
    ApplicationContextData& services = *application->getApplicationContext().getData();
    if (auto* const remoteAccess = dynamic_cast<RemoteAccessManagerInternal*>(services.m_remoteAccessManager)) {
        for (int const code : kRemoteAccessCodes) {
            remoteAccess->detach(code);
        }
    }
    // Cleared before the last functions are called, so these find no services that are about to
    // go. An attach() that is still waiting finds no remote access manager and does nothing.
    services.m_controlPresetsManager = nullptr;
    services.m_roleSeatManager = nullptr;
    services.m_simulatorMonitor = nullptr;
    services.m_profiler = nullptr;
    services.m_metricsManager = nullptr;
    services.m_keyFrameManager = nullptr;
    services.m_simulationFileManager = nullptr;
    services.m_unitSystem = nullptr;
    services.m_remoteAccessManager = nullptr;
    services.m_python3Manager = nullptr;
    // callLastFunctions() uses the manager without a test of its own.
    if (services.m_executeLaterManager) {
        callLastFunctions(services);
    }
    {
        // Without the flag, onExtensionRemoved() would treat each removal as a fatal error.
        Qv::FlagGuard const internalPhase(m_internalPhase);
        // The copy holds references of its own, so the loop does not depend on what a removal does
        // to the list.
        auto const internals = m_internals;
        for (auto const& module : internals) {
            getObjectProxy()->remove(module.getExtension());
        }
    }
    // Let go only after the loop. The empty handles also tell setDataStorePath() and
    // loadControlPresets() that there is nobody to inform.
    m_profilerModule = {};
    m_processMonitorModule = {};
    m_applicationModule = {};
    m_connectionModule = {};
    m_controlPresetModule = {};
    m_roleSeatModule = {};
    m_internals.clear();
    services.m_applicationMode = eApplicationMode::kEditing;
}

// Children

bool ApplicationObject::onExtensionAdded(QvExtension* extension)
{
    // Listeners of the content may throw, but the application's own lists have to be brought up to date.
    Qv::AllSteps steps;
    // A module is handled by addModule() alone; anything else counts as content. Being a slave
    // data listener is independent of that, so it is looked at for both.
    if (implementationAs<ISimulatorModule>(extension)) {
        addModule(extension);
    } else {
        addContent(extension, steps);
    }
    // Extensions owned by another object get here as well, but only direct children of the
    // application are entered in this list.
    if (isChild(*extension) && implementationAs<ISlaveDataListener>(extension)) {
        addOnce(m_slaveDataListeners, QvSmartInterface<ISlaveDataListener>(extension));
    }
    // What a step has thrown comes out here, after the lists are complete.
    steps.finish();
    return true;
}

// The counterpart of onExtensionAdded(). Internal modules may leave only during the internal
// phase, that is, from onRemoveFromApplication().
void ApplicationObject::onExtensionRemoved(QvExtension* extension)
{
    if (!m_internalPhase && implementationAs<IApplicationInternal>(extension)) {
        Qv::LogFatal("QvApplication: You are not allowed to remove '%s' which is an internal object.\n",
            extension->getName().c_str());
    }
    Qv::AllSteps steps;
    if (implementationAs<ISimulatorModule>(extension)) {
        removeModule(extension);
    } else {
        removeContent(extension, steps);
    }
    if (implementationAs<ISlaveDataListener>(extension)) {
        m_slaveDataListeners.eraseOnce(QvSmartInterface<ISlaveDataListener>(extension));
    }
    steps.finish();
}

bool ApplicationObject::isChild(QvExtension const& extension) const
{
    return extension.getOwner() == getObjectProxy();
}

// Takes a module into the update sequence and, if it is a direct child, also into the dispatcher
// and the role seats. Each call adds one management, even if the sequence already has the module,
// because removeModule() takes one away in each call.
void ApplicationObject::addModule(QvExtension* extension)
{
    QvSmartInterface<ISimulatorModule> const module(extension);
    extension->getFieldsContainer()->_incrementManageCount();
    extension->getFieldsContainer()->_activate();
    if (!m_moduleSequence.insert(module)) {
        return;
    }
    // Modules owned by other objects are told of the application too, but the steps after the next
    // test are for direct children only.
    module->getModuleProxy()->_onAddToApplication(getApplication());
    if (!isChild(*extension)) {
        return;
    }
    addOnce(m_modules, module);

    QvUuid const& type = extension->getCreationKey().uuid;
    // The dynamics engine is registered whatever the application type is. With type 2 other
    // modules are left out unless they are internal, while with type 0 all direct children are
    // registered.
    if (type == kDynamicsEngine) {
        m_contentDispatcher->registerModule(module);
        becomeMaster(true);
    } else if (m_internalPhase || m_applicationType != kTypeWithoutContent) {
        m_contentDispatcher->registerModule(module);
    }
    if (type == kGraphicsModule) {
        observeVSync(extension);
    }
    if (implementationAs<ISlaveDataPlayer>(extension)) {
        m_slaveDataPlayer = extension;
    }
    if (!m_internalPhase) {
        m_roleSeatModule->onModuleAdded(module);
    }
}

// Undoes addModule(). If the sequence no longer has the module, only the activation and the
// management are taken back.
void ApplicationObject::removeModule(QvExtension* extension)
{
    QvSmartInterface<ISimulatorModule> const module(extension);
    if (m_moduleSequence.remove(module)) {
        if (m_slaveDataPlayer.getExtension() == extension) {
            m_slaveDataPlayer = {};
        }
        QvUuid const& type = extension->getCreationKey().uuid;
        if (type == kGraphicsModule) {
            // With the graphics module gone nobody reports on VSync any more, so the observer ends
            // and the output goes back to false instead of keeping its last value.
            m_vSyncObserver.destroy();
            m_syncDoneByGraphicsModule = false;
        }
        if (!m_internalPhase) {
            m_roleSeatModule->onModuleRemoved(module);
        }
        m_contentDispatcher->unRegisterModule(module);
        m_modules.eraseOnce(module);
        module->getModuleProxy()->_onRemoveFromApplication(getApplication());
        // Comes after the engine has been told that it leaves the application, so the network
        // starts again as a slave without it.
        if (type == kDynamicsEngine) {
            becomeMaster(false);
        }
    }
    // Outside the condition, because addModule() has activated and counted the module before it
    // tried to insert it.
    extension->getFieldsContainer()->_deactivate();
    extension->getFieldsContainer()->_decrementManageCount();
}

// The role is given to the network when the channel is enabled, so a change takes effect only by
// switching the channel off and on again. When an engine is added, for example, the channel closes
// as kSlave and opens as kMaster. Without a network configuration only the flag and the content
// serialization change.
void ApplicationObject::becomeMaster(bool master)
{
    _enableNetwork(false);
    m_hasDynamicsEngine = master;
    updateContentSerialization();
    _enableNetwork(true);
}

// Copies the VSync output of the graphics module to m_syncDoneByGraphicsModule whenever the
// observer is called. A module without such an output is left alone.
void ApplicationObject::observeVSync(QvExtension* graphicsModule)
{
    QvData::FieldBase const& vSync = graphicsModule->getOutput("VSync");
    if (vSync.isValid()) {
        // There is one observer only, so that of an earlier graphics module ends before the new
        // one is set up.
        m_vSyncObserver.destroy();
        m_vSyncObserver = vSync.addObserver(
            [this](QvData::FieldBase const& field) { m_syncDoneByGraphicsModule = field.toBoolean(); });
    }
}

// The dispatcher hears of all content, also of what lies deeper in the tree. The list of
// extensions and the network are concerned with direct children only.
void ApplicationObject::addContent(QvExtension* extension, Qv::AllSteps& steps)
{
    steps.run([&] { m_contentDispatcher->addExtension(extension); });
    if (!isChild(*extension)) {
        return;
    }
    if (!m_extensions.contains(extension)) {
        m_extensions.add(extension);
    }
    if (implementationAs<NetworkConfiguration>(extension)) {
        // The configuration added last becomes the current one, and its channel is enabled with
        // the present role.
        m_networkConfiguration = extension;
        _enableNetwork(true);
    }
}

// Closes the network first if its configuration leaves, then tells the dispatcher and takes the
// extension from the list.
void ApplicationObject::removeContent(QvExtension* extension, Qv::AllSteps& steps)
{
    if (auto* const network = implementationAs<NetworkConfiguration>(extension)) {
        // A newer configuration may have replaced this one. Then only this one's channel is disabled: the network goes
        // on.
        if (network == m_networkConfiguration.get()) {
            if (auto const files = QvSimulationFileManagerImpl::getFrom(getApplicationContext())) {
                // Must come before _enableNetwork(false), as the statuses need the open channel.
                // It runs as a step, so a failure here does not keep the channel from being
                // closed.
                steps.run([&] { files->_sendPendingStatuses(); });
            }
            _enableNetwork(false);
            m_networkConfiguration = {};
        } else {
            disableKinematicChannel(*network, *extension);
        }
    }
    steps.run([&] { m_contentDispatcher->removeExtension(extension); });
    m_extensions.take(extension);
}

// Network

void ApplicationObject::_enableNetwork(bool enable)
{
    // Without a configuration there is nothing to switch. becomeMaster() relies on this, since an
    // engine may be added before any network.
    if (!m_networkConfiguration) {
        return;
    }
    // The time synchronization was created by the network, so it ends before the channel is
    // touched, whether that is switched on or off.
    m_timeSync.reset();
    // A handle of its own keeps the configuration alive during the calls into the plug-in, even if
    // m_networkConfiguration changes meanwhile.
    QvSmartInterface<NetworkConfiguration> const network = m_networkConfiguration;
    QvExtension const& extension = *network.getExtension();
    if (!enable) {
        disableKinematicChannel(*network, extension);
        return;
    }
    auto const enableChannel = [&] {
        auto const role =
            static_cast<int>(m_hasDynamicsEngine ? eCommunicationModel::kMaster : eCommunicationModel::kSlave);
        // The event dispatcher uses the network only if the channel has really been enabled.
        if (network->enableKinematicChannel(role)) {
            QvEventDispatcher::_setNetworkConfiguration(network);
        }
    };
    callPlugin(enableChannel, [&](char const*) {
        Qv::LogDebug("ApplicationObject::_enableNetwork Exception thrown from extension %s in enableKinematicChannel",
            extension.getName().c_str());
    });
    // Called separately from enableChannel, so a failure there does not prevent the time
    // synchronization. If this call throws, m_timeSync stays empty.
    callPlugin([&] { m_timeSync.reset(network->createTimeSync()); },
        [&](char const*) {
            Qv::LogDebug(
                "QvApplication::add Exception thrown by extension %s in NetworkConfiguration::createTimeSync.\n",
                extension.getName().c_str());
        });
}

// Takes the configuration as an argument, because removeContent() also uses it for one that is no
// longer current.
void ApplicationObject::disableKinematicChannel(NetworkConfiguration& network, QvExtension const& extension)
{
    auto const disable = [&] {
        Qv::AllSteps steps;
        // The event dispatcher leaves the network while the channel is still open. As both are
        // steps, the channel is disabled even if leaving fails, and the exception is then logged
        // below.
        steps.run([&] { QvEventDispatcher::_leaveNetwork(network); });
        steps.run([&] { network.disableKinematicChannel(); });
        steps.finish();
    };
    callPlugin(disable, [&](char const*) {
        Qv::LogDebug("QvApplication::_enableNetwork Exception thrown from extension %s in disableKinematicChannel",
            extension.getName().c_str());
    });
}

// State

void ApplicationObject::setApplicationModeImmediately(eApplicationMode mode)
{
    // The change goes from the inside out: first the flag in the children, then the modules, then
    // the listeners, and last the stored mode. Until enterMode() runs, the mode output and the
    // context data show the previous value. Setting the present mode again notifies nobody.
    eApplicationMode const previous = m_applicationMode.getValue();
    if (previous == mode) {
        return;
    }
    bool const isEditing = mode == eApplicationMode::kEditing;
    visitChildren(
        getProxy(),
        [&](QvExtension* extension) {
            extension->getFieldsContainer()->setApplicationModeIsEditing(isEditing);
            return true;
        },
        false);

    notifyModulesOfModeChange(previous, mode);
    // Sets the output and its copy in the context data together, so that the two do not differ.
    auto const enterMode = [&] {
        m_applicationMode = mode;
        getApplication()->getApplicationContext().getData()->m_applicationMode = m_applicationMode.getValue();
    };
    // The module reports a std::exception of a listener itself, so only something else arrives
    // here. The mode is stored before it is passed on; otherwise the modules and the stored mode
    // would disagree.
    try {
        m_applicationModule->notifyOnApplicationModeChangeToListeners(previous, mode);
    } catch (...) {
        // The modules are in the new mode already.
        enterMode();
        throw;
    }
    enterMode();
}

// Each module is called on its own, so one that throws is reported to the listeners by the
// application module and the others still hear of the change.
void ApplicationObject::notifyModulesOfModeChange(eApplicationMode previous, eApplicationMode next)
{
    Qv::forEachRemaining(m_moduleSequence.getModules(), [&](QvSmartInterface<ISimulatorModule> const& module) {
        callPlugin([&] { module->onApplicationModeChange(previous, next); },
            [&](char const* exceptionText) {
                char const* const name = module.getExtension()->getName().c_str();
                if (exceptionText) {
                    m_applicationModule->onError(
                        "Application caught exception while calling onApplicationModeChange() on %s: %s\n", name,
                        exceptionText);
                } else {
                    m_applicationModule->onError(
                        "Application caught unknown exception while calling onApplicationModeChange() on %s\n", name);
                }
            });
    });
}

// The flag is set before the listeners are told, so they find the new state in the context data,
// unlike with a mode change. If the state stays the same, they are not called.
void ApplicationObject::setPauseImmediately(bool paused)
{
    ApplicationContextData& data = *getApplication()->getApplicationContext().getData();
    if (data.m_paused != paused) {
        data.m_paused = paused;
        m_applicationModule->onSimulationPauseChanged(paused);
    }
}

void ApplicationObject::setDataStorePath(std::string const& path)
{
    QvPlatform::Directory const folder(path);
    std::string const& nativePath = folder.toNativePath();
    // Compares the native form of the path, so another spelling that gives the same native path is
    // not a change.
    if (m_dataStorePath.getValue() == nativePath) {
        return;
    }
    // Stored before the folder is looked at. If it cannot be created, the new path stays set but
    // the control presets keep their earlier folder.
    m_dataStorePath = nativePath;
    // The handle is empty before onAddToApplication() and after onRemoveFromApplication().
    if (m_processMonitorModule) {
        m_processMonitorModule->updateDataStoreNode();
    }
    Qv::LogDebug("QvApplication: Data store path set to: '%s'\n", nativePath.c_str());
    // An empty path is allowed and means that there is no data store. No folder is created, and
    // the preset path stays as it was.
    if (nativePath.empty()) {
        return;
    }
    if (!folder.exists()) {
        Qv::LogWarn("QvApplication: Data store path does not exist, it will be created at: '%s'\n", path.c_str());
        if (!QvPlatform::Filesystem::create(folder)) {
            Qv::LogWarn("ControlPresetSerializer Unable to create Data Store folder %s\n", nativePath.c_str());
            return;
        }
    }
    loadControlPresets();
}

// Points the control presets to their folder inside the data store: "/data" gives
// "/data/ControlPresets". Nothing happens without the module or with an empty path, so it can be
// called at any time.
void ApplicationObject::loadControlPresets()
{
    std::string const dataStore = m_dataStorePath.getValue();
    if (m_controlPresetModule && !dataStore.empty()) {
        m_controlPresetModule->setPreferredControlPresetPath(
            QvPlatform::Directory(dataStore).directory("ControlPresets").toNativePath());
    }
}

} // namespace QvSim
