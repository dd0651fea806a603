/*
 * Keeps a setup's lists of modules, seats, nodes and other extensions in step with the children of
 * its proxy object, and passes settings from a main setup to its nodes. The methods that add or
 * remove content only call the proxy; the lists change when m_listener calls back
 * _onExtensionAdded() and _onExtensionRemoved(). A setup whose owner is itself a setup is a node.
 * In a main setup, onParameterChanged() copies a changed parameter to the nodes, but not between
 * onLoading() and onLoaded().
 */
#include "application/ApplicationConfigImplementation.h"

#include "QvData/FieldArrayBase.h"
#include "QvData/NotificationScope.h"
#include "QvPlatform/Log.h"
#include "application/FeatureSet.h"
#include "application/QvSimulatorModule.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/QvExtensionFactory.h"
#include "stations/QvSeat.h"

#include <algorithm>

namespace QvSim {

namespace {

// Data stored with a lower version has its synchronization mode converted in onLoading(); data of
// this version or a later one is taken as it is.
constexpr int kVersion = 20180926;

/// The arrangement of a setup in an editor's tree. Stored with the setup, but not listed as its content.
QvUuid const kHierarchyView("0D8917B9-8F87-4C7D-BA11-A384FD8CE2ED");

/// Adds to a mode of a former setup, which knew only V-sync, whether the simulation waits for its frame rate.
eSynchronizationMode withSoftwareSync(eSynchronizationMode mode, bool isOn)
{
    // Only the V-sync part of the mode is kept, and the software part comes from isOn alone. For
    // example, kVSync with isOn set becomes kSWAndVSync, and kSWSync without it becomes kSyncOff.
    // A second call with the same isOn changes nothing more.
    switch (mode) {
    case eSynchronizationMode::kSyncOff:
    case eSynchronizationMode::kSWSync:
        return isOn ? eSynchronizationMode::kSWSync : eSynchronizationMode::kSyncOff;
    case eSynchronizationMode::kVSync:
    case eSynchronizationMode::kSWAndVSync:
        return isOn ? eSynchronizationMode::kSWAndVSync : eSynchronizationMode::kVSync;
    }
    // Reached by a number that is none of the modes, which the cast in onLoading() can yield. It
    // comes back unchanged, so onLoading() sees no difference and leaves it alone.
    return mode;
}

// A parameter is shown where it has an effect.

/// The settings that the nodes decide on, if the setup has nodes.
void showSettingsOfNodes(ApplicationConfig& setup, bool visible)
{
    setup.m_communicationModel.getField()->setVisible(visible);
    setup.m_synchronizationMode.getField()->setVisible(visible);
}

/// The settings that the main setup decides on for all its nodes.
void showSettingsOfAll(ApplicationConfig& setup, bool visible)
{
    setup.m_loggingLevel.getField()->setVisible(visible);
    setup.m_logFile.setVisible(visible);
    setup.m_logConsole.setVisible(visible);
    setup.m_simulationFrameRate.setVisible(visible);
    setup.m_applicationMode.getField()->setVisible(visible);
    setup.m_globalKeyFrameListsPath.setVisible(visible);
}

/// The first that bears the name, or an empty handle.
template <class T>
QvSmartInterface<T> findByName(Qv::QvArray<QvSmartInterface<T>> const& list, std::string const& name)
{
    auto const found =
        std::find_if(list.begin(), list.end(), [&](auto const& item) { return item->getName() == name; });
    return found == list.end() ? QvSmartInterface<T>() : *found;
}

} // namespace

ApplicationConfigImplementation::ApplicationConfigImplementation(QvObject* proxy)
    : ApplicationConfig(proxy, kVersion)
    , m_python3InterpreterDirectory("Python 3 Interpreter Directory", proxy->getParameterContainer())
    , m_listener(this)
{
    m_python3InterpreterDirectory.enableDirectory(true);
    m_python3InterpreterDirectory.setDescription("A path to the Python 3 interpreter directory.");
    // The parameter exists in either case; only its visibility depends on the feature set.
    m_python3InterpreterDirectory.setVisible(FeatureSet::areNotReadyFeaturesAvailable());
    proxy->registerListener(&m_listener);
    m_parameterObserver = proxy->getParameterContainer()->addObserver(
        [this](QvData::FieldBase const& parameter) { onParameterChanged(parameter); });
}

ApplicationConfigImplementation::~ApplicationConfigImplementation()
{
    // The observer's function holds this object and the proxy holds a pointer to m_listener, so
    // both ties must be cut before the members are destroyed.
    m_parameterObserver.destroy();
    getObjectProxy()->unregisterListener(&m_listener);
}

// The result is null unless the owner is a setup too. The other methods use this as the test for a
// node.
ApplicationConfigImplementation* ApplicationConfigImplementation::getMainSetup() const
{
    return implementationAs<ApplicationConfigImplementation>(getObjectProxy()->getOwner());
}

// Loading

void ApplicationConfigImplementation::onLoading(QvData::Container& data, int version)
{
    QvObject const& object = *getObjectProxy();
    if (object.getDefinition().isSet() && !object.getDefinitionFileName().empty()) {
        // An instance has the values of its definition already, and onLoaded() does not follow.
        return;
    }
    // Stops onParameterChanged() from copying values to the nodes while they are being read. It
    // stands before the version check because data of the present version needs the pause as well.
    m_isLoaded = false;
    if (version >= kVersion) {
        return;
    }
    QvData::FieldBase& parameters = data[object.getParameterContainer()->getID()];
    bool const isFreeRunning = parameters["IsFreeRunningSimulation"].toBoolean();
    QvData::FieldBase& stored = parameters[m_synchronizationMode.getField()->getID()];
    // Data without a stored mode starts from the value that the field has now.
    auto const current =
        stored.isValid() ? static_cast<eSynchronizationMode>(stored.toInteger()) : m_synchronizationMode.getValue();
    // The former flag says the opposite of software sync, hence the negation: a free-running setup
    // with kSWAndVSync becomes kVSync.
    eSynchronizationMode const mode = withSoftwareSync(current, !isFreeRunning);
    if (mode == current) {
        return;
    }
    // Needed for data without a stored mode, from which nothing would be copied into the field.
    m_synchronizationMode = mode;
    // Changes the stored value, too, because it is copied into the field next.
    if (stored.isValid()) {
        stored.setValue(static_cast<int>(mode));
    }
}

void ApplicationConfigImplementation::onLoaded(std::istream&, int)
{
    // From now on, changes reach the nodes again.
    m_isLoaded = true;
}

// Children that a setup accepts

bool ApplicationConfigImplementation::isCompatible(QvExtension* extension) const
{
    bool const isNode = getMainSetup() != nullptr;
    if (auto const* const setup = implementationAs<ApplicationConfig>(extension)) {
        // Keeps the tree one level deep: a node accepts no setup, and a setup that already has
        // nodes or seats cannot become a node.
        return !isNode && setup->getNodes().empty() && setup->getSeats().empty();
    }
    // Seats belong to the main setup only.
    if (isNode && implementationAs<QvSeat>(extension)) {
        return false;
    }
    return !implementationAs<IApplicationInternal>(extension);
}

// Accepts the child without listing it. The lists are kept by _onExtensionAdded(), which is called
// through m_listener.
bool ApplicationConfigImplementation::onExtensionAdded(QvExtension*)
{
    return true;
}

void ApplicationConfigImplementation::onExtensionRemoved(QvExtension*) {}

// The lists

bool ApplicationConfigImplementation::_onExtensionAdded(QvExtension* extension)
{
    // The first test that fits decides, so an extension enters one list at most.
    if (dynamic_cast<QvSimulatorModule*>(extension)) {
        m_modules.emplace_back(extension);
    } else if (implementationAs<QvSeat>(extension)) {
        m_seats.emplace_back(extension);
    } else if (auto* const node = implementationAs<ApplicationConfig>(extension)) {
        m_nodes.emplace_back(extension);
        // Repeated for each further node, which changes nothing after the first.
        showSettingsOfNodes(*this, false);
        // These are hidden in a node that was copied from a setup with nodes.
        showSettingsOfNodes(*node, true);
        // The main setup overwrites these values in its nodes, so they are edited there alone.
        showSettingsOfAll(*node, false);
    } else if (!(extension->getCreationKey().uuid == kHierarchyView)) {
        m_extensions.emplace_back(extension);
    }
    return true;
}

void ApplicationConfigImplementation::_onExtensionRemoved(QvExtension* extension)
{
    if (dynamic_cast<QvSimulatorModule*>(extension)) {
        m_modules.eraseOnce(Module(extension));
    } else if (auto* const node = implementationAs<ApplicationConfig>(extension)) {
        m_nodes.eraseOnce(Handle(extension));
        // With two nodes, removing one leaves these settings hidden; they return to this setup
        // when the second is gone as well.
        if (m_nodes.empty()) {
            showSettingsOfNodes(*this, true);
        }
        // A removed node has no main setup to decide for it any more, so it shows these settings
        // itself.
        showSettingsOfAll(*node, true);
    } else if (implementationAs<QvSeat>(extension)) {
        m_seats.eraseOnce(Seat(extension));
    } else {
        // The hierarchy view arrives here too, although it was never listed, so there is no entry
        // of it to erase.
        m_extensions.eraseOnce(extension);
    }
}

// A reference to the live list, as with the other lists below. Adding or removing children changes
// it, so a loop that may cause this should run over a copy, as in onParameterChanged().
Qv::QvArray<ApplicationConfig::Handle> const& ApplicationConfigImplementation::getNodes() const
{
    return m_nodes;
}

Qv::QvArray<ApplicationConfig::Module> const& ApplicationConfigImplementation::getModules() const
{
    return m_modules;
}

Qv::QvArray<Qv::QvSmartPtr<QvExtension>> const& ApplicationConfigImplementation::getExtensions() const
{
    return m_extensions;
}

Qv::QvArray<ApplicationConfig::Seat> const& ApplicationConfigImplementation::getSeats() const
{
    return m_seats;
}

ApplicationConfig::Handle ApplicationConfigImplementation::getNode(std::string const& name) const
{
    return findByName(m_nodes, name);
}

ApplicationConfig::Seat ApplicationConfigImplementation::getSeat(std::string const& name) const
{
    return findByName(m_seats, name);
}

// Content

bool ApplicationConfigImplementation::addModule(Module module)
{
    // The result is that of the proxy. The module enters m_modules through the listener, not here.
    return getObjectProxy()->add(module.getExtension());
}

void ApplicationConfigImplementation::removeModule(Module module)
{
    getObjectProxy()->remove(module.getExtension());
}

bool ApplicationConfigImplementation::addExtension(QvExtension* extension)
{
    return getObjectProxy()->add(extension);
}

void ApplicationConfigImplementation::removeExtension(QvExtension* extension)
{
    getObjectProxy()->remove(extension);
}

bool ApplicationConfigImplementation::addSeat(Seat seat)
{
    // Taken before the seat is added, because add() may give it another name.
    std::string const name = seat ? seat->getName() : std::string();
    // The tests run in this order, so an empty handle or a name that another seat bears is refused
    // before the proxy is touched.
    if (!seat || getSeat(name) || !getObjectProxy()->add(seat.getExtension())) {
        return false;
    }
    // Only seats were searched for the name, so a module called "Left" does not stop a seat called
    // "Left" from being added, but the seat may end up with a different name.
    if (seat->getName() != name) {
        Qv::LogWarn(
            "ApplicationConfig: the seat %s is called %s in the setup, where something else has its name. Device "
            "mappings for the seat %s will not find its devices.\n",
            name.c_str(), seat->getName().c_str(), name.c_str());
    }
    return true;
}

bool ApplicationConfigImplementation::removeSeat(Seat seat)
{
    getObjectProxy()->remove(seat.getExtension());
    return true;
}

// Nodes

ApplicationConfig::Handle ApplicationConfigImplementation::createNode(std::string const& name)
{
    // A node cannot have nodes of its own, the same rule as in isCompatible().
    if (getMainSetup()) {
        return {};
    }
    Handle const node(QvExtensionFactory::create(kFactoryKey));
    if (!node) {
        return {};
    }
    node->setName(name);
    QvData::Container const& parameters = *getObjectProxy()->getParameterContainer();
    // The node starts with the values of this setup. This has to be done here, because
    // onParameterChanged() passes on only what changes later.
    node.getExtension()->getParameterContainer()->initializeFrom(parameters);
    // If the setup refuses the node, the caller gets an empty handle rather than a node that
    // belongs to nothing.
    return addNode(node) ? node : Handle();
}

bool ApplicationConfigImplementation::addNode(Handle node) const
{
    return getObjectProxy()->add(node.getExtension());
}

void ApplicationConfigImplementation::removeNode(Handle node)
{
    getObjectProxy()->remove(node.getExtension());
}

void ApplicationConfigImplementation::onParameterChanged(QvData::FieldBase const& parameter) const
{
    // The children of a container report their own changes, but elements that only move up or down do not.
    bool const isArray = dynamic_cast<QvData::FieldArrayBase const*>(&parameter) != nullptr;
    // A node stops here, so the copies made below do not spread any further. A plain container is
    // skipped because its children report for themselves, while an array goes on as a whole, since
    // a new order of its elements is reported by the array alone.
    if (!m_isLoaded || getMainSetup() || (parameter.getType() == QvData::Types::kContainerType && !isArray)) {
        return;
    }
    // Read before the first copy, after which the parameter may no longer exist.
    std::string const path = parameter.getPath();
    // Observers of a node's parameter may remove the node, or destroy the changed parameter.
    QvData::NotificationScope const scope(&parameter);
    // A copy of the list, so that a node removed by an observer does not disturb the loop.
    auto const nodes = m_nodes;
    for (Handle const& node : nodes) {
        QvData::FieldBase* const counterpart = node.getExtension()->findFieldFromPath(path);
        // Asked anew for every node, because the copy into the previous one may have ended the
        // parameter that is read here.
        if (counterpart && scope.goesOn()) {
            counterpart->copyValue(parameter);
        }
    }
}

} // namespace QvSim
