#pragma once

#include "monitoring/QvProcessInfo.h"

#include <vector>

namespace QvSim::Monitoring {

/// An extension that is told which processes of the simulator are alive, on the simulation thread.
class IProcessMonitorExtension
{
public:
    virtual ~IProcessMonitorExtension() = default;

    virtual void onProcessesAliveChanged(std::vector<QvProcessInfo> const& processes) = 0;
};

} // namespace QvSim::Monitoring
