/*
 * Holds an application's settings as fields and can fill them from a running application. The
 * constructor puts the fields into the proxy's parameter container. createFromApplication() has
 * the factory make a setup, lists the search directories in it, and then calls takeContentOf() for
 * copies of modules and extensions and takeSettingsOf() for the values. _applyPluginPath() and
 * _applyResourcesPath() go the other way and hand the directories back to the plug-in and resource
 * managers. Static objects register the log level names and the field type when the library is
 * loaded.
 */
#include "application/ApplicationConfig.h"

#include "Counterparts.h"
#include "Qv/QvEnum.h"
#include "QvData/RegisterInterfaceFieldType.h"
#include "QvPlatform/QvPluginManager.h"
#include "application/QvApplication.h"
#include "application/RemoteAccessManager.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/TypeUuids.h"
#include "files/QvResourceManager.h"
#include "modules/KeyFrameManager.h"
#include "monitoring/Profiler.h"
#include "objects/IContent.h"
#include "objects/QvObject.h"

#include <memory>

// C linkage keeps the name unmangled, so that it can be looked up by name. The text is fixed, with
// one key and value per line; the compiler version in it is an expression that nothing here
// evaluates.
extern "C" char const* GetPluginBuildInfo()
{
    return "Plateform:64\n"
           "CompilerName:GCC\n"
           "CompilerVersion:(4 * 10000 + 8 * 100 + 5)\n"
           "Release:1\n"
           "QvVersionMajor:2020\n"
           "QvVersionMinor:3\n"
           "QvVersionServicePack:0";
}

