// How a setup makes an application what it describes.

#include "Qv/FlagGuard.h"
#include "QvPlatform/Directory.h"
#include "QvPlatform/Process.h"
#include "application/ApplicationConfigImplementation.h"
#include "application/FeatureSet.h"
#include "application/Python3Manager.h"
#include "application/QvApplication.h"
#include "application/RemoteAccessManager.h"
#include "distribution/NetworkConfiguration.h"
#include "events/EventData.h"
#include "extensions/TypeUuids.h"
#include "modules/KeyFrameManager.h"
#include "monitoring/Profiler.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "stations/IDevice.h"
#include "stations/QvSeat.h"

#include <algorithm>
#include <vector>

namespace QvSim {

namespace {

using Setup = QvSmartInterface<ApplicationConfigImplementation>;
using Modules = Qv::QvArray<ApplicationConfig::Module>;
using Extensions = Qv::QvArray<Qv::QvSmartPtr<QvExtension>>;

// Both come from plug-ins.
QvUuid const kGraphicsModuleType(TypeUuids::kGraphicsModule);
QvUuid const kDynamicsEngineType(TypeUuids::kDynamicsEngine);

/// What is applied: a copy of the main setup and the node in it, if there is one. Their content moves into the
/// application.
struct Applied
{
    Setup main;
    Setup node;
};

template <class List>
List listBoth(Applied const& setups, List const& (ApplicationConfig::*list)() const)
{
    List both = (setups.main.get()->*list)();
    if (setups.node) {
        for (auto const& item : (setups.node.get()->*list)()) {
            both.push_back(item);
        }
    }
    return both;
}

bool isMadeFrom(ApplicationConfig::Module const& module, QvUuid const& key)
{
    return module.getExtension()->getCreationKey().uuid == key;
}

/// The graphics module goes first.
Modules listModules(Applied const& setups)
{
    Modules modules = listBoth(setups, &ApplicationConfig::getModules);
    auto* const graphics = std::find_if(
        modules.begin(), modules.end(), [](auto const& module) { return isMadeFrom(module, kGraphicsModuleType); });
    if (graphics != modules.end()) {
        std::rotate(modules.begin(), graphics, graphics + 1);
    }
    return modules;
}

/// Of several processes the one with the dynamics engine is the master; a process on its own is one anyway.
eCommunicationModel chooseModel(Modules const& modules, Extensions const& extensions)
{
    bool const hasEngine = std::any_of(
        modules.begin(), modules.end(), [](auto const& module) { return isMadeFrom(module, kDynamicsEngineType); });
    bool const hasNetwork = std::any_of(extensions.begin(), extensions.end(),
        [](auto const& extension) { return implementationAs<NetworkConfiguration>(extension.get()); });
    return hasNetwork && !hasEngine ? eCommunicationModel::kSlave : eCommunicationModel::kMaster;
}

void takeOut(QvExtension* extension)
{
    if (QvObject* const owner = extension->getOwner()) {
        owner->remove(extension);
    }
}

/// Everything that the application holds, and everything below it.
std::vector<Qv::QvWeakPtr<QvExtension>> listContent(QvApplication const& application)
{
    std::vector<Qv::QvWeakPtr<QvExtension>> content;
    auto const list = [&](QvExtension* extension) { content.emplace_back(extension); };
    for (std::size_t i = 0; i < application.getModuleCount(); ++i) {
        visitExtensions(application.getModule(i).getExtension(), list);
    }
    for (std::size_t i = 0; i < application.getExtensionCount(); ++i) {
        visitExtensions(application.getExtension(i), list);
    }
    return content;
}

/// Gives former content that is still referenced new ids. The copies from the setup need the old ones, and an id can
/// belong to one extension only.
void releaseIDs(std::vector<Qv::QvWeakPtr<QvExtension>> const& formerContent)
{
    for (auto const& former : formerContent) {
        Qv::QvSmartPtr<QvExtension> const extension = former.lock();
        if (extension && !extension->getOwner()) {
            leaveIDs(*extension);
        } else if (extension && extension->getContentID().getAncestors().empty()) {
            // The ids inside an instance are derived from that of the instance, and change with it.
            extension->_setContentID(QvContentID::createUnique());
        }
    }
}

// Settings

void applyLogSettings(ApplicationConfig const& setup, QvApplication& application)
{
    Qv::LogSetLevel(setup.m_loggingLevel.getValue());
    application.enableConsoleLog(setup.m_logConsole.getValue());
    std::string const& prefix = setup.m_logFile.getValue();
    if (!prefix.empty()) {
        application.setLogFilePrefix(prefix);
    } else if (application.getLogFilename().empty()) {
        QvPlatform::Directory const temporary(QvPlatform::Directory::kTemporary);
        QvPlatform::File const program(Process::getProcessFileName());
        application.setLogFilePrefix(temporary.toNativePath() + program.getBaseName());
    }
}

void applyRemoteAccess(ApplicationConfig const& setup, QvApplication const& application)
{
    RemoteAccessManager& remoteAccess = *application.getApplicationContext().getRemoteAccessManager();
    bool const isWanted = setup.m_remoteAccess.m_enable.getValue();
    bool const isMissing = !application.getApplicationContext().getData()->m_remoteAccessManager;
    if (isMissing && !isWanted) {
        return; // The null object would warn, although the setup wants no remote access.
    }
    remoteAccess.enableServer(isWanted);
    if (!isMissing) {
        remoteAccess.setListeningPort(setup.m_remoteAccess.m_listeningPort.getValue());
    }
}

void applyPython(ApplicationConfigImplementation const& setup, QvApplication const& application)
{
    Python3Manager* const python = application.getApplicationContext().getData()->m_python3Manager;
    if (python && FeatureSet::areNotReadyFeaturesAvailable()) {
        python->setInterpreterDirectory(setup.m_python3InterpreterDirectory.getValue().c_str());
    }
}

void applyProfilerSettings(ApplicationConfig const& setup, Profiler& profiler, bool isNode)
{
    profiler.enableFiltering(setup.m_isProfilerFilteringEnabled.getValue());
    auto const& enabled = setup.m_profilerEnabledCategories;
    for (auto const* const category : enabled.items()) {
        profiler.enableCategory(true, category->getValue());
    }
    if (enabled.empty()) {
        // A node only adds to what its main setup enabled.
        if (!isNode) {
            profiler.enableAllCategories(true);
        }
        for (auto const* const category : setup.m_profilerDisabledCategories.items()) {
            profiler.enableCategory(false, category->getValue());
        }
    }
    profiler.setPeriod(setup.m_profilerPeriod.getValue());
}

void applySyncMode(ApplicationConfig const& setup, QvApplication& application)
{
    EventData mode;
    mode << static_cast<int>(setup.m_synchronizationMode.getValue()) << false;
    application._onSetSyncMode(mode);
}

/// The settings that both the main setup and its node can make.
void applySharedSettings(ApplicationConfigImplementation const& setup, QvApplication const& application, bool isNode)
{
    applyRemoteAccess(setup, application);
    applyPython(setup, application);
    applyProfilerSettings(setup, *application.getApplicationContext().getProfiler(), isNode);
}

void applySettings(Applied const& setups, QvApplication& application)
{
    ApplicationConfigImplementation const& main = *setups.main;
    main._applyPluginPath();
    main._applyResourcesPath();
    application.setSimulationFrameRate(main.m_simulationFrameRate.getValue());
    application._setApplicationMode(main.m_applicationMode.getValue());
    applyLogSettings(main, application);
    applySharedSettings(main, application, false);
    if (!setups.node) {
        Qv::LogInfo("Application is not using any setup node.");
        applySyncMode(main, application);
        return;
    }
    std::string const& name = setups.node->getName();
    application._setNodeName(name);
    Qv::LogInfo("Application is using setup node %s.", name.c_str());
    applySyncMode(*setups.node, application);
    applySharedSettings(*setups.node, application, true);
}

// Content

void moveContent(Applied const& setups, QvApplication& application)
{
    Modules const modules = listModules(setups);
    Extensions const extensions = listBoth(setups, &ApplicationConfig::getExtensions);
    ApplicationConfig const& decider = setups.node ? *setups.node : *setups.main;
    eCommunicationModel const model = decider.m_communicationModel.getValue();
    // Set before the modules are added: after that the application refuses another model.
    application.setCommunicationModel(
        model == eCommunicationModel::kAutomatic ? chooseModel(modules, extensions) : model);
    application.getApplicationContext().getKeyFrameManager()->setGlobalPath(
        setups.main->m_globalKeyFrameListsPath.getValue().c_str());

    for (ApplicationConfig::Module const& module : modules) {
        takeOut(module.getExtension());
        application.insertModule(module);
    }
    Extensions devices;
    for (auto const& extension : extensions) {
        takeOut(extension.get());
        if (implementationAs<IDevice>(extension.get())) {
            devices.push_back(extension);
        } else {
            application.add(extension.get());
        }
    }
    auto const seats = setups.main->getSeats();
    for (ApplicationConfig::Seat const& seat : seats) {
        setups.main->removeSeat(seat);
        application.add(seat);
    }
    // Devices come last, because the seats that list them have to be there.
    for (auto const& device : devices) {
        application.add(device.get());
    }
}

} // namespace

void ApplicationConfigImplementation::apply(QvApplication* application) const
{
    if (!application) {
        return;
    }
    ApplicationConfigImplementation const* const owner = getMainSetup();
    Setup const main((owner ? owner : this)->getProxy());
    static bool isApplying = false; // There is one application.
    ApplicationContext const& context = application->getApplicationContext();
    if (context.isProcessingUpdate() || isApplying) {
        // Modules cannot be removed while they are called. `main` is held until then, because a node needs its main
        // setup.
        context.executeLater(
            [main, self = Setup(getProxy()), weakApplication = Qv::QvWeakPtr<QvApplication>(application)] {
                if (auto const living = weakApplication.lock()) {
                    self->apply(living.get());
                }
            });
        return;
    }
    Qv::FlagGuard const applying(isApplying);
    // Copied before the application is emptied: if the copy fails, the application keeps its content.
    Applied setups;
    setups.main = main.getObject()->clone();
    if (!setups.main) {
        return;
    }
    auto const formerContent = listContent(*application);
    application->_reset();
    releaseIDs(formerContent);
    // Derives the content ids from the paths in the setup. With random ids the processes could not find each other's
    // extensions.
    setPathIDs(*setups.main.getObject());
    if (owner) {
        setups.node = setups.main->getNode(getName());
    }
    applySettings(setups, *application);
    moveContent(setups, *application);
}

} // namespace QvSim
