#pragma once

#include <cstdint>
#include <string>

namespace QvSim {

/// How a process takes part in the shared clock. The network plug-in fills it from its settings.
struct QvTimeSyncConfig
{
    /// 1 over the network, 2 set from outside; any other value is no shared clock.
    std::uint32_t mode = 0;
    /// The multicast group.
    std::string channelAddress;
    std::uint16_t port = 0;
    std::string interfaceAddress;
    /// How far the slaves stay behind the master's clock, in seconds, besides one time step of the simulation.
    double offset = 0;
    /// Seconds between two packets of the master.
    double period = 0;
    /// The master writes the times that it sends to a file.
    bool record = false;
};

} // namespace QvSim
