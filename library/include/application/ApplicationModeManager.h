#pragma once

#include "Qv/QvArray.h"
#include "QvPlatform/QvUuid.h"
#include "application/eApplicationMode.h"
#include "events/EventId.h"
#include "events/EventListenerList.h"
#include "extensions/IApplicationSequence.h"
#include "extensions/QvSmartInterface.h"
#include "monitoring/QvProcessID.h"

#include <cstdint>
#include <vector>

namespace QvSim {

class EventData;
class QvApplication;
class SystemProcessesMonitor;

/// Changes the application mode on every process of the simulation, in steps that the master leads: every process
/// prepares and reports, then every process waits for the consent of its subscribers and reports, then the master
/// switches. The other processes take the master's mode from its frames.
///
/// There is no time-out, but a change starts over when a process joins or is lost. A request for editing mode, where
/// people resolve what holds a change back, replaces any other change.
///
/// The application module owns it. Belongs to the simulation thread.
class ApplicationModeManager
{
public:
    ApplicationModeManager();
    virtual ~ApplicationModeManager();

    ApplicationModeManager(ApplicationModeManager const&) = delete;
    ApplicationModeManager& operator=(ApplicationModeManager const&) = delete;

    void onAddToApplication(QvApplication* application);
    void onRemoveFromApplication(QvApplication* application);

    /// True when the request was sent. The change itself takes some frames, and may be refused.
    bool requestApplicationModeChange(eApplicationMode mode);

    /// Does this process's part of a change; once a frame.
    void update();

    void addApplicationSequenceSubscriber(QvSmartInterface<IApplicationSequence> const& subscriber);
    void removeApplicationSequenceSubscriber(QvSmartInterface<IApplicationSequence> const& subscriber);

    /// Tells the master how many reports to wait for. Without a monitor the master waits for its own report only.
    void setSystemProcessesMonitor(QvSmartInterface<SystemProcessesMonitor> const& monitor);

    void _processApplicationModeChangeRequest(EventData const& data);
    void _processPreApplicationModeChangeActionDoneNotification(EventData const& data);
    void _processApplicationModeTransitionCompletedNotification(EventData const& data);

private:
    /// What the master waits for.
    enum class Phase
    {
        kIdle,
        kPreparing,
        kTransition
    };

    /// True on the master. Any other process drops a mode change that it has led as the former master, because it may
    /// have missed reports.
    bool leadOrGiveUp();
    void startTransition(eApplicationMode mode);
    void startOver();
    void endTransition();
    void onPrepare(EventData const& data);
    void send(EventId event, EventData const& data) const;
    void report(EventId event) const;
    /// True when the report is the last one that the phase waits for.
    bool countReport(Phase phase, EventData const& report);
    template <class Call>
    void callSubscribers(char const* operation, Call const& call);
    std::vector<Monitoring::QvProcessID> getProcesses() const;
    bool haveProcessesChanged() const;

    Qv::QvArray<QvSmartInterface<IApplicationSequence>> m_subscribers;
    QvSmartInterface<SystemProcessesMonitor> m_systemProcessesMonitor;
    bool m_preparationPending = false;
    bool m_transitionStartPending = false;
    bool m_transitionInProgress = false;
    eApplicationMode m_requestedMode = eApplicationMode::kSimulating;
    std::uint64_t m_reportCount = 0;
    EventListenerList m_listeners;
    QvApplication* m_application = nullptr;
    Phase m_phase = Phase::kIdle;
    std::vector<Monitoring::QvProcessID> m_awaitedProcesses;
    /// Of the change that this process takes part in. Reports name it: late ones do not count for the next change.
    QvUuid m_changeID = QvUuid::NullUuid();
};

} // namespace QvSim
