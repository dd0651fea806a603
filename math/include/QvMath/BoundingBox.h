#pragma once

#include "QvMath/Matrix44.h"
#include "QvMath/Vector3.h"

#include <algorithm>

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
        mEnds[0].set(xMin, yMin, zMin);
        mEnds[1].set(xMax, yMax, zMax);
    }

    void set(Vector3T<T> const& min, Vector3T<T> const& max)
    {
        mEnds[0] = min;
        mEnds[1] = max;
    }

    bool valid() const
    {
        return getMax().x() >= getMin().x() && getMax().y() >= getMin().y() && getMax().z() >= getMin().z();
    }

    Vector3T<T> center() const { return (getMin() + getMax()) * T(0.5); }

    /// The squared length of half the diagonal.
    T radius2() const { return getBBSize().normSquare() * T(0.25); }

    /// The length of half the diagonal.
    T radius() const;

    /// Corners 0 to 7: bit 0 of the number picks the maximum of x, bit 1 that of y, bit 2 that of z.
    Vector3T<T> corner(unsigned c) const { return {mEnds[c & 1].x(), mEnds[c >> 1 & 1].y(), mEnds[c >> 2 & 1].z()}; }

    Vector3T<T> getBBSize() const { return getMax() - getMin(); }

    T xMin() const { return getMin().x(); }

    T yMin() const { return getMin().y(); }

    T zMin() const { return getMin().z(); }

    T xMax() const { return getMax().x(); }

    T yMax() const { return getMax().y(); }

    T zMax() const { return getMax().z(); }

    T& xMin() { return getMin().x(); }

    T& yMin() { return getMin().y(); }

    T& zMin() { return getMin().z(); }

    T& xMax() { return getMax().x(); }

    T& yMax() { return getMax().y(); }

    T& zMax() { return getMax().z(); }

    Vector3T<T> const& getMin() const { return mEnds[0]; }

    Vector3T<T> const& getMax() const { return mEnds[1]; }

    Vector3T<T>& getMin() { return mEnds[0]; }

    Vector3T<T>& getMax() { return mEnds[1]; }

    void expandBy(T x, T y, T z) { *this += BoundingBoxT(x, y, z, x, y, z); }

    /// Takes the sphere's extent as it stands, also that of an empty sphere.
    void expandBy(BoundingSphere const& sphere);

    BoundingBoxT& operator+=(BoundingSphere const& sphere)
    {
        expandBy(sphere);
        return *this;
    }

    BoundingBoxT operator+(BoundingSphere const& sphere) const { return BoundingBoxT(*this) += sphere; }

    /// The smallest box around both.
    BoundingBoxT& operator+=(BoundingBoxT const& box)
    {
        set(_lower(getMin(), box.getMin()), _upper(getMax(), box.getMax()));
        return *this;
    }

    BoundingBoxT operator+(BoundingBoxT const& box) const { return BoundingBoxT(*this) += box; }

    /// The box that both share; not valid when they share none.
    BoundingBoxT intersect(BoundingBoxT const& box) const
    {
        return {_upper(getMin(), box.getMin()), _lower(getMax(), box.getMax())};
    }

    /// Boxes that only touch intersect.
    bool intersects(BoundingBoxT const& box) const { return intersect(box).valid(); }

    bool contains(Vector3T<T> const& point) const
    {
        return isBetween(point.x(), getMin().x(), getMax().x()) && isBetween(point.y(), getMin().y(), getMax().y()) &&
               isBetween(point.z(), getMin().z(), getMax().z());
    }

    /// Whether the whole line, behind the origin too, passes through the inside of the box. Without a direction:
    /// whether the origin lies inside. No line hits a box that is not valid.
    bool intersect(Vector3T<T> const& origin, Vector3T<T> const& direction) const;

    /// The box around this one as the matrix moves it. A box that is not valid stays as it is.
    void transform(Matrix44T<T> const& matrix);

    /// The same by the inverse of a rigid transform.
    void inverseTransform(Matrix44T<T> const& matrix);

    static bool isBetween(T value, T low, T high) { return value >= low && high >= value; }

private:
    static Vector3T<T> _lower(Vector3T<T> const& a, Vector3T<T> const& b)
    {
        return {std::min(a.x(), b.x()), std::min(a.y(), b.y()), std::min(a.z(), b.z())};
    }

    static Vector3T<T> _upper(Vector3T<T> const& a, Vector3T<T> const& b)
    {
        return {std::max(a.x(), b.x()), std::max(a.y(), b.y()), std::max(a.z(), b.z())};
    }

    Vector3T<T> mEnds[2]; ///< the minimum and the maximum, by number for corner()
};

extern template class BoundingBoxT<float>;
extern template class BoundingBoxT<double>;

} // namespace QvMath
