#pragma once

#include "QvMath/Scalar.h"

#include <cmath>
#include <concepts>

namespace QvMath {

/// A point or direction in the plane. A plain value: 2 contiguous numbers, which can be read and written as an array.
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

    explicit constexpr Vector2T(T const* values)
        : m_values{values[0], values[1]}
    {
    }

    constexpr void set(T x, T y) { *this = Vector2T(x, y); }

    constexpr operator T*() { return m_values; }

    constexpr operator T const*() const { return m_values; }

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

    constexpr Vector2T operator+(Vector2T const& v) const { return {x() + v.x(), y() + v.y()}; }

    constexpr Vector2T operator-(Vector2T const& v) const { return {x() - v.x(), y() - v.y()}; }

    /// Multiplies by the reciprocal.
    constexpr Vector2T operator/(T s) const { return scaled(T(1) / s); }

    constexpr Vector2T& operator+=(Vector2T const& v) { return *this = *this + v; }

    constexpr Vector2T& operator-=(Vector2T const& v) { return *this = *this - v; }

    constexpr Vector2T& operator/=(T s) { return *this = *this / s; }

    constexpr T dot(Vector2T const& v) const { return x() * v.x() + y() * v.y(); }

    /// The third component of the cross product.
    constexpr T cross(Vector2T const& v) const { return x() * v.y() - y() * v.x(); }

    constexpr bool operator==(Vector2T const& v) const { return x() == v.x() && y() == v.y(); }

    constexpr bool operator!=(Vector2T const& v) const { return !(*this == v); }

    /// Compares the lengths.
    constexpr bool operator<(Vector2T const& v) const { return normSquare() < v.normSquare(); }

    constexpr bool operator>(Vector2T const& v) const { return normSquare() > v.normSquare(); }

    constexpr T normSquare() const { return dot(*this); }

    constexpr T lengthSqr() const { return normSquare(); }

    T norm() const { return std::sqrt(normSquare()); }

    T length() const { return norm(); }

    /// Answers the former length. A zero vector stays as it is.
    T normalize()
    {
        T const square = normSquare();
        if (!(square > 0)) {
            return square;
        }
        T const length = std::sqrt(square);
        *this = scaled(T(1) / length);
        return length;
    }

    /// Only vectors longer than the tolerance are normalised; for the others the answer is false and the length 0.
    bool normalize(T tolerance, T* length)
    {
        *length = norm();
        if (!(*length > tolerance)) {
            *length = 0;
            return false;
        }
        *this = scaled(T(1) / *length);
        return true;
    }

    /// Turns counter-clockwise by an angle in radians.
    Vector2T& rotate(T angle)
    {
        T const sine = std::sin(angle);
        T const cosine = std::cos(angle);
        return *this = Vector2T(x() * cosine - y() * sine, x() * sine + y() * cosine);
    }

    static bool areEqualTol(Vector2T const& a, Vector2T const& b, double tolerance)
    {
        return areEqualWithin(a.x(), b.x(), tolerance) && areEqualWithin(a.y(), b.y(), tolerance);
    }

private:
    constexpr Vector2T scaled(T s) const { return {x() * s, y() * s}; }

    T m_values[2] = {};
};

template <class T>
inline constexpr Vector2T<T> Vector2T<T>::kZero{};

extern template class Vector2T<float>;
extern template class Vector2T<double>;

} // namespace QvMath
