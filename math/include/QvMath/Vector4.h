/*
 * Does component-wise arithmetic, length and comparison on four numbers held in one array. The
 * accessors, the index operators and the pointer conversions all read that array. The compound
 * operators build on the value-returning ones, and lengths come from dot(), with w counted like
 * the other components. Equality compares components while < and > compare lengths, so two unequal
 * vectors may be neither smaller nor greater than each other.
 */
#pragma once

#include "QvMath/Scalar.h"
#include "QvMath/Vector3.h"

#include <array>
#include <cmath>
#include <concepts>
#include <limits>
#include <type_traits>

namespace QvMath {

/// A homogeneous point or the column of a matrix. A plain value: 4 contiguous numbers, which can be read and written as
/// an array.
template <class T>
class Vector4T
{
public:
    constexpr Vector4T() = default;

    constexpr Vector4T(T x, T y, T z, T w)
        : m_values{x, y, z, w}
    {
    }

    constexpr Vector4T(Vector3T<T> const& v, T w)
        : m_values{v.x(), v.y(), v.z(), w}
    {
    }

    // Reads four numbers, so the pointer must lead to at least that many.
    explicit constexpr Vector4T(T const* values)
        : m_values{values[0], values[1], values[2], values[3]}
    {
    }

    explicit constexpr Vector4T(std::array<T, 4> const& values)
        : Vector4T(values.data())
    {
    }

    /// Four numbers in memory. A template, so that "= {}" never means a null pointer.
    template <std::convertible_to<T const*> Pointer>
    requires std::is_pointer_v<Pointer>
    constexpr Vector4T& operator=(Pointer values) { return *this = Vector4T(static_cast<T const*>(values)); }

    constexpr void set(T x, T y, T z, T w) { *this = Vector4T(x, y, z, w); }

    constexpr void set(Vector4T const& v) { *this = v; }

    // Points into the vector itself, so the pointer is good only while the vector lives.
    constexpr operator T*() { return m_values; }

    constexpr operator T const*() const { return m_values; }

    // The index is not checked; it has to be from 0 to 3.
    constexpr T& operator[](int index) { return m_values[index]; }

    constexpr T const& operator[](int index) const { return m_values[index]; }

    constexpr T& operator[](unsigned long index) { return m_values[index]; }

    constexpr T const& operator[](unsigned long index) const { return m_values[index]; }

    /// Other integers would be ambiguous: the conversions to a pointer take them as well.
    constexpr T& operator[](std::integral auto index) { return m_values[index]; }

    constexpr T const& operator[](std::integral auto index) const { return m_values[index]; }

    constexpr T& x() { return m_values[0]; }

    constexpr T x() const { return m_values[0]; }

    constexpr T& y() { return m_values[1]; }

    constexpr T y() const { return m_values[1]; }

    constexpr T& z() { return m_values[2]; }

    constexpr T z() const { return m_values[2]; }

    constexpr T& w() { return m_values[3]; }

    constexpr T w() const { return m_values[3]; }

    // Drops w without dividing by it: (2, 4, 6, 2) gives (2, 4, 6), not (1, 2, 3).
    constexpr Vector3T<T> xyz() const { return {x(), y(), z()}; }

    constexpr Vector4T operator-() const { return {-x(), -y(), -z(), -w()}; }

    constexpr Vector4T operator+(Vector4T const& v) const
    {
        return {x() + v.x(), y() + v.y(), z() + v.z(), w() + v.w()};
    }

    constexpr Vector4T operator-(Vector4T const& v) const
    {
        return {x() - v.x(), y() - v.y(), z() - v.z(), w() - v.w()};
    }

    constexpr Vector4T operator*(T s) const { return {x() * s, y() * s, z() * s, w() * s}; }

    /// Multiplies by the reciprocal.
    constexpr Vector4T operator/(T s) const { return *this * (T(1) / s); }

    constexpr Vector4T& operator+=(Vector4T const& v) { return *this = *this + v; }

    constexpr Vector4T& operator-=(Vector4T const& v) { return *this = *this - v; }

    constexpr Vector4T& operator*=(T s) { return *this = *this * s; }

    // The divisor arrives as a copy, so v /= v.x() divides all four components by the old x.
    constexpr Vector4T& operator/=(T s) { return *this = *this / s; }

    constexpr T dot(Vector4T const& v) const { return x() * v.x() + y() * v.y() + z() * v.z() + w() * v.w(); }

    /// The dot product.
    constexpr T operator*(Vector4T const& v) const { return dot(v); }

    // Exact, without a tolerance; a vector holding NaN is unequal even to itself.
    constexpr bool operator==(Vector4T const& v) const
    {
        return x() == v.x() && y() == v.y() && z() == v.z() && w() == v.w();
    }

    constexpr bool operator!=(Vector4T const& v) const { return !(*this == v); }

    /// Compares the lengths.
    constexpr bool operator<(Vector4T const& v) const { return normSquare() < v.normSquare(); }

    constexpr bool operator>(Vector4T const& v) const { return normSquare() > v.normSquare(); }

    constexpr bool isZero() const { return x() == 0 && y() == 0 && z() == 0 && w() == 0; }

    // NaN fails each <= and infinity exceeds the largest number, so both give false.
    bool isFinite() const { return xyz().isFinite() && std::abs(w()) <= std::numeric_limits<T>::max(); }

    static bool areEqualTol(Vector4T const& a, Vector4T const& b, double tolerance)
    {
        return areEqualWithin(a.x(), b.x(), tolerance) && areEqualWithin(a.y(), b.y(), tolerance) &&
               areEqualWithin(a.z(), b.z(), tolerance) && areEqualWithin(a.w(), b.w(), tolerance);
    }

    // Squares can overflow or vanish where the components do not: a float of 1e20 gives infinity,
    // one of 1e-30 gives 0.
    constexpr T normSquare() const { return dot(*this); }

    constexpr T lengthSqr() const { return normSquare(); }

    T norm() const { return std::sqrt(normSquare()); }

    T length() const { return norm(); }

    /// Answers the former length. A zero vector stays as it is.
    T normalize()
    {
        T const square = normSquare();
        // Written as a negation so that NaN ends here too, as do components so small that their
        // squares come to 0.
        if (!(square > 0)) {
            return square;
        }
        // For (0, 3, 0, 4) the square is 25 and the length 5, which leaves (0, 0.6, 0, 0.8).
        T const length = std::sqrt(square);
        *this *= T(1) / length;
        return length;
    }

    /// Only vectors longer than the tolerance are normalised; for the others the answer is false and the length 0.
    bool normalize(T tolerance, T* length)
    {
        *length = norm();
        // The negation sends NaN this way as well. The tolerance has to be 0 or more: a negative
        // one lets a zero vector through to the division.
        if (!(*length > tolerance)) {
            *length = 0;
            return false;
        }
        *this *= T(1) / *length;
        return true;
    }

private:
    // The initialiser makes a default-constructed vector all zeros, w included.
    T m_values[4] = {};
};

extern template class Vector4T<float>;
extern template class Vector4T<double>;

} // namespace QvMath
