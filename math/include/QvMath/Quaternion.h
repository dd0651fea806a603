#pragma once

#include "QvMath/Scalar.h"
#include "QvMath/Vector3.h"

#include <cmath>
#include <concepts>
#include <type_traits>

namespace QvMath {

/// A rotation. A plain value: 4 contiguous numbers, the scalar part first (w, x, y, z). Of a product the right rotation
/// applies first. Angles are in radians. Rotations are expected to have the length 1 where nothing else is said.
template <class T>
class QuaternionT
{
public:
    static QuaternionT const kIdentity;

    /// The identity.
    constexpr QuaternionT() = default;

    constexpr QuaternionT(T w, T x, T y, T z)
        : m_values{w, x, y, z}
    {
    }

    explicit constexpr QuaternionT(T const* values)
        : m_values{values[0], values[1], values[2], values[3]}
    {
    }

    /// Any length of the axis will do.
    QuaternionT(Vector3T<T> const& axis, T const& angle)
    {
        Vector3T<T> direction = axis;
        direction.normalize();
        fromAxisAngle(direction, angle);
    }

    /// Four numbers in memory. A template, so that "= {}" never means a null pointer.
    template <std::convertible_to<T const*> Pointer>
    requires std::is_pointer_v<Pointer>
    constexpr QuaternionT& operator=(Pointer values) { return *this = QuaternionT(static_cast<T const*>(values)); }

    constexpr void set(T w, T x, T y, T z) { *this = QuaternionT(w, x, y, z); }

    constexpr void get(T* w, T* x, T* y, T* z) const
    {
        *w = m_values[0];
        *x = m_values[1];
        *y = m_values[2];
        *z = m_values[3];
    }

    constexpr void get(T* values) const { get(values, values + 1, values + 2, values + 3); }

    constexpr void get(QuaternionT& q) const { q = *this; }

    constexpr operator T*() { return m_values; }

    constexpr operator T const*() const { return m_values; }

    constexpr T& operator[](int index) { return m_values[index]; }

    constexpr T const& operator[](int index) const { return m_values[index]; }

    constexpr T& operator[](unsigned long index) { return m_values[index]; }

    constexpr T const& operator[](unsigned long index) const { return m_values[index]; }

    /// Other integers would be ambiguous: the conversions to a pointer take them as well.
    constexpr T& operator[](std::integral auto index) { return m_values[index]; }

    constexpr T const& operator[](std::integral auto index) const { return m_values[index]; }

    constexpr T w() const { return m_values[0]; }

    constexpr T x() const { return m_values[1]; }

    constexpr T y() const { return m_values[2]; }

    constexpr T z() const { return m_values[3]; }

    constexpr QuaternionT operator+(QuaternionT const& q) const
    {
        return {w() + q.w(), x() + q.x(), y() + q.y(), z() + q.z()};
    }

    constexpr QuaternionT operator-(QuaternionT const& q) const
    {
        return {w() - q.w(), x() - q.x(), y() - q.y(), z() - q.z()};
    }

    constexpr QuaternionT& operator+=(QuaternionT const& q) { return *this = *this + q; }

    constexpr QuaternionT& operator-=(QuaternionT const& q) { return *this = *this - q; }

    constexpr QuaternionT operator*(T const& s) const { return {w() * s, x() * s, y() * s, z() * s}; }

    constexpr QuaternionT& operator*=(T const& s) { return *this = *this * s; }

    /// Division by zero prints a message and answers the identity.
    QuaternionT operator/(T const& s) const;

    /// Division by zero prints a message and changes nothing.
    QuaternionT& operator/=(T const& s);

    constexpr QuaternionT operator*(QuaternionT const& q) const
    {
        return {w() * q.w() - x() * q.x() - y() * q.y() - z() * q.z(),
            w() * q.x() + x() * q.w() + y() * q.z() - z() * q.y(),
            w() * q.y() - x() * q.z() + y() * q.w() + z() * q.x(),
            w() * q.z() + x() * q.y() - y() * q.x() + z() * q.w()};
    }

    constexpr QuaternionT& operator*=(QuaternionT const& q) { return *this = *this * q; }

    constexpr T dot(QuaternionT const& q) const { return w() * q.w() + x() * q.x() + y() * q.y() + z() * q.z(); }

    constexpr bool operator==(QuaternionT const& q) const
    {
        return w() == q.w() && x() == q.x() && y() == q.y() && z() == q.z();
    }

    constexpr bool operator!=(QuaternionT const& q) const { return !(*this == q); }

    static bool areEqualTol(QuaternionT const& a, QuaternionT const& b, T tolerance)
    {
        return areEqualWithin(a.w(), b.w(), tolerance) && areEqualWithin(a.x(), b.x(), tolerance) &&
               areEqualWithin(a.y(), b.y(), tolerance) && areEqualWithin(a.z(), b.z(), tolerance);
    }

    T norm() const { return std::sqrt(dot(*this)); }

    /// Of length (almost) zero it becomes the identity.
    void normalize()
    {
        T const square = dot(*this);
        if (square == 1) {
            return;
        }
        if (square <= Qv::QV_SMALL_REAL<T>::epsilon) {
            *this = QuaternionT();
        } else {
            *this *= T(1) / std::sqrt(square);
        }
    }

    constexpr void invert() { *this = getInverse(); }

    constexpr void setInverse(QuaternionT const& q) { *this = q.getInverse(); }

    constexpr QuaternionT getInverse() const { return {w(), -x(), -y(), -z()}; }

    constexpr Vector3T<T> rotate(Vector3T<T> const& v) const
    {
        Vector3T<T> const u(x(), y(), z());
        return v * (w() * w() - u * u) + u * (2 * (u * v)) + u.cross(v) * (2 * w());
    }

    constexpr Vector3T<T> operator*(Vector3T<T> const& v) const { return rotate(v); }

    /// The axis has the length 1.
    void fromAxisAngle(T axisX, T axisY, T axisZ, T angle)
    {
        T const sine = std::sin(angle / 2);
        set(std::cos(angle / 2), axisX * sine, axisY * sine, axisZ * sine);
    }

    void fromAxisAngle(Vector3T<T> const& axis, T const& angle) { fromAxisAngle(axis.x(), axis.y(), axis.z(), angle); }

    /// No rotation is the angle 0 about the y axis.
    void toAxisAngle(T* axisX, T* axisY, T* axisZ, T* angle) const;

    void toAxisAngle(Vector3T<T>* axis, T* angle) const { toAxisAngle(&axis->x(), &axis->y(), &axis->z(), angle); }

    /// Turns about x, then about the fixed y, then about the fixed z.
    void fromEulerXYZ(T angleX, T angleY, T angleZ);

    void toEulerXYZ(T* angleX, T* angleY, T* angleZ) const;

    void toEulerXYZ(Vector3T<T>* angles) const { toEulerXYZ(&angles->x(), &angles->y(), &angles->z()); }

    /// Adds the turn that an angular velocity, seen in the fixed frame, makes in a time.
    void finiteRotation(Vector3T<T> const& omega, T dt);

    /// From this rotation (t = 0) to another (t = 1) on the shorter arc.
    QuaternionT slerp(QuaternionT const& q, T t) const;

    /// The rotation that turns one direction of length 1 into another.
    void fromRotation(Vector3T<T> const& from, Vector3T<T> const& to);

private:
    T m_values[4] = {1, 0, 0, 0};
};

template <class T>
inline constexpr QuaternionT<T> QuaternionT<T>::kIdentity{};

extern template class QuaternionT<float>;
extern template class QuaternionT<double>;

} // namespace QvMath
