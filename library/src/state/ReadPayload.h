#pragma once

#include "events/EventData.h"

#include <cstdint>
#include <string>
#include <type_traits>

namespace QvSim {

// Read values from a payload of another process. False when the payload is too short: no error is logged, and missing
// values stay as they were.

template <class Value>
requires std::is_trivially_copyable_v<Value>
bool readPayload(EventData const& data, Value& value)
{
    if (data._getRemainingSize() < sizeof value) {
        return false;
    }
    data >> value;
    return true;
}

inline bool readPayload(EventData const& data, std::string& text)
{
    std::uint32_t length = 0;
    if (!readPayload(data, length) || data._getRemainingSize() < length) {
        return false;
    }
    text.resize(length);
    return length == 0 || data._getData(text.data(), length);
}

template <class First, class Second, class... Others>
bool readPayload(EventData const& data, First& first, Second& second, Others&... others)
{
    return readPayload(data, first) && readPayload(data, second, others...);
}

} // namespace QvSim
