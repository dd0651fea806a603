/*
 * Identifies a process by host name and process number, with the host in lower case so that
 * spellings differing in case compare equal.
 */
#include "monitoring/QvProcessID.h"

#include "QvPlatform/Process.h"
#include "QvPlatform/StringUtils.h"

namespace QvSim::Monitoring {

QvProcessID::QvProcessID(std::string const& hostName, std::int32_t processID)
    : m_hostName(StringUtils::toLowerCase(hostName))
    , m_processID(processID)
{
}

QvProcessID const& QvProcessID::currentProcessID()
{
    // Asked from the system once and kept until the process ends.
    static auto const& id = *new QvProcessID(Process::getHostName(), Process::getProcessID());
    return id;
}

std::string QvProcessID::toString() const
{
    return m_hostName + ":" + std::to_string(m_processID);
}

} // namespace QvSim::Monitoring
