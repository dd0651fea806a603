#pragma once

#include <algorithm>

namespace QvMath {

/// A 4x4 matrix, stored column by column: element (row, column) is storage index row + 4 * column. Points are column
/// vectors on its right.
template <class T>
class Matrix44T
{
public:
    static Matrix44T const kIdentity;

    constexpr Matrix44T() = default;

    /// Sixteen values in storage order.
    explicit constexpr Matrix44T(T const* values) { std::copy_n(values, 16, m_values); }

    constexpr T operator()(unsigned long row, unsigned long column) const { return m_values[row + 4 * column]; }

    constexpr T& operator()(unsigned long row, unsigned long column) { return m_values[row + 4 * column]; }

    constexpr operator T*() { return m_values; }

    constexpr operator T const*() const { return m_values; }

    constexpr bool operator==(Matrix44T const& other) const
    {
        return std::equal(m_values, m_values + 16, other.m_values);
    }

private:
    T m_values[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
};

template <class T>
inline constexpr Matrix44T<T> Matrix44T<T>::kIdentity{};

} // namespace QvMath
