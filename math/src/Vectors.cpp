/*
 * Holds the longer methods of Vector3T, which snap a vector to an axis and find directions across
 * or normal to a plane, and instantiates the vector templates for float and double.
 */
#include "QvMath/Vector2.h"
#include "QvMath/Vector3.h"
#include "QvMath/Vector4.h"

namespace QvMath {

// On false the vector is unchanged: (0, 0.999, 0) with tolerance 0.01 becomes (0, 1, 0).
template <class T>
bool Vector3T<T>::makeCleanBase(T tolerance)
{
    int const main = maxComponentIndex();
    T const length = (*this)[main];
    if (std::abs(std::abs(length) - 1) > tolerance || std::abs((*this)[(main + 1) % 3]) > tolerance ||
        std::abs((*this)[(main + 2) % 3]) > tolerance) {
        return false;
    }
    *this = kZero;
    (*this)[main] = length > 0 ? 1 : -1;
    return true;
}

template <class T>
void Vector3T<T>::planeSpace(Vector3T& p, Vector3T& q) const
{
    // The copy lets p or q be this vector itself.
    Vector3T const n = *this;
    // Dividing by the larger part avoids a length near zero. q has unit length only if n has.
    if (std::abs(n.x()) + std::abs(n.z()) > std::abs(n.y())) {
        T const k = T(1) / std::sqrt(n.z() * n.z() + n.x() * n.x());
        p = Vector3T(n.z() * k, 0, -n.x() * k);
    } else {
        T const k = T(1) / std::sqrt(n.z() * n.z() + n.y() * n.y());
        p = Vector3T(0, -n.z() * k, n.y() * k);
    }
    q = n.cross(p);
}

template <class T>
bool Vector3T<T>::planeNormal(Vector3T const& a, Vector3T const& b, Vector3T const& c, Vector3T& normal)
{
    normal = (b - a).cross(c - b);
    T length;
    return normal.normalize(1e-4f, &length);
}

template class Vector2T<float>;
template class Vector2T<double>;
template class Vector3T<float>;
template class Vector3T<double>;
template class Vector4T<float>;
template class Vector4T<double>;

} // namespace QvMath
