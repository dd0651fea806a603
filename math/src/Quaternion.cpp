#include "QvMath/Quaternion.h"

#include "QvMath/Transformation.h"

#include <algorithm>
#include <cstdio>

namespace QvMath {

namespace {

template <class T>
bool isDivisor(T s)
{
    if (std::abs(s) <= Qv::QV_SMALL_REAL<T>::epsilon) {
        std::fputs("QuaternionT<T>::attempt to divide by zero.", stdout);
        return false;
    }
    return true;
}

} // namespace

template <class T>
QuaternionT<T> QuaternionT<T>::operator/(T const& s) const
{
    return isDivisor(s) ? QuaternionT(w() / s, x() / s, y() / s, z() / s) : QuaternionT();
}

template <class T>
QuaternionT<T>& QuaternionT<T>::operator/=(T const& s)
{
    if (isDivisor(s)) {
        *this = QuaternionT(w() / s, x() / s, y() / s, z() / s);
    }
    return *this;
}

template <class T>
void QuaternionT<T>::toAxisAngle(T* axisX, T* axisY, T* axisZ, T* angle) const
{
    Vector3T<T> axis(x(), y(), z());
    T const length = axis.norm();
    if (length > Qv::QV_SMALL_REAL<T>::epsilon && w() <= 1) {
        // Rounding can leave w just below -1, where the arc cosine ends.
        *angle = 2 * std::acos(std::max(w(), T(-1)));
        axis = Vector3T<T>(x() / length, y() / length, z() / length);
    } else {
        *angle = 0;
        axis = Vector3T<T>(0, 1, 0);
    }
    *axisX = axis.x();
    *axisY = axis.y();
    *axisZ = axis.z();
}

template <class T>
void QuaternionT<T>::fromEulerXYZ(T angleX, T angleY, T angleZ)
{
    QuaternionT const aboutX(std::cos(angleX / 2), std::sin(angleX / 2), 0, 0);
    QuaternionT const aboutY(std::cos(angleY / 2), 0, std::sin(angleY / 2), 0);
    QuaternionT const aboutZ(std::cos(angleZ / 2), 0, 0, std::sin(angleZ / 2));
    *this = aboutZ * (aboutY * aboutX);
}

template <class T>
void QuaternionT<T>::toEulerXYZ(T* angleX, T* angleY, T* angleZ) const
{
    // The inverse turns back about the same axes, the last one first: as the angles of a matrix do.
    QuaternionT const back = getInverse();
    Vector3T<T> const angles = Transformation::getRotationT(
        Transformation::createRotationFromAxesT(back.rotate({1, 0, 0}), back.rotate({0, 1, 0}), back.rotate({0, 0, 1})),
        false);
    *angleX = -angles.x();
    *angleY = -angles.y();
    *angleZ = -angles.z();
}

template <class T>
void QuaternionT<T>::finiteRotation(Vector3T<T> const& omega, T dt)
{
    T const speed = omega.norm();
    // The small term keeps a body at rest from a division by zero.
    Vector3T<T> const axis = omega / (speed + T(1e-14));
    QuaternionT step;
    step.fromAxisAngle(axis, speed * dt);
    *this = step * *this;
}

template <class T>
QuaternionT<T> QuaternionT<T>::slerp(QuaternionT const& q, T t) const
{
    T cosine = dot(q);
    QuaternionT end = q;
    if (cosine < 0) {
        cosine = -cosine;
        end *= T(-1);
    }
    if (!(1 - cosine > T(1e-7))) {
        return *this * (1 - t) + end * t;
    }
    T const angle = std::acos(cosine);
    T const reciprocal = T(1) / std::sin(angle);
    return *this * (std::sin((1 - t) * angle) * reciprocal) + end * (std::sin(t * angle) * reciprocal);
}

template <class T>
void QuaternionT<T>::fromRotation(Vector3T<T> const& from, Vector3T<T> const& to)
{
    Vector3T<double> start(from.x(), from.y(), from.z());
    Vector3T<double> end(to.x(), to.y(), to.z());
    start.normalize();
    end.normalize();
    double const cosine = start * end;
    // The turn is the normalised sum of the identity, (1, 0), and of the turn by twice the angle, (cosine, sine *
    // axis).
    double w = 1 + cosine;
    Vector3T<double> axis = start.cross(end);
    if (Qv::QV_ARE_EQUAL(cosine, -1.0)) {
        // Opposite directions leave the axis open.
        w = 0;
        axis = start.getOrthogonal();
    }
    QuaternionT<double> turn(w, axis.x(), axis.y(), axis.z());
    turn.normalize();
    set(T(turn.w()), T(turn.x()), T(turn.y()), T(turn.z()));
}

template class QuaternionT<float>;
template class QuaternionT<double>;

} // namespace QvMath
