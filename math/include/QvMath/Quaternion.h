#pragma once

#include <algorithm>
#include <concepts>

namespace QvMath {

template <class T>
class Vector3T;

/// A rotation as four contiguous numbers, the scalar part first: w, x, y, z.
template <class T>
class QuaternionT
{
public:
    static QuaternionT const kIdentity;

    constexpr QuaternionT() = default;

    constexpr QuaternionT(T w, T x, T y, T z)
        : m_values{w, x, y, z}
    {
    }

    explicit constexpr QuaternionT(T const* values) { std::copy_n(values, 4, m_values); }

    constexpr T w() const { return m_values[0]; }

    constexpr T x() const { return m_values[1]; }

    constexpr T y() const { return m_values[2]; }

    constexpr T z() const { return m_values[3]; }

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

    constexpr bool operator==(QuaternionT const& other) const
    {
        return std::equal(m_values, m_values + 4, other.m_values);
    }

    void toAxisAngle(Vector3T<T>* axis, T* angle) const;

private:
    T m_values[4] = {1, 0, 0, 0};
};

template <class T>
inline constexpr QuaternionT<T> QuaternionT<T>::kIdentity{};

} // namespace QvMath
