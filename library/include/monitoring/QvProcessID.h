#pragma once

#include <compare>
#include <cstdint>
#include <string>

namespace QvSim::Monitoring {

/// Names one process of a simulator. A plain value, ordered by host name.
class QvProcessID
{
public:
    QvProcessID() = default;
    /// Host names that differ in case only are the same.
    QvProcessID(std::string const& hostName, std::int32_t processID);

    static QvProcessID const& currentProcessID();

    std::string const& getHostName() const { return m_hostName; }

    std::int32_t getProcessID() const { return m_processID; }

    /// "visual3:4711"
    std::string toString() const;

    auto operator<=>(QvProcessID const&) const = default;

private:
    std::string m_hostName;
    std::int32_t m_processID = 0;
};

} // namespace QvSim::Monitoring
