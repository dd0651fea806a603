/*
 * Builds, checks and blends rigid transforms stored as a 4x4 matrix, with the rotated axes in
 * columns 0 to 2 and the position in column 3. Rotations given as quaternions pass through one
 * setRotation, which replaces the axes only. The makeRotation methods clear the position as well.
 * Stepping and interpolation read the matrix into a quaternion, work there and write it back.
 */
#include "Qv/QvTransform.h"

#include "Qv/QvEulerAngles.h"
#include "QvMath/Transformation.h"

#include <array>
#include <cmath>

namespace Qv {

using Vector = QvMath::Vector3T<double>;
using Quaternion = QvMath::QuaternionT<double>;
using Matrix = QvMath::Matrix44T<double>;

// Initialised at compile time, so the initialisers of other static objects can already use it.
constinit QvTransform const QvTransform::kIdentity{};

QvTransform::QvTransform(double m0, double m1, double m2, double m3, double m4, double m5, double m6, double m7,
    double m8, double m9, double m10, double m11, double m12, double m13, double m14, double m15)
    : m_matrix(m0, m1, m2, m3, m4, m5, m6, m7, m8, m9, m10, m11, m12, m13, m14, m15)
{
}

QvTransform::QvTransform(Vector const& position, QvEulerAngles const& angles)
{
    // This fills just the 3x3 part, so the bottom row comes from the default matrix.
    angles.toMatrix44(m_matrix);
    setColumn(3, position);
}

QvTransform QvTransform::createIdentity()
{
    return kIdentity;
}

void QvTransform::set(double const* values)
{
    m_matrix = Matrix(values);
}

void QvTransform::set(float const* values)
{
    for (int i = 0; i < 16; ++i) {
        (*this)[i] = values[i];
    }
}

void QvTransform::set(double const (*columns)[4])
{
    m_matrix = Matrix(columns);
}

void QvTransform::setRotation(Vector const& x, Vector const& y, Vector const& z)
{
    setColumn(0, x);
    setColumn(1, y);
    setColumn(2, z);
}

QvTransform& QvTransform::setRotation(Quaternion const& rotation)
{
    auto const [w, x, y, z] = std::array{rotation.w(), rotation.x(), rotation.y(), rotation.z()};
    // Dividing by the squared length makes unit length unnecessary, but the quaternion must not be
    // zero. For w = z = 1 and x = y = 0, s is 0.5 and the first column becomes (0, 1, 0), a
    // quarter turn about z.
    double const s = 1 / (w * w + x * x + y * y + z * z);
    setRotation({(w * w + x * x - y * y - z * z) * s, 2 * s * (x * y + w * z), 2 * s * (x * z - w * y)},
        {2 * s * (x * y - w * z), (w * w - x * x + y * y - z * z) * s, 2 * s * (y * z + w * x)},
        {2 * s * (x * z + w * y), 2 * s * (y * z - w * x), (w * w - x * x - y * y + z * z) * s});
    return *this;
}

// Despite the name, the position is kept here, unlike in makeRotation.
QvTransform& QvTransform::makeRotationFromQuaternion(Quaternion const& rotation)
{
    return setRotation(rotation);
}

QvTransform& QvTransform::makeRotation(Quaternion const& rotation)
{
    *this = QvTransform();
    return setRotation(rotation);
}

// Points the x axis along the direction. The current y axis serves only for the test below: a
// direction almost parallel to it is refused. The new y axis is derived from the direction alone.
bool QvTransform::setRotation(Vector const& direction, double tolerance)
{
    Vector x = direction;
    Vector y = axis(1);
    double length;
    if (!x.normalize(tolerance, &length) || !y.normalize(tolerance, &length)) {
        return false;
    }
    // This happens before the test, so the y axis is changed to unit length even when the method
    // then returns false.
    setColumn(1, y);
    if (tolerance > 1 - std::abs(x * y)) {
        return false;
    }
    // Taking the larger of the two components keeps the root above 0. Direction (1, 0, 0) gives y
    // = (0, 0, -1) and z = (0, 1, 0).
    if (std::abs(x.x()) > std::abs(x.y())) {
        double const k = 1 / std::sqrt(x.z() * x.z() + x.x() * x.x());
        y = Vector(x.z() * k, 0, -x.x() * k);
    } else {
        double const k = 1 / std::sqrt(x.z() * x.z() + x.y() * x.y());
        y = Vector(0, -x.z() * k, x.y() * k);
    }
    setRotation(x, y, x.cross(y));
    return true;
}

bool QvTransform::makeRotation(Vector const& direction, double tolerance)
{
    if (!setRotation(direction, tolerance)) {
        return false;
    }
    setColumn(3, Vector());
    return true;
}

QvTransform& QvTransform::makeFromRotatedVector(Vector const& from, Vector const& to)
{
    Quaternion rotation;
    rotation.fromRotation(from, to);
    return makeRotation(rotation);
}

// The step is multiplied from the left, so omega refers to the outer axes, not the turned ones.
// The axes written back are orthonormal, while the position stays.
QvTransform& QvTransform::rotateSelf(Vector const& omega, double dt)
{
    Quaternion rotation;
    toQuaternion(rotation);
    rotation.finiteRotation(omega, dt);
    return setRotation(rotation);
}

void QvTransform::makeOrthonormal(int axisToKeep)
{
    // The axes follow each other cyclically, which keeps the result right-handed: keeping 1 makes
    // 2 the next and 0 the last.
    int const next = (axisToKeep + 1) % 3;
    int const last = (axisToKeep + 2) % 3;
    Vector kept = axis(axisToKeep);
    kept.normalize();
    Vector third = kept.cross(axis(next));
    double length;
    if (!third.normalize(0.01f, &length)) {
        // The next axis is almost parallel to the kept one: the last axis takes its place.
        third = kept.cross(axis(last));
        third.normalize();
    }
    Vector second = third.cross(kept);
    second.normalize();
    setColumn(axisToKeep, kept);
    setColumn(next, second);
    setColumn(last, third);
}

bool QvTransform::isIdentity(double tolerance) const
{
    for (int column = 0; column < 4; ++column) {
        for (int row = 0; row < 3; ++row) {
            double const expected = row == column ? 1 : 0;
            // Written with a negation, so that NaN fails. The bottom row is not looked at; isValid
            // tests it separately.
            if (!(std::abs(m_matrix(row, column) - expected) <= tolerance)) {
                return false;
            }
        }
    }
    return true;
}

bool QvTransform::isValid() const
{
    constexpr double kTolerance = 1e-7;
    if (!QvMath::areEqualWithin(m_matrix(3, 3), 1.0, kTolerance) || !(std::abs(m_matrix(3, 0)) <= kTolerance) ||
        !(std::abs(m_matrix(3, 1)) <= kTolerance) || !(std::abs(m_matrix(3, 2)) <= kTolerance)) {
        return false;
    }
    QvTransform rotation = *this;
    rotation.setColumn(3, Vector());
    // A mirrored set of axes is orthonormal too, but has determinant -1.
    double const determinant = axis(0) * axis(1).cross(axis(2));
    return QvTransform().compoundFirstThenInverseSecond(rotation, rotation).isIdentity(kTolerance) &&
           std::abs(determinant - 1) < kTolerance;
}

void QvTransform::toQuaternion(Quaternion& rotation) const
{
    rotation = QvMath::Transformation::getRotationAsQuaternionT(m_matrix, false);
}

QvTransform QvTransform::outerProduct3x3(Vector const& a, Vector const& b)
{
    // Row r, column c holds b[r] * a[c]: for a = (1, 2, 3) and b = (4, 5, 6), row 0, column 1 is 4
    // * 2 = 8.
    QvTransform product;
    product.setRotation(b * a.x(), b * a.y(), b * a.z());
    return product;
}

QvTransform& QvTransform::interpolateRotation(QvTransform const& a, QvTransform const& b, double t)
{
    Quaternion from;
    Quaternion to;
    a.toQuaternion(from);
    b.toQuaternion(to);
    // Saved because makeRotation resets the whole matrix. Both rotations have been read by now, so
    // a or b may be this object.
    Vector const position = translation();
    makeRotation(from.slerp(to, t));
    setColumn(3, position);
    return *this;
}

QvTransform& QvTransform::interpolate(QvTransform const& a, QvTransform const& b, double t)
{
    // The position moves in a straight line: from 0 to 10 at t = 0.25 it is 2.5.
    Vector const position = a.translation() * (1 - t) + b.translation() * t;
    interpolateRotation(a, b, t);
    setColumn(3, position);
    return *this;
}

} // namespace Qv
