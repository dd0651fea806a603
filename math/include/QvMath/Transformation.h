#pragma once

#include "QvMath/Matrix44.h"
#include "QvMath/Quaternion.h"
#include "QvMath/Vector3.h"
#include "QvMath/Vector4.h"

/// Builds matrices, takes them apart and applies them. Three angles (x, y, z) mean the rotation about x times the one
/// about y times the one about z: z applies first. Angles are in radians.
namespace QvMath::Transformation {

template <class T>
Matrix44T<T> createScaleT(T sx, T sy, T sz);

template <class T>
Matrix44T<T> createScaleT(Vector3T<T> const& scale);

template <class T>
constexpr Matrix44T<T> createTranslationT(T tx, T ty, T tz)
{
    return {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, tx, ty, tz, 1};
}

template <class T>
constexpr Matrix44T<T> createTranslationT(Vector3T<T> const& translation)
{
    return createTranslationT(translation.x(), translation.y(), translation.z());
}

template <class T>
Matrix44T<T> createRotationT(T ax, T ay, T az);

/// Any length of the quaternion will do.
template <class T>
Matrix44T<T> createRotationT(QuaternionT<T> const& rotation);

/// Any length of the axis will do.
template <class T>
Matrix44T<T> createRotationT(Vector3T<T> const& axis, T angle);

/// The vectors become the first three columns.
template <class T>
Matrix44T<T> createRotationFromAxesT(Vector3T<T> const& x, Vector3T<T> const& y, Vector3T<T> const& z);

/// Element (row, column) is a[row] * b[column].
template <class T>
Matrix44T<T> createRotationFromOuterProductT(Vector3T<T> const& a, Vector3T<T> const& b);

/// A frame whose x axis points at the target and whose z axis points up.
template <class T>
Matrix44T<T> createObjectLookAtT(Vector3T<T> const& eye, Vector3T<T> const& target, Vector3T<T> const& up);

/// A frame that looks at the target along its negative z axis, its y axis pointing up.
template <class T>
Matrix44T<T> createCameraLookAtT(Vector3T<T> const& eye, Vector3T<T> const& target, Vector3T<T> const& up);

/// Depth is 1 at the near plane and -1 at the far one.
template <class T>
Matrix44T<T> createOrthographicT(T left, T right, T bottom, T top, T near, T far);

/// False, and nothing written, when the matrix is no such projection.
template <class T>
bool getOrthographicT(Matrix44T<T> const& matrix, T& left, T& right, T& bottom, T& top, T& near, T& far);

/// Depth is 1 at the near plane and 0 at the far one.
template <class T>
Matrix44T<T> createFrustumT(T left, T right, T bottom, T top, T near, T far);

/// False, and nothing written, when the matrix is no such projection.
template <class T>
bool getFrustumT(Matrix44T<T> const& matrix, T& left, T& right, T& bottom, T& top, T& near, T& far);

/// A frustum around the axis of view, with its vertical angle and the ratio of its width to its height.
template <class T>
Matrix44T<T> createPerspectiveT(T fovy, T aspect, T near, T far);

template <class T>
constexpr bool isPerspectiveProjectionT(Matrix44T<T> const& matrix)
{
    return matrix(3, 2) != 0;
}

template <class T>
constexpr Vector3T<T> getTranslationT(Matrix44T<T> const& matrix)
{
    return matrix.column(3).xyz();
}

template <class T>
constexpr void setTranslationT(Matrix44T<T>& matrix, Vector3T<T> const& translation)
{
    matrix.column(3) = Vector4T<T>(translation, matrix(3, 3));
}

template <class T>
constexpr Matrix44T<T> translateToT(Matrix44T<T> matrix, Vector3T<T> const& translation)
{
    setTranslationT(matrix, translation);
    return matrix;
}

/// The lengths of the axes.
template <class T>
Vector3T<T> getScaleT(Matrix44T<T> const& matrix);

/// Sets the lengths of the axes and keeps their directions.
template <class T>
void setScaleT(Matrix44T<T>& matrix, Vector3T<T> const& scale);

template <class T>
Matrix44T<T> scaleToT(Matrix44T<T> const& matrix, Vector3T<T> const& scale);

/// Without the flag all axes need to have the same length.
template <class T>
Vector3T<T> getRotationT(Matrix44T<T> const& matrix, bool normalizeAxes);

template <class T>
void setRotationT(Matrix44T<T>& matrix, Vector3T<T> const& rotation);

template <class T>
Matrix44T<T> rotateToT(Matrix44T<T> const& matrix, Vector3T<T> const& rotation);

/// Without the flag all axes need to have the same length.
template <class T>
QuaternionT<T> getRotationAsQuaternionT(Matrix44T<T> const& matrix, bool normalizeScale);

/// Splits a matrix without shear into parts from which composeT builds it again. The scale is never negative; the sign
/// is -1 for a mirrored matrix.
template <class T>
void decomposeT(
    Matrix44T<T> const& matrix, Vector3T<T>& scale, Vector3T<T>& rotation, Vector3T<T>& translation, T& sign);

template <class T>
Matrix44T<T> composeT(Vector3T<T> const& scale, Vector3T<T> const& rotation, Vector3T<T> const& translation, T sign);

/// Divides by the fourth coordinate, as projections need it.
template <class T>
constexpr Vector3T<T> transformPositionT(Matrix44T<T> const& matrix, Vector3T<T> const& position)
{
    Vector4T<T> const h = Matrix44T<T>::multiplyWithVector(matrix, Vector4T<T>(position, 1));
    return {h.x() / h.w(), h.y() / h.w(), h.z() / h.w()};
}

/// Leaves out the translation.
template <class T>
constexpr Vector3T<T> transformDirectionT(Matrix44T<T> const& matrix, Vector3T<T> const& direction)
{
    return Matrix44T<T>::multiplyWithVector(matrix, Vector4T<T>(direction, 0)).xyz();
}

/// The velocity of a body that moves from one pose to another in a time.
template <class T>
constexpr Vector3T<T> linearVelocityT(Matrix44T<T> const& from, Matrix44T<T> const& to, T dt)
{
    return (getTranslationT(to) - getTranslationT(from)) / dt;
}

/// Seen in the fixed frame.
template <class T>
Vector3T<T> angularVelocityT(Matrix44T<T> const& from, Matrix44T<T> const& to, T dt);

/// Neither scaled nor sheared nor mirrored.
template <class T>
bool isRotation(Matrix44T<T> const& matrix, T tolerance);

} // namespace QvMath::Transformation
