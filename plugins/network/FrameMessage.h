#pragma once

#include "Dds.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace QvSim {

class SlaveData;

namespace Network {

/// What decides when a slave shows a frame.
struct FrameStamp
{
    /// The reading of the master's clock, in seconds.
    double clockReading;
    std::uint32_t applicationMode;
};

/// The message starts with the time that the shared clock showed the master for the frame, in seconds; the frame
/// follows. The time in the frame itself is not precise enough.
void append(Bytes& message, double clockReading, SlaveData const& frame);
/// Nothing when the message holds no frame that this version of the system reads.
std::optional<FrameStamp> readStamp(std::span<std::uint8_t const> message);
/// The values in the frame.
std::string_view payloadOf(std::span<std::uint8_t const> message);
/// False when the frame is damaged.
bool readFrame(std::span<std::uint8_t const> message, SlaveData& frame);

} // namespace Network
} // namespace QvSim
