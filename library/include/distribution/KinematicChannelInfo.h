#pragma once

#include <cstdint>

namespace QvSim::Monitoring {

/// Statistics of a kinematic channel, which the network plug-in fills.
struct KinematicChannelInfo
{
    /// Frames that were sent or received.
    std::uint32_t counter1 = 0;
    /// The bytes of these frames.
    std::uint32_t counter2 = 0;
    /// Frames that a slave has skipped.
    std::uint32_t counter3 = 0;
    /// Not used by the network plug-in.
    double transportValue = 0;
};

} // namespace QvSim::Monitoring
