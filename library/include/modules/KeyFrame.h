#pragma once

#include "QvPlatform/QvUuid.h"

#include <cstdint>
#include <string>

namespace QvContent {

/// One stored state of the simulation, by its identity. A plain value; the null uuid stands for no key frame.
class KeyFrame
{
public:
    KeyFrame() = default;

    explicit KeyFrame(QvSim::QvUuid const& uuid)
        : m_uuid(uuid)
    {
    }

    KeyFrame(QvSim::QvUuid const& uuid, std::string const& name, std::uint32_t frame, double time)
        : m_uuid(uuid)
        , m_name(name)
        , m_frame(frame)
        , m_time(time)
    {
    }

    QvSim::QvUuid const& getUuid() const { return m_uuid; }

    /// The list that holds the key frame.
    std::string const& getName() const { return m_name; }

    std::uint32_t getFrame() const { return m_frame; }

    /// Simulation time, in seconds.
    double getTime() const { return m_time; }

    /// Compares the identities only.
    friend bool operator==(KeyFrame const& left, KeyFrame const& right) { return left.m_uuid == right.m_uuid; }

private:
    QvSim::QvUuid m_uuid = QvSim::QvUuid::NullUuid();
    std::string m_name;
    std::uint32_t m_frame = 0;
    double m_time = 0;
};

} // namespace QvContent
