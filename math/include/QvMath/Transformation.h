#pragma once

#include "QvMath/Matrix44.h"
#include "QvMath/Vector3.h"

/// Reads the scale, the rotation and the translation of a matrix and replaces them one by one. A rotation is three
/// angles about x, y and z, in radians.
namespace QvMath::Transformation {

template <class T>
Vector3T<T> getTranslationT(Matrix44T<T> const& matrix);

template <class T>
Matrix44T<T> translateToT(Matrix44T<T> const& matrix, Vector3T<T> const& translation);

template <class T>
Vector3T<T> getScaleT(Matrix44T<T> const& matrix);

template <class T>
Matrix44T<T> scaleToT(Matrix44T<T> const& matrix, Vector3T<T> const& scale);

/// The axes have to be normalised, by the function or before.
template <class T>
Vector3T<T> getRotationT(Matrix44T<T> const& matrix, bool normalizeAxes);

template <class T>
Matrix44T<T> rotateToT(Matrix44T<T> const& matrix, Vector3T<T> const& rotation);

} // namespace QvMath::Transformation
