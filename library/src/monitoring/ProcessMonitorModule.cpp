#include "monitoring/ProcessMonitorModule.h"

#include "Qv/AllSteps.h"
#include "QvPlatform/Log.h"
#include "application/AnnouncedProcess.h"
#include "application/ApplicationContext.h"
#include "application/CreateInternal.h"
#include "application/QvApplication.h"
#include "application/QvSimulatorModule.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "distribution/NetworkConfiguration.h"
#include "distribution/QvSharedEventChannel.h"
#include "distribution/QvSharedKinematic.h"
#include "events/EventManagerInternal.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "extensions/QvWeakInterface.h"
#include "monitoring/IProcessMonitorExtension.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace QvSim::Monitoring {

QvFactoryKey const ProcessMonitorModule::kInternalFactoryKey{
    QvUuid("1421c2a5-ab4a-5e27-b0d9-15283bb212c2"), "Application", "ProcessMonitorModule", ""};

EventId const ProcessMonitorModule::kSpontaneousAliveNoticeEvent =
    EventManagerInternal::createInternalEventId("Application: Alive Notification");

namespace {

/// Asks one process, which was cut off from the sender, to take the sender for one that has just joined. The ids of the
/// sender and of that process, and the number of the sender's last alive notice.
EventId const kMeetAgainEvent = EventManagerInternal::createInternalEventId("Application: Meet Again");

// Seconds.
constexpr double kNoticePeriod = 2.0;
constexpr double kLongestSilence = 3.0;
constexpr double kEventChannelPatience = 10.0;

/// Of a process that starts, the others hear at least this notice.
constexpr std::uint32_t kLatestFirstNotice = 3;

void logDetected(QvProcessID const& process)
{
    Qv::LogInfo("SimulatorMonitor: Successfully detected process with PID %d on host \"%s\".", process.getProcessID(),
        process.getHostName().c_str());
}

EventData describeNewApplication(QvProcessID const& process, bool wasCutOff = false)
{
    return AnnouncedProcess{static_cast<std::uint32_t>(process.getProcessID()), wasCutOff}.toEventData();
}

/// Tells the listeners of this process of the other one as if that had just joined. At once, because what the other one
/// has sent next may be waiting here already.
void announceAgain(QvProcessID const& process)
{
    QvEventDispatcher::sendEventLocallyImmediately(
        QvSimEvent(QvApplication::kNewNetworkApplicationAddedEvent.getValue(), process.toString(),
            describeNewApplication(process, true).data()));
}

QvProcessID readProcessID(EventData const& data)
{
    std::string host;
    std::int32_t number = 0;
    data >> host >> number;
    return {host, number};
}

} // namespace

QvSmartInterface<ProcessMonitorModule> ProcessMonitorModule::create()
{
    return createInternal<ProcessMonitorModule>();
}

ProcessMonitorModule::ProcessMonitorModule(QvSimulatorModule* proxy)
    : ISimulatorModule(proxy, 0)
    , m_eventChannelCountdown(kEventChannelPatience)
{
}

ProcessMonitorModule::~ProcessMonitorModule() = default;

void ProcessMonitorModule::onAddToApplication(QvApplication* application)
{
    m_noticeListener = application->getApplicationContext().getEventManager()->registerListener(
        kSpontaneousAliveNoticeEvent, [this](EventData const& data) { _handleSpontaneousAliveNotice(data); });
    m_meetAgainListener = application->getApplicationContext().getEventManager()->registerListener(
        kMeetAgainEvent, [this](EventData const& data) { onMeetAgain(data); });

    auto const info = QvProcessInfo::currentProcess(application, 0, 0, 0);
    m_processes.insert_or_assign(info.getProcessID(), AliveProcess{info, {}});
    m_knownCounts[info.getProcessID()] = 1;
    _updateApplicationsReadyStatus();
    EventManagerInternal::sendEventRemotelyImmediately(kSpontaneousAliveNoticeEvent, writeNotice(info));
}

void ProcessMonitorModule::onRemoveFromApplication(QvApplication*)
{
    m_processes.clear();
    m_knownCounts.clear();
    m_heardNumbers.clear();
    m_cutOffPeers.clear();
    _updateApplicationsReadyStatus();
    m_noticeListener.unregister();
    m_meetAgainListener.unregister();
    m_dataStoreNode.reset();
    m_firstNotice.reset();
    m_firstUpdateDone = false;
}

