#include "QvMath/Plane.h"

#include <limits>

namespace QvMath {

template <class T>
PlaneT<T>::PlaneT(Vector3T<T> const& p0, Vector3T<T> const& p1, Vector3T<T> const& p2)
{
    Vector3T<T> normal = (p1 - p0).cross(p2 - p1);
    T const length = normal.norm();
    if (length > 1e-6) {
        normal.set(normal.x() / length, normal.y() / length, normal.z() / length);
    } else {
        normal.set(0, 0, 0);
    }
    _set(normal, p1);
}

template <class T>
void PlaneT<T>::_set(Vector3T<T> const& normal, Vector3T<T> const& point)
{
    set(normal.x(), normal.y(), normal.z(), -(normal * point));
}

template <class T>
void PlaneT<T>::makeUnitLength()
{
    T const length = getNormal().norm();
    mA /= length;
    mB /= length;
    mC /= length;
    mD /= length;
}

template <class T>
unsigned PlaneT<T>::calculateUpperLowerBBCorners()
{
    // Written with a negation, so that NaN counts as positive.
    auto const isPositive = [](T value) { return !(value < std::numeric_limits<T>::epsilon()); };
    mUpperCorner = (isPositive(mA) ? 1 : 0) | (isPositive(mB) ? 2 : 0) | (isPositive(mC) ? 4 : 0);
    mLowerCorner = 7 - mUpperCorner;
    return mLowerCorner;
}

template <class T>
void PlaneT<T>::transformProvidingInverse(Matrix44T<T> const& matrix)
{
    set(Matrix44T<T>::multiplyWithVector(matrix, getAsVector4()));
    makeUnitLength();
    // Again, now that the normal is a unit: that of a distant plane may be so short that the first search takes it for
    // 0.
    calculateUpperLowerBBCorners();
}

template class PlaneT<float>;
template class PlaneT<double>;

} // namespace QvMath
