#pragma once

#include "QvMath/Scalar.h"
#include "QvMath/Vector4.h"

namespace QvMath {

/// A 4x4 matrix. A plain value: 16 contiguous numbers, column by column, so element (row, column) is number
/// row + 4 * column. Points and directions are column vectors on its right; a transform keeps its translation in the
/// last column.
template <class T>
class Matrix44T
{
public:
    static Matrix44T const kIdentity;
    static Matrix44T const kZero;

    /// The identity. Not defaulted: g++ would leave it out of the library.
    constexpr Matrix44T() {}

    /// In storage order: the first column first.
    constexpr Matrix44T(
        T m0, T m1, T m2, T m3, T m4, T m5, T m6, T m7, T m8, T m9, T m10, T m11, T m12, T m13, T m14, T m15)
        : m_columns{{m0, m1, m2, m3}, {m4, m5, m6, m7}, {m8, m9, m10, m11}, {m12, m13, m14, m15}}
    {
    }

    constexpr Matrix44T(
        Vector4T<T> const& column0, Vector4T<T> const& column1, Vector4T<T> const& column2, Vector4T<T> const& column3)
        : m_columns{column0, column1, column2, column3}
    {
    }

    /// Sixteen numbers in storage order.
    explicit constexpr Matrix44T(T const* values)
        : m_columns{Vector4T<T>(values), Vector4T<T>(values + 4), Vector4T<T>(values + 8), Vector4T<T>(values + 12)}
    {
    }

    /// Four columns.
    explicit constexpr Matrix44T(T const (*columns)[4])
        : m_columns{Vector4T<T>(columns[0]), Vector4T<T>(columns[1]), Vector4T<T>(columns[2]), Vector4T<T>(columns[3])}
    {
    }

    /// Three columns of a rotation or a scale.
    explicit constexpr Matrix44T(double const (*columns)[3])
    {
        for (int column = 0; column < 3; ++column) {
            for (int row = 0; row < 3; ++row) {
                m_columns[column][row] = static_cast<T>(columns[column][row]);
            }
        }
    }

    constexpr T& operator()(unsigned long row, unsigned long column) { return m_columns[column][row]; }

    constexpr T const& operator()(unsigned long row, unsigned long column) const { return m_columns[column][row]; }

    constexpr Vector4T<T>& column(unsigned long index) { return m_columns[index]; }

    constexpr Vector4T<T> column(unsigned long index) const { return m_columns[index]; }

    constexpr Vector4T<T> row(unsigned long index) const
    {
        return {m_columns[0][index], m_columns[1][index], m_columns[2][index], m_columns[3][index]};
    }

    /// The sixteen numbers.
    operator T*() { return reinterpret_cast<T*>(this); }

    operator T const*() const { return reinterpret_cast<T const*>(this); }

    /// Four columns of doubles. A float matrix has none and throws std::invalid_argument.
    operator Qv::QvReal4*();
    operator Qv::QvReal4 const*() const;

    constexpr Matrix44T& operator*=(T s)
    {
        for (Vector4T<T>& column : m_columns) {
            column *= s;
        }
        return *this;
    }

    constexpr Matrix44T& operator/=(T s) { return *this *= T(1) / s; }

    static constexpr Matrix44T multiply(Matrix44T matrix, T s) { return matrix *= s; }

    static constexpr Matrix44T divide(Matrix44T matrix, T s) { return matrix /= s; }

    /// a * b: the transform b applies first.
    static constexpr Matrix44T multiply(Matrix44T const& a, Matrix44T const& b)
    {
        return {multiplyWithVector(a, b.m_columns[0]), multiplyWithVector(a, b.m_columns[1]),
            multiplyWithVector(a, b.m_columns[2]), multiplyWithVector(a, b.m_columns[3])};
    }

    static constexpr Vector4T<T> multiplyWithVector(Matrix44T const& matrix, Vector4T<T> const& v)
    {
        return matrix.m_columns[0] * v.x() + matrix.m_columns[1] * v.y() + matrix.m_columns[2] * v.z() +
               matrix.m_columns[3] * v.w();
    }

    constexpr Matrix44T& transpose() { return *this = Matrix44T(row(0), row(1), row(2), row(3)); }

    constexpr bool operator==(Matrix44T const& other) const
    {
        return m_columns[0] == other.m_columns[0] && m_columns[1] == other.m_columns[1] &&
               m_columns[2] == other.m_columns[2] && m_columns[3] == other.m_columns[3];
    }

    constexpr bool operator!=(Matrix44T const& other) const { return !(*this == other); }

    bool isEqual(Matrix44T const& other, T tolerance) const;

    static bool areEqualTol(Matrix44T const& a, Matrix44T const& b, double tolerance)
    {
        return a.isEqual(b, static_cast<T>(tolerance));
    }

    bool isFinite() const;

    /// The determinant of what three rows and three columns have in common.
    constexpr T determinant3x3(unsigned long r0, unsigned long r1, unsigned long r2, unsigned long c0, unsigned long c1,
        unsigned long c2) const
    {
        Matrix44T const& m = *this;
        return m(r0, c0) * m(r1, c1) * m(r2, c2) + m(r1, c0) * m(r2, c1) * m(r0, c2) +
               m(r2, c0) * m(r0, c1) * m(r1, c2) - m(r0, c2) * m(r1, c1) * m(r2, c0) -
               m(r2, c2) * m(r1, c0) * m(r0, c1) - m(r0, c0) * m(r1, c2) * m(r2, c1);
    }

    T determinant() const;

    /// A large finite matrix when this one is singular.
    Matrix44T inverse() const;

    void invert() { *this = inverse(); }

    /// The inverse of a rotation and a translation.
    constexpr Matrix44T inverse_orthogonal() const
    {
        Vector3T<T> const x = m_columns[0].xyz();
        Vector3T<T> const y = m_columns[1].xyz();
        Vector3T<T> const z = m_columns[2].xyz();
        Vector3T<T> const translation = m_columns[3].xyz();
        return {x.x(), y.x(), z.x(), 0, x.y(), y.y(), z.y(), 0, x.z(), y.z(), z.z(), 0, -(x * translation),
            -(y * translation), -(z * translation), 1};
    }

    constexpr void invert_orthogonal() { *this = inverse_orthogonal(); }

    /// The same as inverse_orthogonal(): in spite of the name wrong for a matrix that scales or shears.
    constexpr Matrix44T inverse_affine() const { return inverse_orthogonal(); }

    constexpr void invert_affine() { invert_orthogonal(); }

private:
    Vector4T<T> m_columns[4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
};

extern template class Matrix44T<float>;
extern template class Matrix44T<double>;

} // namespace QvMath
