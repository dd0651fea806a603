#pragma once

#include "QvPlatform/Mutex.h"
#include "QvPlatform/Timer.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "monitoring/IProcessMonitorExtension.h"
#include "monitoring/QvProcessID.h"

#include <map>
#include <string>
#include <vector>

namespace QvSim {

/// Keeps the ids of the processes that are alive in the simulator. Any thread may ask for them. One of the
/// application's own extensions.
class SystemProcessesMonitor : public IExtension,
                               public IApplicationInternal,
                               public Monitoring::IProcessMonitorExtension
{
public:
    static QvFactoryKey const kInternalFactoryKey;

    static QvSmartInterface<SystemProcessesMonitor> create();

    explicit SystemProcessesMonitor(QvExtension* proxy);
    ~SystemProcessesMonitor() override;

    void onProcessesAliveChanged(std::vector<Monitoring::QvProcessInfo> const& processes) override;

    /// Empty until the process monitor has reported.
    std::vector<Monitoring::QvProcessID> getProcesses() const;
    /// Seconds.
    static constexpr double kLongestAbsence = 60;

    /// True when no process needs to wait for this one any more: it has been missing for so many seconds, or has been
    /// started again meanwhile. For a process that was never reported the time starts with the first call.
    bool hasLost(Monitoring::QvProcessID const& process, double longestAbsence = kLongestAbsence) const;

private:
    std::vector<Monitoring::QvProcessID> m_processes;
    mutable QvPlatform::Mutex m_mutex;
    /// Since when each of these processes is missing.
    mutable std::map<Monitoring::QvProcessID, Timer::Time> m_missing;
    /// The host and the role of each process that was ever alive. A later process with the same ones is that process,
    /// started again. Empty for a process without a role, of which a host may run several.
    std::map<Monitoring::QvProcessID, std::string> m_places;
};

} // namespace QvSim
