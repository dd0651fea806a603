#pragma once

#include "QvMath/BoundingBox.h"
#include "QvMath/Matrix44.h"
#include "QvMath/Vector3.h"
#include "QvMath/Vector4.h"

#include <cstdint>

namespace QvMath {

/// The plane a·x + b·y + c·z + d = 0. The side where the sum is positive, towards the normal (a, b, c), is the inside.
/// A plain value.
///
/// It remembers which corners of a box lie furthest along and against its normal, so that a box takes two tests at
/// most.
template <class T>
class PlaneT
{
public:
    /// All zero.
    PlaneT() = default;

    PlaneT(T a, T b, T c, T d) { set(a, b, c, d); }

    explicit PlaneT(Vector4T<T> const& coefficients) { set(coefficients); }

    PlaneT(PlaneT const& other) { set(other.mA, other.mB, other.mC, other.mD); }

    PlaneT& operator=(PlaneT const& other) = default;

    PlaneT(Vector3T<T> const& normal, Vector3T<T> const& point) { _set(normal, point); }

    /// Counter-clockwise points as seen from the inside. Points on one line give a zero normal.
    PlaneT(Vector3T<T> const& p0, Vector3T<T> const& p1, Vector3T<T> const& p2);

    void set(T a, T b, T c, T d)
    {
        mA = a;
        mB = b;
        mC = c;
        mD = d;
        calculateUpperLowerBBCorners();
    }

    void set(Vector4T<T> const& coefficients)
    {
        set(coefficients.x(), coefficients.y(), coefficients.z(), coefficients.w());
    }

    Vector4T<T> getAsVector4() const { return {mA, mB, mC, mD}; }

    Vector3T<T> getNormal() const { return {mA, mB, mC}; }

    /// Positive inside. In units of the normal's length.
    T distance(Vector3T<T> const& point) const { return mA * point.x() + mB * point.y() + mC * point.z() + mD; }

    /// 1 wholly inside, -1 wholly outside, 0 across the plane.
    int intersectBoundingSphere(Vector3T<T> const& center, T radius) const
    {
        T const centerDistance = distance(center);
        if (centerDistance > radius) {
            return 1;
        }
        return centerDistance < -radius ? -1 : 0;
    }

    int intersect(BoundingBoxT<T> const& box) const
    {
        if (distance(box.corner(mLowerCorner)) > 0) {
            return 1;
        }
        return distance(box.corner(mUpperCorner)) < 0 ? -1 : 0;
    }

    /// Makes distance() a true distance. The normal must not be zero.
    void makeUnitLength();

    /// Finds the corners again and answers the lower one. set() does it.
    unsigned calculateUpperLowerBBCorners();

    /// The numbers (see BoundingBoxT::corner) of the corners furthest along and against the normal.
    unsigned getUpperBBCorner() const { return mUpperCorner; }

    unsigned getLowerBBCorner() const { return mLowerCorner; }

    /// Multiplies the coefficients, as a column, by the matrix, and makes the normal a unit. To move a plane by M give
    /// the transposed inverse of M.
    void transformProvidingInverse(Matrix44T<T> const& matrix);

    /// The same as transformProvidingInverse(): in spite of the name the matrix is the transposed inverse of the
    /// movement.
    void transform(Matrix44T<T> const& matrix) { transformProvidingInverse(matrix); }

private:
    void _set(Vector3T<T> const& normal, Vector3T<T> const& point);

    T mA = 0;
    T mB = 0;
    T mC = 0;
    T mD = 0;
    std::uint32_t mUpperCorner = 0;
    std::uint32_t mLowerCorner = 0;
};

extern template class PlaneT<float>;
extern template class PlaneT<double>;

} // namespace QvMath
