#pragma once

#include <algorithm>
#include <concepts>

namespace QvMath {

/// A point or direction. A plain value: 3 contiguous numbers.
template <class T>
class Vector3T
{
public:
    static Vector3T const kZero;

    constexpr Vector3T() = default;

    constexpr Vector3T(T x, T y, T z)
        : m_values{x, y, z}
    {
    }

    explicit constexpr Vector3T(T const* values) { std::copy_n(values, 3, m_values); }

    constexpr T x() const { return m_values[0]; }

    constexpr T& x() { return m_values[0]; }

    constexpr T y() const { return m_values[1]; }

    constexpr T& y() { return m_values[1]; }

    constexpr T z() const { return m_values[2]; }

    constexpr T& z() { return m_values[2]; }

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

    constexpr bool operator==(Vector3T const& other) const
    {
        return std::equal(m_values, m_values + 3, other.m_values);
    }

private:
    T m_values[3] = {};
};

template <class T>
inline constexpr Vector3T<T> Vector3T<T>::kZero{};

} // namespace QvMath
