#pragma once

#include <algorithm>
#include <concepts>

namespace QvMath {

/// A point or direction in the plane. A plain value: 2 contiguous numbers.
template <class T>
class Vector2T
{
public:
    static Vector2T const kZero;

    constexpr Vector2T() = default;

    constexpr Vector2T(T x, T y)
        : m_values{x, y}
    {
    }

    explicit constexpr Vector2T(T const* values) { std::copy_n(values, 2, m_values); }

    constexpr T x() const { return m_values[0]; }

    constexpr T& x() { return m_values[0]; }

    constexpr T y() const { return m_values[1]; }

    constexpr T& y() { return m_values[1]; }

    template <std::integral Index>
    constexpr T operator[](Index index) const
    {
        return m_values[index];
    }

    template <std::integral Index>
    constexpr T& operator[](Index index)
    {
        return m_values[index];
    }

    constexpr operator T*() { return m_values; }

    constexpr operator T const*() const { return m_values; }

    constexpr bool operator==(Vector2T const& other) const
    {
        return std::equal(m_values, m_values + 2, other.m_values);
    }

private:
    T m_values[2] = {};
};

template <class T>
inline constexpr Vector2T<T> Vector2T<T>::kZero{};

} // namespace QvMath