namespace QvSim {

// createFromApplication() passes this key to the factory to get a new setup.
QvFactoryKey const ApplicationConfig::kFactoryKey{
    QvUuid(TypeUuids::kSetup), "Application", "Setup", "QvFoundationPlugin"};

namespace {

Qv::QvEnum::Register const sLogLevels(QvEnumTable::EnumType(&typeid(Qv::eLogLevel), "Qv::eLogLevel")
                                          .addValue(Qv::eLogOff, "Off")
                                          .addValue(Qv::eLogFatal, "Fatal")
                                          .addValue(Qv::eLogError, "Error")
                                          .addValue(Qv::eLogWarn, "Warn")
                                          .addValue(Qv::eLogInfo, "Info")
                                          .addValue(Qv::eLogDebug, "Debug")
                                          .addValue(Qv::eLogTrace, "Trace")
                                          .addValue(Qv::eLogAll, "All"));

// Has to stand above kFieldTypeId, which reads its id: static objects of one source file are
// initialised from top to bottom.
QvData::Types::RegisterInterfaceFieldType<ApplicationConfig> const sFieldType(
    "QvSim::ApplicationConfig", "Application Setup");

constexpr double kDefaultFrameRate = 60.0;

using Texts = QvData::FieldArray<QvData::Field<std::string>>;
using FileName = QvData::Field<Qv::QvString<512>>;
using FileNames = QvData::FieldArray<FileName>;

/// Has the array make all its elements as directories.
void holdDirectories(FileNames& directories)
{
    // The prototype has no parent, because it belongs to no container; the array becomes its
    // owner.
    auto prototype = std::make_unique<FileName>("default", nullptr);
    prototype->enableDirectory(true);
    directories.setPrototype(std::move(prototype));
}

// A template, so that the two managers may return different containers, as long as their elements
// can be read as std::string. Paths are appended in their order, and duplicates are kept.
template <class Directories>
void addDirectories(FileNames& directories, Directories const& paths)
{
    for (std::string const& path : paths) {
        directories.add() = Qv::QvString<512>(path);
    }
}

} // namespace

Qv::QvID const ApplicationConfig::kFieldTypeId = sFieldType.getID();

// Both fields get this container as their parent, so they appear as a group below "Remote Access"
// and not beside the other parameters.
ApplicationConfig::RemoteAccessContainer::RemoteAccessContainer(Qv::QvID const& id, QvData::Container* parent)
    : Container(id, parent)
    , m_enable("Enable", false, this)
    , m_listeningPort("Listening Port", 0, this)
{
    m_enable.setDescription("Enables the remote access feature for this application.");
    m_listeningPort.setDescription("Specifies on which port the remote access will be listening to. Default value is 0 "
                                   "(the Operating System chooses a free port).");
}

ApplicationConfig::RemoteAccessContainer::~RemoteAccessContainer() = default;

// The proxy must not be null, because every field asks it for its parameter container. The names
// given here identify the parameters, so changing one affects whoever looks it up by that name.
ApplicationConfig::ApplicationConfig(QvObject* proxy, int version)
    : IObject(proxy, version)
    , m_loggingLevel("LoggingLevel", Qv::eLogInfo, proxy->getParameterContainer())
    , m_logFile("LogFile", proxy->getParameterContainer())
    , m_logConsole("LogConsole", true, proxy->getParameterContainer())
    , m_simulationFrameRate("SimulationFrameRate", kDefaultFrameRate, proxy->getParameterContainer())
    , m_applicationMode("ApplicationMode", eApplicationMode::kEditing, proxy->getParameterContainer())
    , m_globalKeyFrameListsPath("Global Key Frame Lists Path", proxy->getParameterContainer())
    , m_synchronizationMode("Synchronization Mode", eSynchronizationMode::kSWAndVSync, proxy->getParameterContainer())
    , m_isProfilerFilteringEnabled("IsProfilerFilteringEnabled", true, proxy->getParameterContainer())
    , m_profilerEnabledCategories("ProfilerEnabledCategories", proxy->getParameterContainer())
    , m_profilerDisabledCategories("ProfilerDisabledCategories", proxy->getParameterContainer())
    , m_profilerPeriod("ProfilerPeriod", 1, proxy->getParameterContainer())
    , m_communicationModel("CommunicationModel", eCommunicationModel::kAutomatic, proxy->getParameterContainer())
    , m_pluginDirectories("PluginDirectories", proxy->getParameterContainer())
    , m_resourcesDirectories("ResourcesDirectories", proxy->getParameterContainer())
    , m_remoteAccess("Remote Access", proxy->getParameterContainer())
{
    m_globalKeyFrameListsPath.enableDirectory(true);
    // Done during construction, so that the elements added later, for example by
    // createFromApplication(), are made from the prototype.
    holdDirectories(m_pluginDirectories);
    holdDirectories(m_resourcesDirectories);
    describeParameters();
}

ApplicationConfig::~ApplicationConfig() = default;

void ApplicationConfig::describeParameters()
{
    m_loggingLevel.getField()->setDescription("Level for logging messages system.");
    m_logFile.setDescription("Full path prefixed to the log file which will be created by the application.\n"
                             "Leaving this field's value empty will resolve to your system's temp folder (%TEMP% on "
                             "Windows).");
    m_logConsole.setDescription("Enable logging messages to the windows console.");
    m_simulationFrameRate.setDescription(
        "Desired frame rate of the running application.\n"
        "The application will wait if needed to synchronize if FreeRunning is set to false.");
    m_applicationMode.getField()->setDescription(
        "Initial mode of the application at start (Editing, Simulating, Recording).");
    m_globalKeyFrameListsPath.setDescription("Location where all the key frame lists will be serialized");
    m_synchronizationMode.getField()->setDescription("The synchronization mode for this node.");
    m_isProfilerFilteringEnabled.setDescription(
        "Enable filtering on the performance profiling sections of the application.");
    m_profilerEnabledCategories.setDescription(
        "List of the enabled categories for the application performance profiling.");
    m_profilerDisabledCategories.setDescription(
        "List of the disabled categories for the application performance profiling.");
    m_profilerPeriod.setDescription("Period of the performance profiling sampling in frame number.");
    m_communicationModel.getField()->setDescription(
        "The communication model for the application:\n"
        "Master application is the source of simulation, usually contains the dynamics module.\n"
        "Slave application(s) receives data from the master.\n"
        "Automatic determines the type by the content of the application\n");
    m_pluginDirectories.setDescription("List of directories used for loading plugins (qvp).");
    m_resourcesDirectories.setDescription("List of directories used for loading resources (qvr).");
    m_remoteAccess.setDescription(
        "\"Remote Access\" feature allows to use the \"Remote Debugger\" to inspect a simulation application.");
}

void ApplicationConfig::_applyPluginPath() const
{
    auto& plugins = QvPluginSystem::QvPluginManager::instance();
    // The reset comes first, so that directories of a setup applied earlier do not pile up. With
    // an empty list only the reset remains.
    plugins.resetPluginSearchDirs();
    for (FileName const* const directory : m_pluginDirectories.items()) {
        plugins.addPluginSearchDir(directory->getValue().c_str());
    }
}

void ApplicationConfig::_applyResourcesPath() const
{
    // The search directories belong to the whole process, not to one application. As with the
    // plug-ins, they are replaced and not added to.
    QvResourceManager::resetResourceSearchDirs();
    for (FileName const* const directory : m_resourcesDirectories.items()) {
        QvResourceManager::addResourceSearchDir(directory->getValue().c_str());
    }
}

// A setup from a running application

ApplicationConfig::Handle ApplicationConfig::createFromApplication(QvApplication* application)
{
    Handle const setup(QvExtensionFactory::create(kFactoryKey));
    // If there is no application, the setup just made is released again and the caller gets an
    // empty handle.
    if (!setup || !application) {
        return {};
    }
    setup->setName("Config");
    // Both lists are read here in the form in which _applyPluginPath() and _applyResourcesPath()
    // set them again.
    addDirectories(setup->m_pluginDirectories, QvPluginSystem::QvPluginManager::instance().getAddedPluginsSearchDirs());
    addDirectories(setup->m_resourcesDirectories, QvResourceManager::getResourceSearchDirs());
    setup->takeContentOf(*application);
    setup->takeSettingsOf(*application);
    return setup;
}

// Copies modules and extensions, leaving the application's own in place. Both kinds are gathered
// in one list, modules first.
void ApplicationConfig::takeContentOf(QvApplication const& application)
{
    // The copies lead to one another, because the setup outlives the application's content.
    std::vector<Qv::QvSmartPtr<QvExtension>> content;
    for (std::size_t i = 0; i < application.getModuleCount(); ++i) {
        content.push_back(application.getModule(i).getExtension());
    }
    for (std::size_t i = 0; i < application.getExtensionCount(); ++i) {
        // Extensions that implement IContent are left out of the setup.
        if (!implementationAs<IContent>(application.getExtension(i))) {
            content.emplace_back(application.getExtension(i));
        }
    }
    // One call for the whole list: if a module refers to an extension, its copy can refer to the
    // copied extension only when both are cloned together.
    for (auto const& copy : cloneTogether(content)) {
        addExtension(copy.get());
    }
}

// Takes the values as they are now; later changes in the application do not reach the setup.
void ApplicationConfig::takeSettingsOf(QvApplication const& application)
{
    m_simulationFrameRate = application.getSimulationFrameRate();
    m_applicationMode = application.getApplicationMode();
    m_synchronizationMode = application.getSyncMode();
    // The log level is global, so it is not asked of the application.
    m_loggingLevel = Qv::LogGetLevel();
    m_logConsole = application.isConsoleLogEnabled();
    // Stores the role the application really has, never kAutomatic, so applying the setup does not
    // choose the model again from its content.
    m_communicationModel = application.isMaster() ? eCommunicationModel::kMaster : eCommunicationModel::kSlave;

    ApplicationContext const& context = application.getApplicationContext();
    Profiler const& profiler = *context.getProfiler();
    m_isProfilerFilteringEnabled = profiler.isFilteringEnabled();
    for (auto const& [category, isEnabled] : profiler.getCategoriesStatuses()) {
        // Each category goes into one of the two lists: with A on and B off, A is listed as
        // enabled and B as disabled. When the setup is applied, the disabled list counts only if
        // the enabled one is empty.
        Texts& categories = isEnabled ? m_profilerEnabledCategories : m_profilerDisabledCategories;
        categories.add() = category;
    }
    m_profilerPeriod = profiler.getPeriod();

    // On a slave the path is not read, and the field keeps its default.
    if (application.isMaster()) {
        m_globalKeyFrameListsPath = Qv::QvString<512>(context.getKeyFrameManager()->getGlobalPath());
    }
    // If the application has no remote access manager, the context gives a null object, so the
    // reference can be used either way.
    RemoteAccessManager& remoteAccess = *context.getRemoteAccessManager();
    m_remoteAccess.m_enable = remoteAccess.isServerEnabled();
    m_remoteAccess.m_listeningPort = remoteAccess.getListeningPort();
}

} // namespace QvSim
