#pragma once

#include <algorithm>
#include <limits>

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

    /// a * b: the transform b applies first.
    static constexpr Matrix44T multiply(Matrix44T const& a, Matrix44T const& b)
    {
        Matrix44T product;
        for (unsigned long row = 0; row < 4; ++row) {
            for (unsigned long column = 0; column < 4; ++column) {
                product(row, column) = a(row, 0) * b(0, column) + a(row, 1) * b(1, column) + a(row, 2) * b(2, column) +
                                       a(row, 3) * b(3, column);
            }
        }
        return product;
    }

    constexpr T determinant3x3(unsigned long r0, unsigned long r1, unsigned long r2, unsigned long c0, unsigned long c1,
        unsigned long c2) const
    {
        Matrix44T const& m = *this;
        return m(r0, c0) * m(r1, c1) * m(r2, c2) + m(r1, c0) * m(r2, c1) * m(r0, c2) +
               m(r2, c0) * m(r0, c1) * m(r1, c2) - m(r0, c2) * m(r1, c1) * m(r2, c0) -
               m(r2, c2) * m(r1, c0) * m(r0, c1) - m(r0, c0) * m(r1, c2) * m(r2, c1);
    }

    /// A large finite matrix when this one is singular.
    constexpr Matrix44T inverse() const
    {
        constexpr unsigned long kOthers[4][3] = {{1, 2, 3}, {0, 2, 3}, {0, 1, 3}, {0, 1, 2}};
        Matrix44T adjugate;
        for (unsigned long row = 0; row < 4; ++row) {
            for (unsigned long column = 0; column < 4; ++column) {
                auto const& [r0, r1, r2] = kOthers[column];
                auto const& [c0, c1, c2] = kOthers[row];
                T const minor = determinant3x3(r0, r1, r2, c0, c1, c2);
                adjugate(row, column) = (row + column) % 2 == 0 ? minor : -minor;
            }
        }
        T determinant = 0;
        for (unsigned long k = 0; k < 4; ++k) {
            determinant += (*this)(k, 0) * adjugate(0, k);
        }
        constexpr T kEpsilon = std::numeric_limits<T>::epsilon();
        constexpr T kLargest = T(1) / T(1e-5);
        bool const isSingular = determinant + kEpsilon >= 0 && determinant - kEpsilon <= 0;
        T const factor = !isSingular ? T(1) / determinant : determinant >= 0 ? kLargest : -kLargest;
        for (T& value : adjugate.m_values) {
            value *= factor;
        }
        return adjugate;
    }

private:
    T m_values[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
};

template <class T>
inline constexpr Matrix44T<T> Matrix44T<T>::kIdentity{};

} // namespace QvMath
