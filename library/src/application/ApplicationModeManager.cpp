#include "application/ApplicationModeManager.h"

#include "Qv/ForEachRemaining.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "events/EventManagerInternal.h"
#include "extensions/CallPlugin.h"
#include "monitoring/SystemProcessesMonitor.h"

#include <algorithm>

namespace QvSim {

namespace {

EventId const kPrepareEvent =
    EventManagerInternal::createInternalEventId("Simulator: Do Pre-Application Mode Change Action");
EventId const kPreparedEvent =
    EventManagerInternal::createInternalEventId("Simulator: Notify All Actions To Perform Done");
EventId const kStartEvent = EventManagerInternal::createInternalEventId("Simulator: Start Application Mode Transition");
EventId const kCompletedEvent =
    EventManagerInternal::createInternalEventId("Simulator: Notify Application Mode Transition Completed");
EventId const kRequestEvent =
    EventManagerInternal::createInternalEventId("Simulator: Request Application Mode Transition");

/// Other processes send modes as numbers, which may be out of range.
bool isMode(std::int32_t mode)
{
    return static_cast<std::uint32_t>(mode) <= static_cast<std::uint32_t>(eApplicationMode::kPlayback);
}

using Processes = std::vector<Monitoring::QvProcessID>;

bool isAnyMissing(Processes const& processes, Processes const& others)
{
    return std::any_of(processes.begin(), processes.end(),
        [&](auto const& process) { return std::find(others.begin(), others.end(), process) == others.end(); });
}

} // namespace

ApplicationModeManager::ApplicationModeManager() = default;
ApplicationModeManager::~ApplicationModeManager() = default;

void ApplicationModeManager::onAddToApplication(QvApplication* application)
{
    m_application = application;
    if (!application) {
        return;
    }
    EventManager& events = *application->getApplicationContext().getEventManager();
    m_listeners << events.registerListener(
                       kRequestEvent, this, &ApplicationModeManager::_processApplicationModeChangeRequest)
                << events.registerListener(kPrepareEvent, this, &ApplicationModeManager::onPrepare)
                << events.registerListener(kPreparedEvent, this,
                       &ApplicationModeManager::_processPreApplicationModeChangeActionDoneNotification)
                << events.registerListener(kStartEvent,
                       EventManager::Callback([this](EventData const&) { m_transitionStartPending = true; }))
                << events.registerListener(kCompletedEvent, this,
                       &ApplicationModeManager::_processApplicationModeTransitionCompletedNotification);
}

void ApplicationModeManager::onRemoveFromApplication(QvApplication*)
{
    m_listeners.unregister();
    m_application = nullptr;
}

void ApplicationModeManager::send(EventId event, EventData const& data) const
{
    m_application->getApplicationContext().getEventManager()->sendEvent(event, data);
}

bool ApplicationModeManager::requestApplicationModeChange(eApplicationMode mode)
{
    if (!m_application || !isMode(static_cast<std::int32_t>(mode))) {
        return false;
    }
    EventData data;
    data << static_cast<std::int32_t>(mode);
    send(kRequestEvent, data);
    return true;
}

bool ApplicationModeManager::leadOrGiveUp()
{
    if (m_application->isMaster()) {
        return true;
    }
    m_phase = Phase::kIdle;
    m_transitionInProgress = false;
    return false;
}

void ApplicationModeManager::_processApplicationModeChangeRequest(EventData const& data)
{
    if (!leadOrGiveUp()) {
        return;
    }
    std::int32_t requested = -1;
    data >> requested;
    auto const current = static_cast<std::int32_t>(m_application->getApplicationMode());
    if (!isMode(current)) {
        Qv::LogError("QvApplication: the application is in an invalid mode %d\n", current);
        return;
    }
    // A change in progress refuses new requests, unless it waits for a process that has gone: that one never reports.
    bool const isBusy = m_transitionInProgress && !isAnyMissing(m_awaitedProcesses, getProcesses());
    if (isMode(requested) && requested != current && !isBusy) {
        startTransition(static_cast<eApplicationMode>(requested));
    }
}

void ApplicationModeManager::startTransition(eApplicationMode mode)
{
    m_transitionInProgress = true;
    m_phase = Phase::kPreparing;
    m_reportCount = 0;
    m_awaitedProcesses = getProcesses();
    // This process drops its steps of an earlier change: their reports would count for this one.
    m_preparationPending = false;
    m_transitionStartPending = false;
    m_requestedMode = mode;
    EventData data;
    data << static_cast<std::int32_t>(mode);
    send(kPrepareEvent, data);
}

void ApplicationModeManager::onPrepare(EventData const& data)
{
    std::int32_t requested = -1;
    data >> requested;
    if (isMode(requested)) {
        m_requestedMode = static_cast<eApplicationMode>(requested);
        m_preparationPending = true;
        m_transitionStartPending = false;
    }
}

void ApplicationModeManager::_processPreApplicationModeChangeActionDoneNotification(EventData const&)
{
    if (countReport(Phase::kPreparing)) {
        m_phase = Phase::kTransition;
        send(kStartEvent, EventData());
    }
}

void ApplicationModeManager::_processApplicationModeTransitionCompletedNotification(EventData const&)
{
    if (countReport(Phase::kTransition)) {
        m_phase = Phase::kIdle;
        m_transitionInProgress = false;
        m_application->_setApplicationMode(m_requestedMode);
    }
}

bool ApplicationModeManager::countReport(Phase phase)
{
    if (!leadOrGiveUp() || m_phase != phase || ++m_reportCount < getProcesses().size()) {
        return false;
    }
    m_reportCount = 0;
    return true;
}

std::vector<Monitoring::QvProcessID> ApplicationModeManager::getProcesses() const
{
    return m_systemProcessesMonitor ? m_systemProcessesMonitor->getProcesses() : std::vector<Monitoring::QvProcessID>{};
}

void ApplicationModeManager::update()
{
    if (!m_application) {
        return;
    }
    // A process that joins during a change has not heard of it and would never report.
    if (m_transitionInProgress && leadOrGiveUp() && isAnyMissing(getProcesses(), m_awaitedProcesses)) {
        startTransition(m_requestedMode);
        return;
    }
    if (!m_preparationPending && !m_transitionStartPending) {
        return;
    }
    eApplicationMode const current = m_application->getApplicationMode();
    if (m_preparationPending) {
        callSubscribers("doPreApplicationModeChangeAction", [&](IApplicationSequence& subscriber) {
            subscriber.doPreApplicationModeChangeAction(current, m_requestedMode);
        });
        m_preparationPending = false;
        send(kPreparedEvent, EventData());
        return;
    }

    bool isAgreed = true;
    callSubscribers("canApplicationModeChange", [&](IApplicationSequence& subscriber) {
        isAgreed = subscriber.canApplicationModeChange(current, m_requestedMode) && isAgreed;
    });
    if (isAgreed) {
        m_transitionStartPending = false;
        send(kCompletedEvent, EventData());
    }
}

/// What a subscriber throws is logged, and the next one is called.
template <class Call>
void ApplicationModeManager::callSubscribers(char const* operation, Call const& call)
{
    static constexpr PluginFault kFault{Qv::LogWarn, "ApplicationModeManager: fatal error in '%s' %s() [%s]\n",
        "ApplicationModeManager: unhandled exception in '%s' %s()\n"};
    Qv::forEachRemaining(m_subscribers, [&](QvSmartInterface<IApplicationSequence> const& subscriber) {
        callPlugin(
            kFault, [&] { call(*subscriber); }, *subscriber.getExtension(), operation);
    });
}

void ApplicationModeManager::addApplicationSequenceSubscriber(QvSmartInterface<IApplicationSequence> const& subscriber)
{
    m_subscribers.push_back(subscriber);
}

void ApplicationModeManager::removeApplicationSequenceSubscriber(
    QvSmartInterface<IApplicationSequence> const& subscriber)
{
    while (m_subscribers.eraseOnce(subscriber)) {
    }
}

void ApplicationModeManager::setSystemProcessesMonitor(QvSmartInterface<SystemProcessesMonitor> const& monitor)
{
    m_systemProcessesMonitor = monitor;
}

} // namespace QvSim
