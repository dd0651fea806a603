#include "monitoring/SystemProcessesMonitor.h"

#include "application/CreateInternal.h"

#include <algorithm>
#include <mutex>

namespace QvSim {

QvFactoryKey const SystemProcessesMonitor::kInternalFactoryKey{
    QvUuid("59214EF5-260A-496D-8275-C32A46ED35E5"), "Application", "SystemProcessesMonitor", ""};

namespace {

/// Seconds.
constexpr double kLongestAbsence = 60.0;

} // namespace

QvSmartInterface<SystemProcessesMonitor> SystemProcessesMonitor::create()
{
    return createInternal<SystemProcessesMonitor>();
}

SystemProcessesMonitor::SystemProcessesMonitor(QvExtension* proxy)
    : IExtension(proxy, 0)
{
}

SystemProcessesMonitor::~SystemProcessesMonitor() = default;

void SystemProcessesMonitor::onProcessesAliveChanged(std::vector<Monitoring::QvProcessInfo> const& processes)
{
    std::vector<Monitoring::QvProcessID> ids;
    ids.reserve(processes.size());
    for (auto const& process : processes) {
        ids.push_back(process.getProcessID());
    }
    std::lock_guard const lock(m_mutex);
    for (auto const& former : m_processes) {
        m_missing.try_emplace(former);
    }
    for (auto const& present : ids) {
        m_missing.erase(present);
    }
    m_processes.swap(ids);
}

std::vector<Monitoring::QvProcessID> SystemProcessesMonitor::getProcesses() const
{
    std::lock_guard const lock(m_mutex);
    return m_processes;
}

bool SystemProcessesMonitor::hasLost(Monitoring::QvProcessID const& process) const
{
    std::lock_guard const lock(m_mutex);
    auto const missing = m_missing.find(process);
    return missing != m_missing.end() && Timer::Time() - missing->second >= kLongestAbsence;
}

} // namespace QvSim