void ProcessMonitorModule::onUpdate(eApplicationMode)
{
    if (!m_firstUpdateDone) {
        logDetected(QvProcessID::currentProcessID());
        m_firstUpdateDone = true;
    }
    accumulateFrame();

    m_noticeTimer.start();
    double const elapsed = m_noticeTimer.elapsed();
    bool const noticeIsDue = elapsed > kNoticePeriod;
    if (noticeIsDue) {
        m_noticeTimer.reset();
        sendAliveNotice(elapsed);
    }
    Timer::Time const now;
    auto const silent =
        std::erase_if(m_processes, [&](auto const& process) { return now - process.second.heard >= kLongestSilence; });
    if (noticeIsDue || silent != 0) {
        _fireEventProcessesAliveChanged();
    }
}

// What this process tells

void ProcessMonitorModule::accumulateFrame()
{
    ApplicationContext const context = getApplicationContext();
    m_cycleMeasurements.accumulate(context.getCycleTime());
    m_waitMeasurements.accumulate(context.getWaitTime());
    m_appUpdateMeasurements.accumulate(context.getApplicationUpdateTime());

    std::uint32_t const frame = context.getFrame();
    if (context.getApplicationMode() != eApplicationMode::kEditing && !context.isPaused() && frame >= m_lastFrame) {
        std::uint32_t const step = frame - m_lastFrame;
        m_repeatedFramesMeasurements.accumulate(step == 0 ? 1 : 0);
        m_skippedFramesMeasurements.accumulate(step == 0 ? 0 : step - 1);
    }
    m_lastFrame = frame;
}

void ProcessMonitorModule::generateMeasurements(QvProcessInfo& info)
{
    ProcessMeasurements* const all[] = {&m_cycleMeasurements, &m_waitMeasurements, &m_appUpdateMeasurements,
        &m_repeatedFramesMeasurements, &m_skippedFramesMeasurements};
    for (ProcessMeasurements* const measurements : all) {
        measurements->generate();
    }
    info.setCycleMeasurements(m_cycleMeasurements);
    info.setWaitMeasurements(m_waitMeasurements);
    info.setAppUpdateMeasurements(m_appUpdateMeasurements);
    info.setRepeatedFramesMeasurements(m_repeatedFramesMeasurements);
    info.setSkippedFramesMeasurements(m_skippedFramesMeasurements);
    for (ProcessMeasurements* const measurements : all) {
        measurements->reset();
    }
}

EventData ProcessMonitorModule::writeNotice(QvProcessInfo const& info)
{
    return info.toEventData() << ++m_noticeNumber;
}

void ProcessMonitorModule::sendAliveNotice(double elapsed)
{
    std::int64_t lastDataTime = 0;
    std::int64_t lastEventTime = 0;
    if (m_networkConfiguration) {
        if (QvSharedKinematic* const channel = m_networkConfiguration->getKinematicChannel()) {
            lastDataTime = isMaster() ? channel->getLastSendTime() : channel->getLastReceiveTime();
        }
        if (QvSharedEventChannel const* const channel = m_networkConfiguration->getEventChannel()) {
            lastEventTime = channel->mLastReceiveTime;
        }
        recreateSilentEventChannel(elapsed);
    }

    auto info = QvProcessInfo::currentProcess(getApplication(), lastDataTime, lastEventTime, m_knownCounts.size());
    generateMeasurements(info);
    EventManagerInternal::sendEventRemotely(kSpontaneousAliveNoticeEvent, writeNotice(info));
    QvProcessID const& id = info.getProcessID();
    Qv::LogTrace("SimulatorMonitor: Alive notice for %s:%d\n", id.getHostName().c_str(), id.getProcessID());
    m_processes.insert_or_assign(id, AliveProcess{info, {}});
}

void ProcessMonitorModule::recreateSilentEventChannel(double elapsed)
{
    if (m_expectedApplicationCount < 2 || m_knownCounts.size() > 1) {
        return;
    }
    m_eventChannelCountdown -= elapsed;
    if (m_eventChannelCountdown <= 0) {
        Qv::LogInfo("SimulatorMonitor::onUpdate(): Recreating event channel because the current process does not seem "
                    "to be able to receive events.");
        m_networkConfiguration->recreateEventChannel();
        m_eventChannelCountdown = kEventChannelPatience;
    }
}

