/*
 * Picks the time synchronization for config.mode and creates it with new, so the caller takes
 * ownership; the master flag, the configuration and the profiler matter in network mode only.
 */
#include "distribution/QvTimeSyncFactory.h"

#include "distribution/NetworkConfiguration.h"
#include "distribution/QvExternalTimeSync.h"
#include "distribution/QvTimeSyncConfig.h"
#include "distribution/QvUdpTimeSyncMaster.h"
#include "distribution/QvUdpTimeSyncSlave.h"

namespace QvSim {

QvTimeSyncInterface* QvTimeSyncFactory::createTimeSync(
    bool isMaster, QvTimeSyncConfig const& config, Profiler* profiler, double timeStep)
{
    using Mode = NetworkConfiguration::eTimeSyncMode;
    switch (static_cast<Mode>(config.mode)) {
    case Mode::kNetworkTimeSync:
        if (isMaster) {
            return new QvUdpTimeSyncMaster(config, profiler, timeStep);
        }
        return new QvUdpTimeSyncSlave(config, profiler);
    case Mode::kExternalTimeSync:
        return new QvExternalTimeSync;
    // A mode without a synchronization gives null, which callers have to expect.
    default:
        return nullptr;
    }
}

} // namespace QvSim
