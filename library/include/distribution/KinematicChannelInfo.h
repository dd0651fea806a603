#pragma once

#include <cstdint>

namespace QvSim::Monitoring {

/// Statistics of a kinematic channel. The transport fills them and gives them their meaning.
struct KinematicChannelInfo
{
    std::uint32_t counter1 = 0;
    std::uint32_t counter2 = 0;
    std::uint32_t counter3 = 0;
    double transportValue = 0;
};

} // namespace QvSim::Monitoring