// What the others tell

void ProcessMonitorModule::_handleSpontaneousAliveNotice(EventData const& data)
{
    auto const info = QvProcessInfo::fromEventData(data);
    QvProcessID const& id = info.getProcessID();
    bool const isNew = !m_knownCounts.contains(id);
    bool const hadAnnounced = m_newApplicationAnnounced;
    if (isNew) {
        logDetected(id);
    }
    checkForGap(id, data);
    if (!m_firstNotice) {
        m_firstNotice.emplace();
    }
    m_knownCounts[id] = info.getKnownProcessesCount();
    m_knownCounts[QvProcessID::currentProcessID()] = m_knownCounts.size();

    // A listener that is told of the readiness may throw. The process that sent this notice is recorded all the same.
    Qv::AllSteps steps;
    if (steps.run([&] { _updateApplicationsReadyStatus(); })) {
        announceNewApplication(info);
    }
    AliveProcess& process = m_processes[id];
    process.info.copyProcessInfoOnly(info);
    process.heard = {};
    updateDataStoreNode();
    steps.run([&] { _fireEventProcessesAliveChanged(); });
    bool const wasCutOff = info.isReceivingEvents() && m_cutOffPeers.erase(id) > 0;
    if (wasCutOff && hadAnnounced) {
        steps.run([&] { meetAgain(id); });
    } else if (isNew && hadAnnounced && info.isReceivingEvents()) {
        // A process announces itself when it first receives events. So who is heard of only after that, on a slow
        // network or because one of the two hung, may have missed what this process has sent, and this one its
        // announcement.
        EventManagerInternal::sendEventLocally(
            QvApplication::kNewNetworkApplicationAddedEvent, describeNewApplication(id));
    }
    steps.finish();
    Qv::LogTrace("SimulatorMonitor: Received Spontaneous Alive Notice from %s:%d\n", id.getHostName().c_str(),
        id.getProcessID());
}

void ProcessMonitorModule::checkForGap(QvProcessID const& sender, EventData const& notice)
{
    if (notice._getRemainingSize() == 0) {
        return; // The process has a former version, which does not number its notices.
    }
    std::uint32_t number = 0;
    notice >> number;
    // When both have been running for a while before they hear of each other, one of them has started during an outage.
    auto const heard = m_heardNumbers.find(sender);
    bool const isGap = heard != m_heardNumbers.end() ? number > heard->second + 1
                                                     : std::min(number, m_noticeNumber) > kLatestFirstNotice;
    m_heardNumbers[sender] = number;
    if (isGap) {
        m_cutOffPeers.insert(sender);
    }
}

/// Two processes that were cut off from each other take each other for one that has just joined: both send what they
/// have. The one that first hears from the other again asks it to do so.
void ProcessMonitorModule::meetAgain(QvProcessID const& process)
{
    Qv::LogInfo("SimulatorMonitor: Events between this process and \"%s\" were lost. Both send what they have.",
        process.toString().c_str());
    // Goes out before the content of this process, which the other one would otherwise take for given up.
    QvProcessID const& self = QvProcessID::currentProcessID();
    EventManagerInternal::sendEventRemotely(kMeetAgainEvent, EventData() << self.getHostName() << self.getProcessID()
                                                                         << process.getHostName()
                                                                         << process.getProcessID() << m_noticeNumber);
    getApplicationContext().getData()->m_extensionBroadcaster->forgetPops();
    announceAgain(process);
}

void ProcessMonitorModule::onMeetAgain(EventData const& data)
{
    getApplicationContext().getData()->m_extensionBroadcaster->forgetPops();
    QvProcessID const sender = readProcessID(data);
    if (readProcessID(data) == QvProcessID::currentProcessID()) {
        // Once is enough: this process need not ask the sender in turn.
        m_cutOffPeers.erase(sender);
        data >> m_heardNumbers[sender];
        announceAgain(sender);
    }
}

