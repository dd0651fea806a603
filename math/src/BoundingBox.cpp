/*
 * Grows, tests and transforms boxes aligned to the axes, each kept as a smallest and a largest
 * corner. init() turns the two inside out to mark an empty box, and the line test and the
 * transforms first ask valid() to keep such boxes out of their arithmetic.
 */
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
    for (unsigned long r = 0; r < 3; ++r) {
        // Absolute values, since the box reaches equally far both ways: a quarter turn about z
        // makes (1, 2, 3) into (2, 1, 3).
        turned[r] = std::abs(matrix(r, 0)) * extent.x() + std::abs(matrix(r, 1)) * extent.y() +
                    std::abs(matrix(r, 2)) * extent.z();
    }
    return turned;
}

} // namespace

template <class T>
void BoundingBoxT<T>::init()
{
    // With the ends this way round, the first min and max in expandBy() replace both.
    mEnds[0].set(kLargest<T>, kLargest<T>, kLargest<T>);
    mEnds[1].set(-kLargest<T>, -kLargest<T>, -kLargest<T>);
}

template <class T>
T BoundingBoxT<T>::radius() const
{
    return std::sqrt(radius2());
}

template <class T>
void BoundingBoxT<T>::expandBy(BoundingSphere const& sphere)
{
    for (unsigned long axis = 0; axis < 3; ++axis) {
        getMin()[axis] = static_cast<T>(std::min<double>(getMin()[axis], sphere.center()[axis] - sphere.radius()));
        getMax()[axis] = static_cast<T>(std::max<double>(getMax()[axis], sphere.center()[axis] + sphere.radius()));
    }
}

template <class T>
bool BoundingBoxT<T>::intersect(Vector3T<T> const& origin, Vector3T<T> const& direction) const
{
    // The comparisons below would take an empty box for a huge one, and pass over what is not a number.
    if (!valid() || !origin.isFinite() || !direction.isFinite()) {
        return false;
    }
    if (direction.isZero()) {
        return origin.x() > getMin().x() && origin.x() < getMax().x() && origin.y() > getMin().y() &&
               origin.y() < getMax().y() && origin.z() > getMin().z() && origin.z() < getMax().z();
    }

    T enter = -std::numeric_limits<T>::infinity();
    T leave = std::numeric_limits<T>::infinity();
    for (unsigned long axis = 0; axis < 3; ++axis) {
        // The largest number stands in for infinity, because infinity times 0 would be NaN when
        // the origin lies on a side.
        T const inverse = direction[axis] == T(0) ? kLargest<T> : T(1) / direction[axis];
        T const toMin = inverse * (getMin()[axis] - origin[axis]);
        T const toMax = inverse * (getMax()[axis] - origin[axis]);
        enter = std::max(enter, std::min(toMin, toMax));
        leave = std::min(leave, std::max(toMin, toMax));
    }
    // Nothing asks for enter to be positive, so a box behind the origin counts too; merely
    // touching an edge does not.
    return leave > enter;
}

template <class T>
void BoundingBoxT<T>::transform(Matrix44T<T> const& matrix)
{
    if (!valid()) {
        return;
    }
    // The new box encloses the turned one, so it can grow: an eighth of a turn about z and back
    // again doubles a cube's x and y.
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
