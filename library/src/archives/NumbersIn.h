#pragma once

#include "Qv/QvColor.h"

#include <span>
#include <type_traits>

namespace QvPersistence {

/// The numbers of a vector, quaternion, matrix, transform or colour in the order in which they are stored everywhere:
/// as they lie in memory. These types hold nothing else.
template <class T>
auto numbersIn(T& value)
{
    constexpr bool isColor = std::is_same_v<std::remove_const_t<T>, Qv::QvColor>;
    using Number = std::conditional_t<isColor || std::is_convertible_v<T&, float const*>, float, double>;
    using Stored = std::conditional_t<std::is_const_v<T>, Number const, Number>;
    constexpr std::size_t count = sizeof(T) / sizeof(Number);
    return std::span<Stored, count>(reinterpret_cast<Stored*>(&value), count);
}

} // namespace QvPersistence