void ProcessMonitorModule::announceNewApplication(QvProcessInfo const& peer)
{
    if (m_newApplicationAnnounced || peer.isCurrentProcess()) {
        return;
    }
    if (!peer.isReceivingEvents() || !m_allApplicationsReady) {
        Qv::LogTrace("SimulatorMonitor: Received heart beat from %s:%d but is not ready\n",
            peer.getProcessID().getHostName().c_str(), peer.getProcessID().getProcessID());
        return;
    }
    QvProcessID const& self = QvProcessID::currentProcessID();
    Qv::LogDebug("SimulatorMonitor: Process %u sending New Application event\n",
        static_cast<std::uint32_t>(self.getProcessID()));
    // The first notice may have reached no process, and the others have to know this process before it answers them.
    EventManagerInternal::sendEventRemotelyImmediately(kSpontaneousAliveNoticeEvent,
        writeNotice(QvProcessInfo::currentProcess(getApplication(), 0, 0, m_knownCounts.size())));
    getApplicationContext().getData()->m_extensionBroadcaster->forgetWaitingPushes();
    getApplicationContext().getEventManager()->sendEvent(
        QvApplication::kNewNetworkApplicationAddedEvent, describeNewApplication(self));
    m_newApplicationAnnounced = true;
    m_isAboutToRejoin = false;
}

std::vector<QvProcessInfo> ProcessMonitorModule::getProcesses() const
{
    std::vector<QvProcessInfo> processes;
    processes.reserve(m_processes.size());
    for (auto const& [id, process] : m_processes) {
        processes.push_back(process.info);
    }
    return processes;
}

void ProcessMonitorModule::_fireEventProcessesAliveChanged() const
{
    auto const processes = getProcesses();
    // An extension may have others removed.
    std::vector<QvWeakInterface<IProcessMonitorExtension>> extensions;
    for (auto const& extension : getModuleProxy()->getManagedExtensions()) {
        extensions.emplace_back(extension.get());
    }
    // An extension that throws every time must not keep the others from ever being told.
    Qv::AllSteps steps;
    for (auto const& extension : extensions) {
        if (extension) {
            steps.run([&] { extension->onProcessesAliveChanged(processes); });
        }
    }
    steps.finish();
}

void ProcessMonitorModule::onExtensionAdded(QvExtension* extension)
{
    if (auto* const processMonitor = implementationAs<IProcessMonitorExtension>(extension)) {
        _addManagedExtension(extension);
        processMonitor->onProcessesAliveChanged(getProcesses());
    } else if (!m_networkConfiguration) {
        // The handle stays empty unless the extension is a NetworkConfiguration.
        m_networkConfiguration = extension;
    }
}

void ProcessMonitorModule::onExtensionRemoved(QvExtension* extension)
{
    if (implementationAs<IProcessMonitorExtension>(extension)) {
        _removeManagedExtension(extension);
    } else if (m_networkConfiguration.getExtension() == extension) {
        m_networkConfiguration = {};
        leave();
    }
}

/// With its next network this process joins anew: until then it misses what the others send, and they miss what it
/// sends.
void ProcessMonitorModule::leave()
{
    m_isAboutToRejoin = true;
    m_newApplicationAnnounced = false;
    m_eventChannelCountdown = kEventChannelPatience;
    m_noticeNumber = 0;
    m_heardNumbers.clear();
    std::erase_if(m_knownCounts, [this](auto const& known) {
        bool const isPeer = known.first != QvProcessID::currentProcessID();
        if (isPeer) {
            m_cutOffPeers.insert(known.first);
        }
        return isPeer;
    });
}

// Readiness

unsigned long ProcessMonitorModule::getApplicationCount()
{
    return m_expectedApplicationCount;
}

void ProcessMonitorModule::setApplicationCount(unsigned long count)
{
    if (m_firstUpdateDone) {
        Qv::LogError("SimulatorMonitor: Cannot set the application count after the QvApplication's first update.");
        return;
    }
    m_expectedApplicationCount = count;
    {
        auto const listeners = m_listeners.getAll();
        std::lock_guard const lock(m_untoldMutex);
        m_allApplicationsReady = false;
        m_untoldListeners.insert(listeners.begin(), listeners.end());
    }
    Qv::LogInfo("SimulatorMonitor: Waiting for %d applications.", static_cast<int>(count));
    _updateApplicationsReadyStatus();
}

bool ProcessMonitorModule::areAllApplicationsReady()
{
    return m_allApplicationsReady;
}

