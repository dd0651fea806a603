/*
 * Changes the application mode in steps that all processes take together. On a request the master
 * sends a prepare event; each process calls its subscribers and reports back. When enough reports
 * are in, the master sends the start event, and each process asks its subscribers until they
 * agree, then reports completion. After these reports the master sets the mode. The handlers for
 * prepare and start only set flags, and the work is done in update(), which must therefore be
 * called regularly.
 */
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
    // As an unsigned number, -1 becomes 4294967295, so one comparison refuses values below and
    // above the range. It relies on kPlayback being the highest mode.
    return static_cast<std::uint32_t>(mode) <= static_cast<std::uint32_t>(eApplicationMode::kPlayback);
}

/// Null from processes of older versions, which do not name the change.
QvUuid readChangeID(EventData const& data)
{
    QvUuid id = QvUuid::NullUuid();
    if (data._getRemainingSize() > 0) {
        data >> id;
    }
    return id;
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
                       &ApplicationModeManager::_processApplicationModeTransitionCompletedNotification)
                << events.registerListener(QvApplication::kNewNetworkApplicationAddedEvent,
                       EventManager::Callback([this](EventData const&) { startOver(); }));
}

void ApplicationModeManager::onRemoveFromApplication(QvApplication*)
{
    // Must come first: the handlers use m_application without testing it.
    m_listeners.unregister();
    m_application = nullptr;
}

void ApplicationModeManager::send(EventId event, EventData const& data) const
{
    m_application->getApplicationContext().getEventManager()->sendEvent(event, data);
}

// True means that the request was sent, not that the mode will change. The master decides on that
// when the event arrives.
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

// Only the master keeps account of a change. A process that has lost this role drops its account
// here, but still does its own pending steps in update().
bool ApplicationModeManager::leadOrGiveUp()
{
    if (m_application->isMaster()) {
        return true;
    }
    endTransition();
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
    auto const mode = static_cast<eApplicationMode>(requested);
    // During a change only a request for kEditing gets through, and only if the change does not
    // lead there already. On the way to kSimulating, kEditing replaces the change, while kPlayback
    // is dropped.
    bool const isReplacement = mode == eApplicationMode::kEditing && m_requestedMode != eApplicationMode::kEditing;
    if (!isMode(requested) || (m_transitionInProgress && !isReplacement)) {
        return;
    }
    if (requested != current) {
        startTransition(mode);
    } else {
        // The current mode was requested, so a running change is called off. Reports on it that
        // still arrive find the phase kIdle and are not counted.
        endTransition();
    }
}

void ApplicationModeManager::startTransition(eApplicationMode mode)
{
    m_transitionInProgress = true;
    m_phase = Phase::kPreparing;
    m_reportCount = 0;
    // Sets how many reports each phase needs, and lets update() notice when a process joins or is
    // lost.
    m_awaitedProcesses = getProcesses();
    // This process drops its steps of an earlier change: their reports would count for this one.
    m_preparationPending = false;
    m_transitionStartPending = false;
    m_requestedMode = mode;
    // Each start has an ID of its own, even when the mode stays the same, so that countReport()
    // can tell late reports on an earlier start.
    m_changeID = QvUuid();
    EventData data;
    data << static_cast<std::int32_t>(mode) << m_changeID;
    // Sent last, so that a handler finds the state of the new change complete.
    send(kPrepareEvent, data);
}

/// For a process that has joined during a change, which has not heard of it, and for one that is lost and never
/// reports.
void ApplicationModeManager::startOver()
{
    if (leadOrGiveUp() && m_transitionInProgress) {
        startTransition(m_requestedMode);
    }
}

void ApplicationModeManager::endTransition()
{
    // Leaves m_requestedMode and the pending flags as they are.
    m_transitionInProgress = false;
    m_phase = Phase::kIdle;
}

