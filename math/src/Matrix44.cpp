/*
 * Holds the larger operations of the 4x4 matrix: access as a plain array, comparison, determinant
 * and inverse. The last two both build on determinant3x3, which takes three row and three column
 * indices. The templates are defined here and instantiated for float and double, so other sources
 * link to these two variants.
 */
#include "QvMath/Matrix44.h"

#include <concepts>
#include <limits>
#include <stdexcept>

namespace QvMath {

template <class T>
Matrix44T<T>::operator Qv::QvReal4*()
{
    if constexpr (std::same_as<T, double>) {
        return reinterpret_cast<Qv::QvReal4*>(this);
    }
    // Only the double matrix has the memory layout that the pointer promises; the float one
    // compiles, but throws when converted.
    throw std::invalid_argument(
        "Matrix44T<float>::operator Qv::QvReal4*(): Cannot return an array of double as a pointer to float");
}

template <class T>
Matrix44T<T>::operator Qv::QvReal4 const*() const
{
    if constexpr (std::same_as<T, double>) {
        return reinterpret_cast<Qv::QvReal4 const*>(this);
    }
    throw std::invalid_argument(
        "Matrix44T<double>::operator Qv::QvReal4*(): Cannot return an array of float as a pointer to double");
}

template <class T>
bool Matrix44T<T>::isEqual(Matrix44T const& other, T tolerance) const
{
    for (int i = 0; i < 4; ++i) {
        if (!Vector4T<T>::areEqualTol(m_columns[i], other.m_columns[i], tolerance)) {
            return false;
        }
    }
    return true;
}

template <class T>
bool Matrix44T<T>::isFinite() const
{
    return m_columns[0].isFinite() && m_columns[1].isFinite() && m_columns[2].isFinite() && m_columns[3].isFinite();
}

template <class T>
T Matrix44T<T>::determinant() const
{
    Matrix44T const& m = *this;
    // Expansion along the first row: each element is multiplied by the minor without its row and
    // column, with alternating signs.
    return m(0, 0) * determinant3x3(1, 2, 3, 1, 2, 3) - m(0, 1) * determinant3x3(1, 2, 3, 0, 2, 3) +
           m(0, 2) * determinant3x3(1, 2, 3, 0, 1, 3) - m(0, 3) * determinant3x3(1, 2, 3, 0, 1, 2);
}

template <class T>
Matrix44T<T> Matrix44T<T>::inverse() const
{
    // Entry n lists the indices that remain when n is left out.
    constexpr unsigned long kOthers[4][3] = {{1, 2, 3}, {0, 2, 3}, {0, 1, 3}, {0, 1, 2}};
    Matrix44T adjugate;
    for (unsigned long row = 0; row < 4; ++row) {
        for (unsigned long column = 0; column < 4; ++column) {
            // Rows and columns trade places here, which transposes the cofactors into the adjugate
            // in the same pass.
            auto const& rows = kOthers[column];
            auto const& columns = kOthers[row];
            T const minor = determinant3x3(rows[0], rows[1], rows[2], columns[0], columns[1], columns[2]);
            adjugate(row, column) = (row + column) % 2 == 0 ? minor : -minor;
        }
    }
    // The first column times the adjugate's first row is the determinant, so no further minors are
    // needed. For a diagonal of 2, 2, 2, 1 it is 2 * 4 = 8, and the inverse starts with 4 / 8 =
    // 0.5.
    T const determinant = m_columns[0] * adjugate.row(0);
    constexpr T kEpsilon = std::numeric_limits<T>::epsilon();
    constexpr T kLargest = T(1) / T(1e-5);
    bool const isSingular = determinant + kEpsilon >= 0 && determinant - kEpsilon <= 0;
    // A determinant within epsilon of 0 is replaced by a factor of about 100000 with its sign,
    // which avoids a division by zero.
    T const factor = !isSingular ? T(1) / determinant : determinant >= 0 ? kLargest : -kLargest;
    return adjugate *= factor;
}

template class Matrix44T<float>;
template class Matrix44T<double>;

// After the instances: g++ 12 leaves a constructor out of the library when it has evaluated it before.
template <class T>
constinit Matrix44T<T> const Matrix44T<T>::kIdentity{};

template <class T>
constinit Matrix44T<T> const Matrix44T<T>::kZero{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};

// The class instantiations above cover only members defined before them, so these constants need
// their own.
template Matrix44T<float> const Matrix44T<float>::kIdentity;
template Matrix44T<float> const Matrix44T<float>::kZero;
template Matrix44T<double> const Matrix44T<double>::kIdentity;
template Matrix44T<double> const Matrix44T<double>::kZero;

} // namespace QvMath
