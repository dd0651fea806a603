/*
 * Keeps the configurations of several processes in step, with one process as the master. In each
 * frame onPreUpdate() first follows what other processes have told, then carries out pending
 * requests through mState, and on the master tells the others what is active. Slaves report the
 * status of their configurations; the master keeps these reports by configuration and process, and
 * canApplicationModeChange() holds back a change of mode until they agree with its own. Many
 * handlers only set flags or fill lists that the next frame uses up.
 */
#include "modules/ConfigurationModule.h"

#include "ConfigurationsState.h"
#include "Qv/AllSteps.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Process.h"
#include "application/CreateInternal.h"
#include "application/QvApplication.h"
#include "events/EventManagerInternal.h"
#include "modules/ConfigurationModuleSequenceController.h"
#include "monitoring/SystemProcessesMonitor.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"
#include "stations/QvSeat.h"

#include <algorithm>
#include <cstdint>
#include <utility>

namespace QvContent {

using QvSim::eApplicationMode;
using QvSim::EventData;
using QvSim::EventManagerInternal;
using QvSim::implementationAs;
using QvSim::QvExtension;

QvSim::QvFactoryKey const ConfigurationModule::kInternalFactoryKey{
    QvSim::QvUuid("{00bf0438-036b-4fb8-be9e-3629b53ef0be}"), "Application", "ConfigurationModule", ""};

namespace {

// Sent by the master when its set of configurations has changed. Each slave that hears it reports
// its statuses in its next frame.
QvSim::EventId const kRequestEvent =
    EventManagerInternal::createInternalEventId("ConfigurationModule: Synchronization Request");
/// How many configurations, the name of the process and a record for each configuration.
QvSim::EventId const kStatusEvent =
    EventManagerInternal::createInternalEventId("ConfigurationModule: Synchronization Status");
/// What is active on the master: a record for each configuration. The event keeps the name that it had when only
/// restored states were followed by it, because processes know events by their names: other versions understand it.
QvSim::EventId const kActiveEvent =
    EventManagerInternal::createInternalEventId("ConfigurationModule: Restored Configurations");

/// The runtime id, "Activate" and "Activated".
constexpr std::size_t kRecordSize = 2 * sizeof(std::uint64_t) + 2;
/// The runtime id and "Activated".
constexpr std::size_t kActiveRecordSize = kRecordSize - 1;

// The first value is what is asked for, the second what is really so. The comparisons below depend
// on this order.
std::pair<bool, bool> statusOf(Configuration const& configuration)
{
    return {configuration.getActivateField().getValue(), configuration.getActivatedField().getValue()};
}

char const* textOf(bool value)
{
    return value ? "true" : "false";
}

std::string pathOf(Configuration const& configuration)
{
    return QvSim::QvContentPath(configuration.getProxy(), nullptr).getPath();
}

} // namespace

QvSim::QvSmartInterface<ConfigurationModule> ConfigurationModule::create()
{
    return QvSim::createInternal<ConfigurationModule>();
}

ConfigurationModule::ConfigurationModule(QvSim::QvSimulatorModule* proxy)
    : ISimulatorModule(proxy, 0)
    , mState(new ConfigurationsState)
{
}

ConfigurationModule::~ConfigurationModule() = default;

bool ConfigurationModule::isApplyingConfigurations() const
{
    return mState->isApplyingConfigurations();
}

// The application and its content

void ConfigurationModule::onAddToApplication(QvSim::QvApplication* application)
{
    mSequenceController = ConfigurationModuleSequenceController::create();
    application->add(mSequenceController.getExtension());
    registerEventListeners();
    // mState keeps its own notion of the mode, which later follows onApplicationModeChange(), so
    // it has to start with the mode that the application is in now.
    if (application->getApplicationMode() == eApplicationMode::kEditing) {
        mState->onStartingEditing();
    } else {
        mState->onLeavingEditing();
    }
    mState->addDispatcher(application->getContentDispatcher());
}

void ConfigurationModule::onRemoveFromApplication(QvSim::QvApplication* application)
{
    mStatuses.clear();
    m_newConfigurations.clear();
    m_activeOnMaster.clear();
    mState->removeDispatcher(application->getContentDispatcher());
    // The listeners call into this module, so they must not outlive its stay in the application.
    mEventListeners.unregister();
    application->remove(mSequenceController.getExtension());
    mSequenceController = {};
}

void ConfigurationModule::registerEventListeners()
{
    // A request only sets a flag, which onPreUpdate() answers; the master ignores it. For a new
    // application the statuses go out at once and from the master too, so that the newcomer can
    // follow them in followOthers().
    QvSim::EventManager& events = *getApplicationContext().getEventManager();
    mEventListeners << events.registerListener(kRequestEvent,
                           [this](EventData const&) { mStatusRequested |= !getApplication()->isMaster(); })
                    << events.registerListener(kStatusEvent, this, &ConfigurationModule::_processSynchronizationEvents)
                    << events.registerListener(kActiveEvent, this, &ConfigurationModule::readWhatIsActive)
                    << events.registerListener(QvSim::QvApplication::kNewNetworkApplicationAddedEvent,
                           [this](EventData const&) { sendStatuses(); });
}

void ConfigurationModule::onExtensionAdded(QvExtension* extension)
{
    if (auto* const configuration = implementationAs<Configuration>(extension)) {
        _addManagedExtension(extension);
        // Makes the next frame send the statuses, look again at what the master has told, and, on
        // the master, ask the others for theirs.
        mConfigurationsChanged = true;
        Qv::AllSteps steps;
        steps.run([&] { mState->onAddConfiguration(configuration); });
        if (mState->isInContent(*configuration)) {
            // Remembers the status at the time of adding, so that followOthers() can tell whether
            // the configuration has been changed since. This is done before steps.finish(), so it
            // does not depend on how that call ends.
            m_newConfigurations[configuration] = {statusOf(*configuration), {}};
        }
        steps.finish();
    }
    if (auto* const seat = implementationAs<QvSim::QvSeat>(extension)) {
        mState->addDispatcher(seat->getContentDispatcher());
    }
    if (auto* const monitor = implementationAs<QvSim::SystemProcessesMonitor>(extension)) {
        mProcessesMonitor = monitor;
    }
    if (auto* const controller = implementationAs<ConfigurationModuleSequenceController>(extension)) {
        controller->onAddToModule(this);
        _addManagedExtension(extension);
    }
}

void ConfigurationModule::onExtensionRemoved(QvExtension* extension)
{
    if (auto* const configuration = implementationAs<Configuration>(extension)) {
        // Both maps are keyed by the configuration. An entry that stayed behind would still be
        // compared in isAnyOtherActive().
        mStatuses.erase(QvSim::QvSmartInterface<Configuration>(configuration));
        m_newConfigurations.erase(QvSim::QvSmartInterface<Configuration>(configuration));
        mConfigurationsChanged = true;
        Qv::AllSteps steps;
        steps.run([&] { mState->onRemoveConfiguration(configuration); });
        // Comes before steps.finish(), so the extension is no longer managed however that call
        // ends.
        _removeManagedExtension(extension);
        steps.finish();
    }
    if (auto* const seat = implementationAs<QvSim::QvSeat>(extension)) {
        mState->removeDispatcher(seat->getContentDispatcher());
    }
    if (implementationAs<QvSim::SystemProcessesMonitor>(extension)) {
        mProcessesMonitor = {};
    }
    if (auto* const controller = implementationAs<ConfigurationModuleSequenceController>(extension)) {
        controller->onRemoveFromModule(this);
        _removeManagedExtension(extension);
    }
}

// Frames and modes

void ConfigurationModule::onPreUpdate(eApplicationMode)
{
    // The order matters: what the others have told is followed first, then requests are carried
    // out, and only then does the master tell what is active, so that its message includes the
    // results of this frame.
    Qv::AllSteps steps;
    steps.run([&] { followOthers(); });
    if (mConfigurationsChanged) {
        // A configuration that the master has told of may have been added only now.
        steps.run([&] { followMaster(); });
    }
    bool const hadRequests = mState->hasRequests();
    steps.run([&] { mState->processRequests(false); });
    if (getApplication()->isMaster()) {
        leadOthers();
    }
    // Statuses are sent when the last request has been carried out, not while some are still
    // waiting: the others then hear of the result and not of a state in between.
    if ((hadRequests && !mState->hasRequests()) || mConfigurationsChanged || mStatusRequested) {
        _sendSynchronizationEvent();
        // The master's own call above sends nothing. Instead it asks the others, whose answers
        // arrive later as events.
        if (mConfigurationsChanged && getApplication()->isMaster()) {
            EventManagerInternal::sendEventRemotely(kRequestEvent, EventData());
        }
        mConfigurationsChanged = false;
        mStatusRequested = false;
    }
    // In editing mode these lists serve for one frame only. Outside it they are kept until a
    // matching status or configuration turns up.
    if (mState->isEditing()) {
        m_newConfigurations.clear();
        m_activeOnMaster.clear();
    }
    steps.finish();
}

void ConfigurationModule::onApplicationModeChange(eApplicationMode previous, eApplicationMode next)
{
    // The others may not have heard of the last requests in editing mode.
    mStatusRequested = true;
    m_mustCompareStatuses = true;
    if (next == eApplicationMode::kEditing) {
        mState->onStartingEditing();
        return;
    }
    Qv::AllSteps steps;
    // Has to come before onLeavingEditing(), while mState is still in editing mode.
    if (previous == eApplicationMode::kEditing && next == eApplicationMode::kSimulating) {
        // Requests that were made in editing mode are still carried out.
        steps.run([&] { mState->processRequests(false); });
    }
    mState->onLeavingEditing();
    steps.finish();
}

void ConfigurationModule::doPreApplicationModeChangeAction(eApplicationMode, eApplicationMode)
{
    m_mustCompareStatuses = true; // Also those that could not follow before may do so now.
    // On a slave this gives the master fresh statuses to compare; on the master it does nothing.
    _sendSynchronizationEvent();
}

bool ConfigurationModule::canApplicationModeChange(eApplicationMode, eApplicationMode next)
{
    // Only the master waits for the others; a slave does not hold back the change.
    if (!getApplication()->isMaster()) {
        return true;
    }
    // The change into editing mode does not need equal configurations: there people can end a difference that stays.
    bool const isStartingEditing = next == eApplicationMode::kEditing && !mState->isEditing();
    bool const isReady = (isStartingEditing || _areConfigurationsSynchronized()) && !mState->hasRequests();
    if (hasStatusesOfLostProcesses()) {
        // It is not known which statuses are those of the lost processes. All are dropped, and the other processes are
        // asked again.
        mStatuses.clear();
        // With two slaves and three statuses for a configuration, the map is emptied and the next
        // onPreUpdate() sends a new request. Until both slaves have answered, the configurations
        // do not count as synchronized.
        mConfigurationsChanged = true;
    }
    return isReady;
}

// Events between the processes

void ConfigurationModule::_sendSynchronizationEvent() const
{
    // The master's state travels another way, through tellWhatIsActive().
    if (!getApplication()->isMaster()) {
        sendStatuses();
    }
}

void ConfigurationModule::sendStatuses() const
{
    auto const& configurations = mState->getConfigurations();
    if (configurations.empty()) {
        return;
    }
    std::string const process = QvSim::Process::getHostNameProcessID();
    EventData data;
    // The order and types written here must match what _processSynchronizationEvents() reads, and
    // the size of each record must match kRecordSize.
    data << static_cast<std::uint64_t>(configurations.size()) << process;
    for (auto const& configuration : configurations) {
        auto const [first, second] = configuration.getExtension()->getContentID().getRuntimeIDAsWords();
        auto const [activate, activated] = statusOf(*configuration);
        data << first << second << activate << activated;
    }
    EventManagerInternal::sendEventRemotely(kStatusEvent, data);
    Qv::LogDebug("ConfigurationModule::_sendSynchronizationEvent() : Sent synchronization event from <%s> for %d "
                 "configurations.\n",
        process.c_str(), static_cast<int>(configurations.size()));
}

void ConfigurationModule::_processSynchronizationEvents(EventData const& data)
{
    std::uint64_t count = 0;
    std::string process;
    data >> count >> process;
    Qv::LogDebug("ConfigurationModule::_processSynchronizationEvents() : Received synchronization event from <%s> for "
                 "%d configurations.\n",
        process.c_str(), static_cast<int>(count));
    // The number that was sent is limited by what the data can hold. A record takes 18 bytes, so
    // with 40 bytes left at most two are read, whatever the number says.
    count = std::min<std::uint64_t>(count, data._getRemainingSize() / kRecordSize);
    for (; count > 0; --count) {
        std::uint64_t first = 0;
        std::uint64_t second = 0;
        Status status;
        data >> first >> second >> status.first >> status.second;
        auto const id = QvSim::QvContentID::createFromWords(first, second);
        // Kept on the master and on slaves alike, for followOthers() in the next frame. The map
        // below is filled on the master only.
        m_receivedStatuses.push_back({id, process, status});
        auto* const configuration = findConfiguration(id);
        if (configuration && getApplication()->isMaster()) {
            // A status that comes again gets no second answer: that process cannot follow.
            auto const [known, isNew] = mStatuses[configuration].try_emplace(process, status);
            // try_emplace() leaves a known status as it was, so the old one can still be compared
            // before it is overwritten. If a process told (true, false) before and tells (true,
            // true) now, a comparison is due; if it repeats itself, none is.
            m_mustCompareStatuses |= isNew || known->second != status;
            known->second = status;
        }
    }
}

/// Null when there is no such configuration in the content.
Configuration* ConfigurationModule::findConfiguration(QvSim::QvContentID const& id) const
{
    auto* const configuration = implementationAs<Configuration>(QvSim::QvContentRegistry::getExtension(id));
    return configuration && mState->isInContent(*configuration) ? configuration : nullptr;
}

/// After this process has joined: a configuration that is still as its file has it becomes active or inactive as on the
/// other processes. Only their "Activated" counts, because "Activate" may be a request that was refused.
void ConfigurationModule::followOthers()
{
    std::map<QvSim::QvSmartInterface<Configuration>, bool> wanted;
    // The list is taken out before the loop, so statuses that arrive while mState follows wait for
    // the next frame.
    for (auto const& [id, process, status] : std::exchange(m_receivedStatuses, {})) {
        Configuration* const configuration = findConfiguration(id);
        auto const entry = m_newConfigurations.find(configuration);
        // Without a configuration in the content there is no entry to find. For the others, only
        // the first status from each process counts, because insert() fails for a process that has
        // been heard before.
        if (entry == m_newConfigurations.end() || !entry->second.heardProcesses.insert(process).second) {
            continue;
        }
        Status const& added = entry->second.status;
        // If a configuration was added as (false, false), is still so, and another process tells
        // "Activated" as true, it is to become active. Once its own status has changed, it no
        // longer follows.
        if (added == statusOf(*configuration) && added.second != status.second) {
            // If processes disagree, the one heard first decides, since emplace() keeps an
            // existing entry.
            wanted.emplace(configuration, status.second);
        }
    }
    if (!wanted.empty()) {
        // Makes this frame report the outcome to the master.
        mStatusRequested = true;
        mState->follow(wanted);
    }
}

/// Tells the other processes what is active on this one, the master, when they would not hear of it otherwise.
void ConfigurationModule::leadOthers()
{
    bool const mustCompare = std::exchange(m_mustCompareStatuses, false);
    // takeUntoldChanges() stands first so that it is called in each frame. The statuses need no
    // comparison when there is something to tell anyway.
    if (mState->takeUntoldChanges() || (mustCompare && isAnyOtherActive())) {
        tellWhatIsActive();
    }
}

/// True when another process has other configurations active for good: in editing mode the master's frames end any
/// difference in what is asked for.
bool ConfigurationModule::isAnyOtherActive() const
{
    return std::any_of(mStatuses.begin(), mStatuses.end(), [this](auto const& entry) {
        Status const expected = statusOf(*entry.first);
        return std::any_of(entry.second.begin(), entry.second.end(), [&](auto const& known) {
            Status const& status = known.second;
            // With (true, true) on the master, a process at (true, false) counts in both modes.
            // One at (false, false) counts only outside editing mode.
            return status.second != expected.second && (!mState->isEditing() || status.first == expected.first);
        });
    });
}

// No number of records is written: readWhatIsActive() reads until the rest is too short for
// another one. The event is also sent without configurations, which empties the list of the
// receiver.
void ConfigurationModule::tellWhatIsActive() const
{
    EventData data;
    for (auto const& configuration : mState->getConfigurations()) {
        auto const [first, second] = configuration.getExtension()->getContentID().getRuntimeIDAsWords();
        data << first << second << configuration->getActivatedField().getValue();
    }
    EventManagerInternal::sendEventRemotely(kActiveEvent, data);
}

void ConfigurationModule::readWhatIsActive(EventData const& data)
{
    if (getApplication()->isMaster()) {
        return;
    }
    // Each message replaces the one before, including entries still waiting for their
    // configuration.
    m_activeOnMaster.clear();
    // A record takes 17 bytes. With 40 bytes left, two are read and the remaining 6 are ignored.
    while (data._getRemainingSize() >= kActiveRecordSize) {
        std::uint64_t first = 0;
        std::uint64_t second = 0;
        bool isActive = false;
        data >> first >> second >> isActive;
        m_activeOnMaster.emplace_back(QvSim::QvContentID::createFromWords(first, second), isActive);
    }
    mStatusRequested = true;
    followMaster();
}

void ConfigurationModule::followMaster()
{
    std::map<QvSim::QvSmartInterface<Configuration>, bool> present;
    // Entries whose configuration is in the content are used up here. The others stay, and
    // onPreUpdate() tries them again when the set of configurations has changed.
    std::erase_if(m_activeOnMaster, [&](auto const& told) {
        Configuration* const configuration = findConfiguration(told.first);
        if (configuration) {
            present.emplace(configuration, told.second);
        }
        return configuration != nullptr;
    });
    if (!present.empty()) {
        mStatusRequested = true;
        // Called after the erasing is finished, so that nothing set off by the switching can touch
        // the list while it is being changed.
        mState->follow(present);
    }
}

std::size_t ConfigurationModule::countSlaves() const
{
    std::size_t const count = mProcessesMonitor ? mProcessesMonitor->getProcesses().size() : 0;
    // One of the processes is the master: three processes mean two slaves. Zero is handled apart,
    // because subtracting from it would wrap round to a huge number.
    return count > 0 ? count - 1 : 0;
}

bool ConfigurationModule::hasStatusesOfLostProcesses() const
{
    std::size_t const slaveCount = countSlaves();
    // An entry has one status for each process name, so more statuses than slaves means that some
    // come from processes that have gone.
    return std::any_of(mStatuses.begin(), mStatuses.end(),
        [slaveCount](auto const& statuses) { return statuses.second.size() > slaveCount; });
}

bool ConfigurationModule::_areConfigurationsSynchronized() const
{
    auto const& configurations = mState->getConfigurations();
    // Without a monitor the number of slaves is unknown, and without configurations there is
    // nothing to compare. Neither holds up a change of mode.
    if (!mProcessesMonitor || configurations.empty()) {
        return true;
    }
    std::size_t const slaveCount = countSlaves();
    // Stops at the first configuration that differs, so the log explains that one and not those
    // after it.
    bool const areSynchronized = std::all_of(configurations.begin(), configurations.end(),
        [&](auto const& configuration) { return isSynchronized(configuration, slaveCount); });
    Qv::LogDebug(areSynchronized
                     ? "ConfigurationModule::_areConfigurationsSynchronized() : Configurations are synchronized\n"
                     : "ConfigurationModule::_areConfigurationsSynchronized() : Not all configurations are "
                       "synchronized\n");
    return areSynchronized;
}

bool ConfigurationModule::isSynchronized(
    QvSim::QvSmartInterface<Configuration> const& configuration, std::size_t slaveCount) const
{
    auto const entry = mStatuses.find(configuration);
    if (entry == mStatuses.end()) {
        if (slaveCount > 0) {
            Qv::LogDebug("ConfigurationModule::_areConfigurationsSynchronized() : Did not receive any slave statuses "
                         "yet for configuration <%s>\n",
                pathOf(*configuration).c_str());
        }
        // Having no statuses is right only when there are no slaves to send them.
        return slaveCount == 0;
    }
    Statuses const& statuses = entry->second;
    // Too many statuses count as a difference as well; canApplicationModeChange() then drops them
    // and asks again.
    if (statuses.size() != slaveCount) {
        Qv::LogDebug("ConfigurationModule::_areConfigurationsSynchronized() : Only received %d slave status. Waiting "
                     "for %d statuses.\n",
            static_cast<int>(statuses.size()), static_cast<int>(slaveCount));
        return false;
    }
    Status const expected = statusOf(*configuration);
    // The loop goes on after a difference, so that the log names each process that differs.
    bool areSame = true;
    for (auto const& [process, status] : statuses) {
        // "Activated" has to agree in any mode, "Activate" only in editing mode. With (true, true)
        // expected, a process at (false, true) passes during simulation but not while editing.
        bool const isSame =
            status.second == expected.second && (status.first == expected.first || !mState->isEditing());
        if (!isSame) {
            areSame = false;
            Qv::LogDebug("ConfigurationModule::_areConfigurationsSynchronized() : Configuration <%s> is not "
                         "synchronized on process <%s>. Actual = <%s, %s>, Expected = <%s, %s>.\n",
                pathOf(*configuration).c_str(), process.c_str(), textOf(status.first), textOf(status.second),
                textOf(expected.first), textOf(expected.second));
        }
    }
    return areSame;
}

} // namespace QvContent
