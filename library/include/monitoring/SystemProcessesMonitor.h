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

/// Keeps the ids of the processes that are alive in the simulator, for whoever asks, on any thread. One of the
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

    /// Nobody needs to wait for the process any more. It has been missing for so many seconds, or has been started
    /// again meanwhile; one that is busy for less returns. One that ended before it was ever reported is missing since
    /// somebody first asked for it.
    bool hasLost(Monitoring::QvProcessID const& process, double longestAbsence = kLongestAbsence) const;

private:
    std::vector<Monitoring::QvProcessID> m_processes;
    mutable QvPlatform::Mutex m_mutex;
    /// Since when these are missing.
    mutable std::map<Monitoring::QvProcessID, Timer::Time> m_missing;
    /// Where each process that was ever alive runs, and as what: whoever comes to the same place later is that process,
    /// started again. Empty for those that can be there several times.
    std::map<Monitoring::QvProcessID, std::string> m_places;
};

} // namespace QvSim
