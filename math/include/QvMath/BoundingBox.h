#pragma once

#include "QvMath/Matrix44.h"
#include "QvMath/Vector3.h"

namespace QvMath {

class BoundingSphere;

/// An axis-aligned box between a minimum and a maximum corner. A plain value.
///
/// A box is valid when its maximum is not below its minimum on any axis. The empty box lies between the largest and the
/// smallest finite value, so that a box expanded by a point is that point.
template <class T>
class BoundingBoxT
{
public:
    BoundingBoxT() { init(); }

    BoundingBoxT(T xMin, T yMin, T zMin, T xMax, T yMax, T zMax) { set(xMin, yMin, zMin, xMax, yMax, zMax); }

    BoundingBoxT(Vector3T<T> const& min, Vector3T<T> const& max) { set(min, max); }

    /// Makes the box empty.
    void init();

    void set(T xMin, T yMin, T zMin, T xMax, T yMax, T zMax)
    {
        mMin.set(xMin, yMin, zMin);
        mMax.set(xMax, yMax, zMax);
    }

    void set(Vector3T<T> const& min, Vector3T<T> const& max)
    {
        mMin = min;
        mMax = max;
    }

    bool valid() const { return mMax.x() >= mMin.x() && mMax.y() >= mMin.y() && mMax.z() >= mMin.z(); }

    Vector3T<T> center() const { return (mMin + mMax) * T(0.5); }

    /// The squared length of half the diagonal.
    T radius2() const { return getBBSize().normSquare() * T(0.25); }

    /// The length of half the diagonal.
    T radius() const;

    /// Corners 0 to 7: bit 0 of the number picks the maximum of x, bit 1 that of y, bit 2 that of z.
    Vector3T<T> corner(unsigned c) const
    {
        return {c & 1 ? mMax.x() : mMin.x(), c & 2 ? mMax.y() : mMin.y(), c & 4 ? mMax.z() : mMin.z()};
    }

    Vector3T<T> getBBSize() const { return mMax - mMin; }

    T xMin() const { return mMin.x(); }

    T yMin() const { return mMin.y(); }

    T zMin() const { return mMin.z(); }

    T xMax() const { return mMax.x(); }

    T yMax() const { return mMax.y(); }

    T zMax() const { return mMax.z(); }

    T& xMin() { return mMin.x(); }

    T& yMin() { return mMin.y(); }

    T& zMin() { return mMin.z(); }

    T& xMax() { return mMax.x(); }

    T& yMax() { return mMax.y(); }

    T& zMax() { return mMax.z(); }

    Vector3T<T> const& getMin() const { return mMin; }

    Vector3T<T> const& getMax() const { return mMax; }

    Vector3T<T>& getMin() { return mMin; }

    Vector3T<T>& getMax() { return mMax; }

    void expandBy(T x, T y, T z);

    /// Takes the sphere's extent as it stands, also that of an empty sphere.
    void expandBy(BoundingSphere const& sphere);

    BoundingBoxT& operator+=(BoundingSphere const& sphere)
    {
        expandBy(sphere);
        return *this;
    }

    BoundingBoxT operator+(BoundingSphere const& sphere) const { return BoundingBoxT(*this) += sphere; }

    /// The smallest box around both.
    BoundingBoxT& operator+=(BoundingBoxT const& box);

    BoundingBoxT operator+(BoundingBoxT const& box) const { return BoundingBoxT(*this) += box; }

    /// The box that both share; not valid when they share none.
    BoundingBoxT intersect(BoundingBoxT const& box) const;

    /// Boxes that only touch intersect.
    bool intersects(BoundingBoxT const& box) const { return intersect(box).valid(); }

    bool contains(Vector3T<T> const& point) const
    {
        return isBetween(point.x(), mMin.x(), mMax.x()) && isBetween(point.y(), mMin.y(), mMax.y()) &&
               isBetween(point.z(), mMin.z(), mMax.z());
    }

    /// Whether the whole line, behind the origin too, passes through the inside of the box. Without a direction: whether
    /// the origin lies inside.
    bool intersect(Vector3T<T> const& origin, Vector3T<T> const& direction) const;

    /// The box around this one as the matrix moves it. A box that is not valid stays as it is.
    void transform(Matrix44T<T> const& matrix);

    /// The same by the inverse of a rigid transform.
    void inverseTransform(Matrix44T<T> const& matrix);

    static bool isBetween(T value, T low, T high) { return value >= low && high >= value; }

private:
    Vector3T<T> mMin;
    Vector3T<T> mMax;
};

extern template class BoundingBoxT<float>;
extern template class BoundingBoxT<double>;

} // namespace QvMath
