#pragma once

#include <cstdint>
#include <map>

namespace QvSim::Monitoring {

/// The traffic of one event id.
struct SingleEventTypeInfo
{
    std::uint32_t eventCount = 0;
    std::uint32_t byteCount = 0;
};

/// The traffic of an event channel. Counters wrap.
struct EventChannelInfo
{
    std::map<std::int32_t, SingleEventTypeInfo> receivedByEventId;
    std::map<std::int32_t, SingleEventTypeInfo> sentByEventId;
    std::uint32_t receivedEventCount = 0;
    std::uint32_t receivedByteCount = 0;
    std::uint32_t sentEventCount = 0;
    std::uint32_t sentByteCount = 0;
    /// The transport gives it its meaning.
    double transportValue = 0;
};

} // namespace QvSim::Monitoring
