#pragma once

#include "events/EventData.h"
#include "events/EventId.h"

#include <cstdint>

namespace QvSim {

/// A setting that has to be the same in all processes. Any process asks for a value by an event; the master decides and
/// tells all others by the same event, with a number behind the value that grows with each decision. Every process
/// tells the last decision to those that join: one of these may be the next master.
///
/// The application owns it. Belongs to the simulation thread.
class SharedSetting
{
public:
    explicit SharedSetting(EventId event)
        : m_event(event)
    {
    }

    /// Whether this process takes the value of the event, which has been read.
    bool takes(EventData const& data, bool isMaster);
    /// Sends the last decision to the other processes.
    void tell() const;

private:
    EventId const m_event;
    EventData m_decision;
    /// 0 while nobody has asked for another value than the one that each process has started with.
    std::uint32_t m_decisionNumber = 0;
};

} // namespace QvSim
