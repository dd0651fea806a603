#pragma once

#include "events/EventData.h"
#include "events/EventId.h"

#include <cstdint>

namespace QvSim {

/// A setting that has to be the same in all processes. Any process asks for a value by an event; the master decides and
/// tells all others by the same event, with a number behind the value that grows with each decision. When a process
/// joins, all others send it the last decision: it may become the next master. Until a process hears of a decision it
/// takes each value that is asked for, as there may be no master.
///
/// The application owns it. Belongs to the simulation thread.
class SharedSetting
{
public:
    explicit SharedSetting(EventId event)
        : m_event(event)
    {
    }

    /// Handles an event, whose value the caller has read already. Answers whether this process has to apply the value.
    bool take(EventData const& data, bool isMaster);
    /// Sends the last decision to the other processes.
    void tell() const;

private:
    EventId const m_event;
    /// Or the last request, without a number, while there is no decision.
    EventData m_decision;
    /// 0 until the first decision.
    std::uint32_t m_decisionNumber = 0;
};

} // namespace QvSim
