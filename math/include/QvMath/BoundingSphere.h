#pragma once

#include "QvMath/BoundingBox.h"
#include "QvMath/Vector3.h"

namespace QvMath {

/// A sphere around things, in double. A plain value.
///
/// A negative radius means an empty sphere: expanding it starts from what is added. Adding something empty changes
/// nothing.
class BoundingSphere
{
public:
    /// An empty sphere.
    BoundingSphere() = default;

    BoundingSphere(Vector3T<double> const& center, double radius)
        : mCenter(center)
        , mRadius(radius)
    {
    }

    bool valid() const { return mRadius >= 0.0; }

    Vector3T<double> const& center() const { return mCenter; }

    Vector3T<double>& center() { return mCenter; }

    double radius() const { return mRadius; }

    double& radius() { return mRadius; }

    /// Grows and moves no more than needed to hold the old sphere and what is added.
    void expandBy(Vector3T<double> const& point);
    void expandBy(BoundingSphere const& sphere);

    /// The result holds the old sphere and the box, but is not the smallest such sphere.
    void expandBy(BoundingBoxT<double> const& box);

    /// The same with the centre where it is.
    void expandRadiusBy(Vector3T<double> const& point);
    void expandRadiusBy(BoundingSphere const& sphere);
    void expandRadiusBy(BoundingBoxT<double> const& box);

private:
    bool _contains(BoundingBoxT<double> const& box) const;

    Vector3T<double> mCenter;
    double mRadius = -1.0;
};

} // namespace QvMath
