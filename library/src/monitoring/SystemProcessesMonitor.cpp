/*
 * Tracks which processes are alive and decides when an absent one counts as lost. Each new list
 * replaces the former one and updates the absence times and places, which hasLost() then reads
 * under the same mutex.
 */
#include "monitoring/SystemProcessesMonitor.h"

#include "application/CreateInternal.h"

#include <algorithm>
#include <mutex>

namespace QvSim {

QvFactoryKey const SystemProcessesMonitor::kInternalFactoryKey{
    QvUuid("59214EF5-260A-496D-8275-C32A46ED35E5"), "Application", "SystemProcessesMonitor", ""};

namespace {

/// A computer runs one process for each node of the setup, and one master.
std::string findPlace(Monitoring::QvProcessInfo const& process)
{
    // A nameless node gets an empty place, which hasLost() does not match against others.
    std::string const role = process.isMaster() ? "the master" : process.getNodeName();
    return role.empty() ? role : process.getProcessID().getHostName() + ": " + role;
}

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
        // An existing entry keeps its earlier time, so absence counts from the first list that
        // lacked the process. Those still alive are erased again just below.
        m_missing.try_emplace(former);
    }
    for (auto const& process : processes) {
        m_missing.erase(process.getProcessID());
        m_places[process.getProcessID()] = findPlace(process);
    }
    m_processes.swap(ids);
}

std::vector<Monitoring::QvProcessID> SystemProcessesMonitor::getProcesses() const
{
    std::lock_guard const lock(m_mutex);
    return m_processes;
}

bool SystemProcessesMonitor::hasLost(Monitoring::QvProcessID const& process, double longestAbsence) const
{
    std::lock_guard const lock(m_mutex);
    // With an empty list nothing is reported as lost.
    if (m_processes.empty() || std::find(m_processes.begin(), m_processes.end(), process) != m_processes.end()) {
        return false;
    }
    // A process without an entry starts its absence with this question.
    Timer::Time const since = m_missing.try_emplace(process).first->second;
    auto const place = m_places.find(process);
    // Lost after the full absence, or at once when a living process has taken the same place. The
    // at() call finds its key because each listed process got its place in the same locked update.
    return Timer::Time() - since >= longestAbsence ||
           (place != m_places.end() && !place->second.empty() &&
               std::any_of(m_processes.begin(), m_processes.end(),
                   [&](auto const& living) { return m_places.at(living) == place->second; }));
}

} // namespace QvSim
