#pragma once

#include "QvMath/Matrix44.h"
#include "QvMath/Quaternion.h"
#include "QvMath/Vector3.h"

namespace Qv {

class QvEulerAngles;

/// A rigid transform: a rotation and a translation in the storage of a matrix of doubles. The last row of the matrix
/// takes no part in it. A plain value.
class QvTransform
{
public:
    static QvTransform const kIdentity;

    /// The identity.
    constexpr QvTransform() = default;

    constexpr QvTransform(QvMath::Matrix44T<double> const& matrix)
        : m_matrix(matrix)
    {
    }

    /// In storage order: the first column first.
    QvTransform(double m0, double m1, double m2, double m3, double m4, double m5, double m6, double m7, double m8,
        double m9, double m10, double m11, double m12, double m13, double m14, double m15);

    QvTransform(QvMath::Vector3T<double> const& position, QvEulerAngles const& angles);

    static QvTransform createIdentity();

    constexpr QvMath::Matrix44T<double> const& getMatrix() const { return m_matrix; }

    /// The sixteen numbers.
    operator double*() { return m_matrix; }

    operator double const*() const { return m_matrix; }

    /// Sixteen numbers in storage order.
    void set(double const* values);
    void set(float const* values);
    void set(double const (*columns)[4]);

    constexpr bool operator==(QvTransform const& other) const
    {
        return axis(0) == other.axis(0) && axis(1) == other.axis(1) && axis(2) == other.axis(2) &&
               translation() == other.translation();
    }

    constexpr bool operator!=(QvTransform const& other) const { return !(*this == other); }

    /// The three axes of the rotation.
    void setRotation(
        QvMath::Vector3T<double> const& x, QvMath::Vector3T<double> const& y, QvMath::Vector3T<double> const& z);

    /// Any length of the quaternion will do.
    QvTransform& setRotation(QvMath::QuaternionT<double> const& rotation);

    QvTransform& makeRotationFromQuaternion(QvMath::QuaternionT<double> const& rotation);

    /// Also takes away the translation.
    QvTransform& makeRotation(QvMath::QuaternionT<double> const& rotation);

    /// Turns the x axis into a direction of any length. False when it is shorter than the tolerance or (almost) along
    /// the present y axis.
    bool setRotation(QvMath::Vector3T<double> const& direction, double tolerance);

    /// Also takes away the translation.
    bool makeRotation(QvMath::Vector3T<double> const& direction, double tolerance);

    /// The rotation that turns one direction of length 1 into another.
    QvTransform& makeFromRotatedVector(QvMath::Vector3T<double> const& from, QvMath::Vector3T<double> const& to);

    /// Adds the turn that an angular velocity, seen in the fixed frame, makes in a time.
    QvTransform& rotateSelf(QvMath::Vector3T<double> const& omega, double dt);

    /// Makes the axes perpendicular and of length 1 again; the given one keeps its direction.
    void makeOrthonormal(int axis);

    /// Applies a, then b. Like the next two it keeps the last row of this transform.
    constexpr QvTransform& compound(QvTransform const& a, QvTransform const& b)
    {
        return setColumns(
            b.rotate(a.axis(0)), b.rotate(a.axis(1)), b.rotate(a.axis(2)), b.rotate(a.translation()) + b.translation());
    }

    /// Applies a, then the inverse of b.
    constexpr QvTransform& compoundFirstThenInverseSecond(QvTransform const& a, QvTransform const& b)
    {
        // The difference first: it is exact for neighbours far from the origin.
        return setColumns(b.rotateBack(a.axis(0)), b.rotateBack(a.axis(1)), b.rotateBack(a.axis(2)),
            b.rotateBack(a.translation() - b.translation()));
    }

    /// Applies the inverse of a, then b.
    constexpr QvTransform& compoundInverseFirstThenSecond(QvTransform const& a, QvTransform const& b)
    {
        QvMath::Vector3T<double> const x = b.rotate(a.m_matrix.row(0).xyz());
        QvMath::Vector3T<double> const y = b.rotate(a.m_matrix.row(1).xyz());
        QvMath::Vector3T<double> const z = b.rotate(a.m_matrix.row(2).xyz());
        QvMath::Vector3T<double> const t = a.translation();
        return setColumns(x, y, z, b.translation() - (x * t.x() + y * t.y() + z * t.z()));
    }

    /// Applies this transform, then another.
    constexpr QvTransform& postCompound(QvTransform const& other)
    {
        return *this = QvTransform().compound(*this, other);
    }

    /// Applies this transform, then the inverse of another.
    constexpr QvTransform& postCompoundWithInverse(QvTransform const& other)
    {
        return *this = QvTransform().compoundFirstThenInverseSecond(*this, other);
    }

    /// Applies another transform before this one.
    constexpr QvTransform& preCompound(QvTransform const& other)
    {
        return *this = QvTransform().compound(other, *this);
    }

    /// Applies the inverse of another transform before this one.
    constexpr QvTransform& preCompoundWithInverse(QvTransform const& other)
    {
        return *this = QvTransform().compoundInverseFirstThenSecond(other, *this);
    }

    bool isIdentity(double tolerance) const;

    /// Whether this is a rotation and a translation and nothing else.
    bool isValid() const;

    void toQuaternion(QvMath::QuaternionT<double>& rotation) const;

    /// Column c of the rotation is a[c] * b: the transpose of Transformation::createRotationFromOuterProductT(a, b).
    static QvTransform outerProduct3x3(QvMath::Vector3T<double> const& a, QvMath::Vector3T<double> const& b);

    /// From a (t = 0) to b (t = 1) on the shorter arc; keeps the translation.
    QvTransform& interpolateRotation(QvTransform const& a, QvTransform const& b, double t);

    QvTransform& interpolate(QvTransform const& a, QvTransform const& b, double t);

private:
    constexpr QvMath::Vector3T<double> axis(int index) const { return m_matrix.column(index).xyz(); }

    constexpr QvMath::Vector3T<double> translation() const { return axis(3); }

    /// Writes the upper three rows of a column. Number by number: that vectorises best.
    constexpr void setColumn(int index, QvMath::Vector3T<double> const& v)
    {
        m_matrix(0, index) = v.x();
        m_matrix(1, index) = v.y();
        m_matrix(2, index) = v.z();
    }

    /// By value: the transform may be one of those from which the columns come.
    constexpr QvTransform& setColumns(QvMath::Vector3T<double> x, QvMath::Vector3T<double> y,
        QvMath::Vector3T<double> z, QvMath::Vector3T<double> position)
    {
        setColumn(0, x);
        setColumn(1, y);
        setColumn(2, z);
        setColumn(3, position);
        return *this;
    }

    constexpr QvMath::Vector3T<double> rotate(QvMath::Vector3T<double> const& v) const
    {
        return axis(0) * v.x() + axis(1) * v.y() + axis(2) * v.z();
    }

    constexpr QvMath::Vector3T<double> rotateBack(QvMath::Vector3T<double> const& v) const
    {
        return {axis(0) * v, axis(1) * v, axis(2) * v};
    }

    QvMath::Matrix44T<double> m_matrix;
};

} // namespace Qv
