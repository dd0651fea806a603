#pragma once

#include <algorithm>
#include <concepts>

namespace QvMath {

/// A homogeneous point or the column of a matrix. A plain value: 4 contiguous numbers.
template <class T>
class Vector4T
{
public:
    static Vector4T const kZero;

    constexpr Vector4T() = default;

    constexpr Vector4T(T x, T y, T z, T w)
        : m_values{x, y, z, w}
    {
    }

    explicit constexpr Vector4T(T const* values) { std::copy_n(values, 4, m_values); }

    constexpr T x() const { return m_values[0]; }

    constexpr T& x() { return m_values[0]; }

    constexpr T y() const { return m_values[1]; }

    constexpr T& y() { return m_values[1]; }

    constexpr T z() const { return m_values[2]; }

    constexpr T& z() { return m_values[2]; }

    constexpr T w() const { return m_values[3]; }

    constexpr T& w() { return m_values[3]; }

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

    constexpr bool operator==(Vector4T const& other) const
    {
        return std::equal(m_values, m_values + 4, other.m_values);
    }

private:
    T m_values[4] = {};
};

template <class T>
inline constexpr Vector4T<T> Vector4T<T>::kZero{};

} // namespace QvMath
