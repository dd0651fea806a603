#pragma once

#include "QvMath/Scalar.h"

#include <cmath>
#include <concepts>
#include <limits>

namespace QvMath {

/// A point or direction. A plain value: 3 contiguous numbers, which can be read and written as an array.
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

    explicit constexpr Vector3T(T const* values)
        : m_values{values[0], values[1], values[2]}
    {
    }

    constexpr void set(T x, T y, T z) { *this = Vector3T(x, y, z); }

    static constexpr void set(double* out, Vector3T const& v)
    {
        out[0] = v.x();
        out[1] = v.y();
        out[2] = v.z();
    }

    /// Three numbers in memory, seen as a vector.
    static Vector3T* cast(T* values) { return reinterpret_cast<Vector3T*>(values); }

    static Vector3T const* constCast(T const* values) { return reinterpret_cast<Vector3T const*>(values); }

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

    constexpr T& z() { return m_values[2]; }

    constexpr T z() const { return m_values[2]; }

    constexpr Vector3T operator-() const { return {-x(), -y(), -z()}; }

    constexpr Vector3T operator+(Vector3T const& v) const { return {x() + v.x(), y() + v.y(), z() + v.z()}; }

    constexpr Vector3T operator-(Vector3T const& v) const { return {x() - v.x(), y() - v.y(), z() - v.z()}; }

    constexpr Vector3T operator*(T s) const { return {x() * s, y() * s, z() * s}; }

    /// Multiplies by the reciprocal.
    constexpr Vector3T operator/(T s) const { return *this * (T(1) / s); }

    constexpr Vector3T& operator+=(Vector3T const& v) { return *this = *this + v; }

    constexpr Vector3T& operator-=(Vector3T const& v) { return *this = *this - v; }

    constexpr Vector3T& operator*=(T s) { return *this = *this * s; }

    constexpr Vector3T& operator/=(T s) { return *this = *this / s; }

    /// The dot product.
    constexpr T operator*(Vector3T const& v) const { return x() * v.x() + y() * v.y() + z() * v.z(); }

    constexpr Vector3T cross(Vector3T const& v) const
    {
        return {y() * v.z() - z() * v.y(), z() * v.x() - x() * v.z(), x() * v.y() - y() * v.x()};
    }

    constexpr Vector3T& setCross(Vector3T const& a, Vector3T const& b) { return *this = a.cross(b); }

    constexpr Vector3T& postCross(Vector3T const& v) { return *this = cross(v); }

    constexpr Vector3T& preCross(Vector3T const& v) { return *this = v.cross(*this); }

    /// The products of the components.
    constexpr Vector3T& multComp(Vector3T const& a, Vector3T const& b)
    {
        return *this = Vector3T(a.x() * b.x(), a.y() * b.y(), a.z() * b.z());
    }

    constexpr Vector3T& multComp(Vector3T const& v) { return multComp(*this, v); }

    constexpr Vector3T& addMultiple(T s, Vector3T const& v) { return *this = *this + v * s; }

    /// s * u + t * v.
    constexpr Vector3T& setLinear(T s, Vector3T const& u, T t, Vector3T const& v) { return *this = u * s + v * t; }

    constexpr bool operator==(Vector3T const& v) const { return x() == v.x() && y() == v.y() && z() == v.z(); }

    constexpr bool operator!=(Vector3T const& v) const { return !(*this == v); }

    /// Compares the lengths.
    constexpr bool operator<(Vector3T const& v) const { return normSquare() < v.normSquare(); }

    constexpr bool operator>(Vector3T const& v) const { return normSquare() > v.normSquare(); }

    constexpr bool isZero() const { return x() == 0 && y() == 0 && z() == 0; }

    bool isFinite() const
    {
        constexpr T kLargest = std::numeric_limits<T>::max();
        return std::abs(x()) <= kLargest && std::abs(y()) <= kLargest && std::abs(z()) <= kLargest;
    }

    static bool areEqualTol(Vector3T const& a, Vector3T const& b, double tolerance)
    {
        return areEqualWithin(a.x(), b.x(), tolerance) && areEqualWithin(a.y(), b.y(), tolerance) &&
               areEqualWithin(a.z(), b.z(), tolerance);
    }

    constexpr T normSquare() const { return *this * *this; }

    constexpr T lengthSqr() const { return normSquare(); }

    T norm() const { return std::sqrt(normSquare()); }

    T length() const { return norm(); }

    static constexpr T distanceSqr(Vector3T const& a, Vector3T const& b) { return (a - b).normSquare(); }

    static T distance(Vector3T const& a, Vector3T const& b) { return (a - b).norm(); }

    /// Answers the former length. A zero vector stays as it is.
    T normalize()
    {
        T const square = normSquare();
        if (!(square > 0)) {
            return square;
        }
        T const length = std::sqrt(square);
        *this *= T(1) / length;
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
        *this *= T(1) / *length;
        return true;
    }

    /// Splits the vector into its parts along an axis of length 1 and perpendicular to it.
    constexpr void project(Vector3T const& axis, Vector3T* parallel, Vector3T* perpendicular) const
    {
        Vector3T const whole = *this;
        Vector3T const along = axis * (whole * axis);
        *parallel = along;
        *perpendicular = whole - along;
    }

    /// Takes away the part along another vector.
    constexpr Vector3T& orthogonalize(Vector3T const& v)
    {
        return v.isZero() ? *this : *this -= v * ((*this * v) / (v * v));
    }

    /// The component of largest magnitude; of equal ones the last.
    int maxComponentIndex() const
    {
        T const sizeX = std::abs(x());
        T const sizeY = std::abs(y());
        T const sizeZ = std::abs(z());
        if (sizeX > sizeY) {
            return sizeX > sizeZ ? 0 : 2;
        }
        return sizeY > sizeZ ? 1 : 2;
    }

    /// A vector perpendicular to this one, of any length.
    Vector3T getOrthogonal() const
    {
        Vector3T axis;
        axis[(maxComponentIndex() + 1) % 3] = 1;
        return cross(axis);
    }

    /// Becomes a vector perpendicular to another, of any length.
    Vector3T& setOrthogonal(Vector3T const& v) { return *this = v.getOrthogonal(); }

    /// Makes a vector that is an axis within the tolerance exactly that axis. Keeps any other vector and answers false.
    bool makeCleanBase(T tolerance);

    /// Two vectors that span the plane perpendicular to this one, which has the length 1.
    void planeSpace(Vector3T& p, Vector3T& q) const;

    /// The normal of the plane through three points; false when they lie almost on a line.
    static bool planeNormal(Vector3T const& a, Vector3T const& b, Vector3T const& c, Vector3T& normal);

    /// Does nothing.
    void print(char const*) const {}

private:
    T m_values[3] = {};
};

template <class T>
inline constexpr Vector3T<T> Vector3T<T>::kZero{};

extern template class Vector3T<float>;
extern template class Vector3T<double>;

} // namespace QvMath