void ProcessMonitorModule::_updateApplicationsReadyStatus()
{
    // A process that was started again has a count for its former id as well, so there may be more than expected. The
    // count of a former id no longer grows.
    auto const expected = static_cast<std::ptrdiff_t>(m_expectedApplicationCount);
    auto const complete = std::count_if(m_knownCounts.begin(), m_knownCounts.end(),
        [&](auto const& known) { return known.second >= m_expectedApplicationCount; });
    if (m_allApplicationsReady || complete < expected) {
        return;
    }
    if (complete > expected) {
        Qv::LogWarn("SimulatorMonitor::_updateApplicationsReadyStatus(): An unexpected situation occurred. <%d> "
                    "applications were expected and <%d> were received.\n",
            static_cast<int>(expected), static_cast<int>(complete));
    }
    m_allApplicationsReady = true;
    Qv::LogInfo("SimulatorMonitor: All %d applications in the simulator are ready.", static_cast<int>(expected));
    tellListenersOfReadiness();
}

void ProcessMonitorModule::tellListenersOfReadiness()
{
    // Each listener is told once: none may miss that because another one throws.
    Qv::AllSteps steps;
    m_listeners.forEachRemaining([&](Listener* listener) {
        if (takeUntold(listener)) {
            steps.run([&] { listener->onApplicationsReady(); });
        }
    });
    steps.finish();
}

bool ProcessMonitorModule::takeUntold(Listener* listener)
{
    std::lock_guard const lock(m_untoldMutex);
    return m_untoldListeners.erase(listener) > 0;
}

void ProcessMonitorModule::registerListener(Listener* listener)
{
    if (!m_listeners.add(listener)) {
        return;
    }
    {
        std::lock_guard const lock(m_untoldMutex);
        m_untoldListeners.insert(listener);
    }
    if (m_allApplicationsReady) {
        QvWeakInterface<ProcessMonitorModule> const self(getProxy());
        getApplicationContext().executeLater([self] {
            if (self && self->m_allApplicationsReady) {
                self->tellListenersOfReadiness();
            }
        });
    }
}

void ProcessMonitorModule::unregisterListener(Listener* listener)
{
    m_listeners.remove(listener);
    takeUntold(listener);
}

// The data store

bool ProcessMonitorModule::isMaster()
{
    return getApplication() && getApplication()->isMaster();
}

std::string ProcessMonitorModule::getDataStoreNode()
{
    return m_dataStoreNode ? m_dataStoreNode->toString() : std::string();
}

bool ProcessMonitorModule::isDataStoreNode()
{
    if (m_dataStoreNode) {
        return *m_dataStoreNode == QvProcessID::currentProcessID();
    }
    return m_knownCounts.size() == 1 || (getApplication() && !getApplication()->getDataStorePath().empty());
}

/// Of the processes with a data store the master is the node, or else the one with the lowest id: so all processes
/// choose the same one, in whatever order they have heard of each other.
void ProcessMonitorModule::updateDataStoreNode()
{
    auto processes = getProcesses();
    std::erase_if(processes, [](QvProcessInfo const& process) { return process.isCurrentProcess(); });
    processes.push_back(QvProcessInfo::currentProcess(getApplication(), 0, 0, 0)); // The record may be out of date.
    // When the node is a silent master, it may only be busy, and carries out afterwards what it was asked for. While
    // there is no node, the master may have a data store that this slave has not heard of yet.
    bool const mayMissMaster = !m_firstNotice || Timer::Time() - *m_firstNotice < kLongestSilence;
    if ((m_dataStoreNode ? m_isNodeMaster : mayMissMaster) &&
        std::ranges::none_of(processes, &QvProcessInfo::isMaster)) {
        return;
    }
    std::erase_if(processes, [](QvProcessInfo const& process) { return process.getDataStorePath().empty(); });
    auto const node = std::ranges::min_element(processes, {},
        [](QvProcessInfo const& process) { return std::pair(!process.isMaster(), process.getProcessID()); });
    if (node != processes.end()) {
        m_isNodeMaster = node->isMaster();
        _setDataStore(node->getProcessID());
    }
}

void ProcessMonitorModule::_setDataStore(QvProcessID const& id)
{
    if (m_dataStoreNode != id) {
        m_dataStoreNode = id;
        Qv::LogInfo("SimulatorMonitor: setting '%s' as the data store.", id.toString().c_str());
    }
}

} // namespace QvSim::Monitoring
