#pragma once

#include "QvPlatform/Mutex.h"
#include "distribution/EventChannelInfo.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace QvSim {

class QvSimEvent;

/// Carries events between the processes of a simulation. The network plug-in derives from it and owns it. Any thread
/// may send; the dispatch thread of QvEventDispatcher receives, which is the simulation thread while an application
/// exists.
class QvSharedEventChannel
{
public:
    /// Counts the traffic from the start when QVSIM_SHOW_EVENTS is set in the environment.
    QvSharedEventChannel();
    virtual ~QvSharedEventChannel();

    virtual void sendEventImplementation(QvSimEvent const& event) = 0;
    /// Sends them in their order.
    virtual void sendEventsImplementation(std::vector<QvSimEvent> const& events) = 0;
    /// Appends what came from the other processes since the last call; what is in the vector stays.
    virtual void receiveEventsImplementation(std::vector<QvSimEvent>& events) = 0;

    bool isDebugging() const { return m_debugging; }

    /// Turning it off forgets the statistics.
    void setDebugging(bool debugging);
    /// The statistics since the last call.
    Monitoring::EventChannelInfo getDebugInfo() const;

    void sendEvent(QvSimEvent const& event);
    void sendEvents(std::vector<QvSimEvent> const& events);
    void receiveEvents(std::vector<QvSimEvent>& events);

private:
    std::atomic<bool> m_debugging;
    mutable Monitoring::EventChannelInfo m_info;

public:
    /// Seconds since the epoch; 0 until something was received.
    std::atomic<std::int64_t> mLastReceiveTime = 0;

private:
    mutable QvPlatform::Mutex m_mutex;
};

} // namespace QvSim
