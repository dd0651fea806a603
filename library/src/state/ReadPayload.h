#pragma once

#include "events/EventData.h"

#include <cstdint>
#include <string>
#include <type_traits>

namespace QvSim {

// Values of a payload that another process wrote. False when the payload ends before: that is no error of this process,
// and what is missing keeps its value.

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