void ApplicationModeManager::onPrepare(EventData const& data)
{
    std::int32_t requested = -1;
    data >> requested;
    QvUuid const changeID = readChangeID(data);
    // The master may have replaced the change since it sent this event.
    bool const isReplaced = leadOrGiveUp() && m_transitionInProgress && changeID != m_changeID;
    if (isMode(requested) && !isReplaced) {
        m_requestedMode = static_cast<eApplicationMode>(requested);
        m_changeID = changeID;
        m_preparationPending = true;
        // A start that belonged to an earlier change no longer applies.
        m_transitionStartPending = false;
    }
}

void ApplicationModeManager::_processPreApplicationModeChangeActionDoneNotification(EventData const& data)
{
    if (countReport(Phase::kPreparing, data)) {
        // Set before the start event goes out, so that reports of completion are counted from then
        // on.
        m_phase = Phase::kTransition;
        send(kStartEvent, EventData());
    }
}

void ApplicationModeManager::_processApplicationModeTransitionCompletedNotification(EventData const& data)
{
    if (countReport(Phase::kTransition, data)) {
        // Comes before the mode is set, so that a request made in response does not find a change
        // in progress. m_requestedMode survives this call.
        endTransition();
        m_application->_setApplicationMode(m_requestedMode);
    }
}

void ApplicationModeManager::report(EventId event) const
{
    EventData data;
    data << m_changeID;
    send(event, data);
}

// True for the one report that completes the phase. Reports for another phase, or in a process
// that is not the master, do not count.
bool ApplicationModeManager::countReport(Phase phase, EventData const& report)
{
    if (!leadOrGiveUp() || m_phase != phase) {
        return false;
    }
    QvUuid const changeID = readChangeID(report);
    // A report with the ID of another change is dropped before the count goes up, while one
    // without an ID counts for the present change. With three processes, the counts 1 and 2 return
    // false and the third report goes on. With an empty list, the first report is enough.
    if ((!changeID.isNull() && changeID != m_changeID) || ++m_reportCount < m_awaitedProcesses.size()) {
        return false;
    }
    // The next phase counts from zero again.
    m_reportCount = 0;
    return true;
}

std::vector<Monitoring::QvProcessID> ApplicationModeManager::getProcesses() const
{
    return m_systemProcessesMonitor ? m_systemProcessesMonitor->getProcesses() : std::vector<Monitoring::QvProcessID>{};
}

bool ApplicationModeManager::haveProcessesChanged() const
{
    auto const processes = getProcesses();
    // The order does not matter: processes 1, 2 and 2, 1 are the same, but 1, 3 in place of 1, 2
    // is a change although the number is equal.
    return !std::is_permutation(
        processes.begin(), processes.end(), m_awaitedProcesses.begin(), m_awaitedProcesses.end());
}

void ApplicationModeManager::update()
{
    if (!m_application) {
        return;
    }
    // A lost process would never report, and the count would never be reached, so the change
    // starts anew with the present processes.
    if (m_transitionInProgress && haveProcessesChanged()) {
        startOver();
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
        report(kPreparedEvent);
        // The transition waits for a later update, since the start event comes only after enough
        // processes have reported.
        return;
    }

    // Without subscribers the process agrees at once.
    bool isAgreed = true;
    callSubscribers("canApplicationModeChange", [&](IApplicationSequence& subscriber) {
        // The call stands before isAgreed, so a subscriber is asked even if an earlier one has
        // refused.
        isAgreed = subscriber.canApplicationModeChange(current, m_requestedMode) && isAgreed;
    });
    // After a refusal the flag stays set, and the subscribers are asked again in the next update.
    if (isAgreed) {
        m_transitionStartPending = false;
        report(kCompletedEvent);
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
    // Adding does not check for duplicates, so a subscriber may be listed several times; all its
    // entries go.
    while (m_subscribers.eraseOnce(subscriber)) {
    }
}

void ApplicationModeManager::setSystemProcessesMonitor(QvSmartInterface<SystemProcessesMonitor> const& monitor)
{
    // With an empty handle, getProcesses() returns an empty list, and a single report completes
    // each phase.
    m_systemProcessesMonitor = monitor;
}

} // namespace QvSim
