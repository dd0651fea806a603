#pragma once

#include "distribution/QvTimeSyncConfig.h"

#include <string>

/// What the two ends of the shared clock agree on.
namespace QvSim {

/// The datagram in which the master tells its time, in seconds.
struct SyncTime_t
{
    double masterTime;
    /// How far the slaves stay behind it.
    double totalOffset;
};

static_assert(sizeof(SyncTime_t) == 16);

/// The loopback address leads to no other machine, so it stands for any interface.
inline std::string timeSyncInterface(QvTimeSyncConfig const& config)
{
    std::string const& address = config.interfaceAddress;
    return address.empty() || address == "127.0.0.1" ? "0.0.0.0" : address;
}

} // namespace QvSim
