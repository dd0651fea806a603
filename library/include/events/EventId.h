#pragma once

#include <compare>
#include <cstdint>

namespace QvSim {

/// The number under which an event travels: a pure function of the event's name, so equal in every process. Made by
/// EventManager::createEventId and EventManagerInternal::createInternalEventId. A plain value.
class EventId
{
public:
    constexpr EventId() = default;

    constexpr explicit EventId(std::int32_t value)
        : m_value(value)
    {
    }

    constexpr std::int32_t getValue() const { return m_value; }

    auto operator<=>(EventId const&) const = default;

private:
    std::int32_t m_value = 0;
};

} // namespace QvSim
