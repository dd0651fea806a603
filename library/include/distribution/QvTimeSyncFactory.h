#pragma once

#include "distribution/QvTimeSyncInterface.h"

namespace QvSim {

class Profiler;
struct QvTimeSyncConfig;

/// Makes the shared clock of a process.
class QvTimeSyncFactory
{
public:
    /// The caller owns the answer; null when the mode asks for no shared clock. Throws when an address cannot be read.
    static QvTimeSyncInterface* createTimeSync(
        bool isMaster, QvTimeSyncConfig const& config, Profiler* profiler, double timeStep);
};

} // namespace QvSim
