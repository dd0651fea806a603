#pragma once

#include "events/EventData.h"

#include <cstdint>

namespace QvSim {

/// The process of which QvApplication::kNewNetworkApplicationAddedEvent tells.
struct AnnouncedProcess
{
    /// Its process id.
    std::uint32_t number = 0;
    /// The process is not new: it and this one were cut off from each other. Both have content, and either may have
    /// missed changes by the other.
    bool wasCutOff = false;

    static AnnouncedProcess from(EventData const& data)
    {
        AnnouncedProcess process;
        data >> process.number;
        process.wasCutOff = data._getRemainingSize() > 0;
        return process;
    }

    EventData toEventData() const
    {
        EventData data;
        data << number;
        if (wasCutOff) {
            data << wasCutOff; // A process that joins sends no more than its number.
        }
        return data;
    }
};

} // namespace QvSim
