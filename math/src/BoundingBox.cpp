#include "QvMath/BoundingBox.h"

#include "QvMath/BoundingSphere.h"
#include "QvMath/Transformation.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace QvMath {

namespace {

template <class T>
constexpr T kLargest = std::numeric_limits<T>::max();

/// Half the size of the box around a turned box: each axis gathers what the old axes reach along it (Arvo).
template <class T>
Vector3T<T> turnedExtent(Vector3T<T> const& extent, Matrix44T<T> const& matrix)
{
    Vector3T<T> turned;
    for (unsigned long r = 0; r < 3; ++r)
        turned[r] = std::abs(matrix(r, 0)) * extent.x() + std::abs(matrix(r, 1)) * extent.y() +
                    std::abs(matrix(r, 2)) * extent.z();
    return turned;
}

} // namespace

template <class T>
void BoundingBoxT<T>::init()
{
    mMin.set(kLargest<T>, kLargest<T>, kLargest<T>);
    mMax.set(-kLargest<T>, -kLargest<T>, -kLargest<T>);
}

template <class T>
T BoundingBoxT<T>::radius() const
{
    return std::sqrt(radius2());
}

template <class T>
void BoundingBoxT<T>::expandBy(T x, T y, T z)
{
    *this += BoundingBoxT(x, y, z, x, y, z);
}

template <class T>
void BoundingBoxT<T>::expandBy(BoundingSphere const& sphere)
{
    for (unsigned long axis = 0; axis < 3; ++axis) {
        mMin[axis] = static_cast<T>(std::min<double>(mMin[axis], sphere.center()[axis] - sphere.radius()));
        mMax[axis] = static_cast<T>(std::max<double>(mMax[axis], sphere.center()[axis] + sphere.radius()));
    }
}

template <class T>
BoundingBoxT<T>& BoundingBoxT<T>::operator+=(BoundingBoxT const& box)
{
    for (unsigned long axis = 0; axis < 3; ++axis) {
        mMin[axis] = std::min(mMin[axis], box.mMin[axis]);
        mMax[axis] = std::max(mMax[axis], box.mMax[axis]);
    }
    return *this;
}

template <class T>
BoundingBoxT<T> BoundingBoxT<T>::intersect(BoundingBoxT const& box) const
{
    BoundingBoxT overlap;
    for (unsigned long axis = 0; axis < 3; ++axis) {
        overlap.mMin[axis] = std::max(mMin[axis], box.mMin[axis]);
        overlap.mMax[axis] = std::min(mMax[axis], box.mMax[axis]);
    }
    return overlap;
}

template <class T>
bool BoundingBoxT<T>::intersect(Vector3T<T> const& origin, Vector3T<T> const& direction) const
{
    if (direction.isZero())
        return origin.x() > mMin.x() && origin.x() < mMax.x() && origin.y() > mMin.y() && origin.y() < mMax.y()
            && origin.z() > mMin.z() && origin.z() < mMax.z();

    T enter = -std::numeric_limits<T>::infinity();
    T leave = std::numeric_limits<T>::infinity();
    for (unsigned long axis = 0; axis < 3; ++axis) {
        T const inverse = direction[axis] == T(0) ? kLargest<T> : T(1) / direction[axis];
        T const toMin = inverse * (mMin[axis] - origin[axis]);
        T const toMax = inverse * (mMax[axis] - origin[axis]);
        enter = std::max(enter, std::min(toMin, toMax));
        leave = std::min(leave, std::max(toMin, toMax));
    }
    return leave > enter;
}

template <class T>
void BoundingBoxT<T>::transform(Matrix44T<T> const& matrix)
{
    if (!valid())
        return;
    Vector3T<T> const middle = Transformation::transformPositionT(matrix, center());
    Vector3T<T> const extent = turnedExtent(getBBSize() * T(0.5), matrix);
    set(middle - extent, middle + extent);
}

template <class T>
void BoundingBoxT<T>::inverseTransform(Matrix44T<T> const& matrix)
{
    transform(matrix.inverse_orthogonal());
}

template class BoundingBoxT<float>;
template class BoundingBoxT<double>;

} // namespace QvMath
