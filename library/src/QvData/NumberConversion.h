#pragma once

#include <cstdint>
#include <limits>
#include <type_traits>

namespace QvData {

/// The double without its fraction; the smallest integer when it does not fit or is not a number, as the processor's
/// own conversion answers.
template <class Integer>
constexpr Integer truncate(double value)
{
    constexpr double limit = -static_cast<double>(std::numeric_limits<Integer>::min());
    return value > -limit - 1 && value < limit ? static_cast<Integer>(value) : std::numeric_limits<Integer>::min();
}

/// How numbers and booleans change their type between fields: integers keep the low bits that fit, doubles lose their
/// fraction first.
template <class Sink, class Source>
constexpr Sink convertNumber(Source value)
{
    if constexpr (!std::is_same_v<Source, double> || std::is_same_v<Sink, double> || std::is_same_v<Sink, bool>)
        return static_cast<Sink>(value);
    else if constexpr (std::is_same_v<Sink, unsigned int>)
        return static_cast<Sink>(truncate<std::int64_t>(value));
    else
        return static_cast<Sink>(truncate<std::int32_t>(value));
}

} // namespace QvData
