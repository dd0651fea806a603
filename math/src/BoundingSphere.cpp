/*
 * Enlarges a sphere to take in points, other spheres and boxes, in two ways: expandBy() may move
 * the centre to keep the radius small, expandRadiusBy() leaves a valid sphere's centre alone.
 * Points go in as spheres of radius 0, invalid arguments change nothing, and an invalid sphere
 * takes over the argument or, for a box, the sphere around it.
 */
#include "QvMath/BoundingSphere.h"

#include <algorithm>

namespace QvMath {

namespace {

constexpr unsigned kCorners = 8;

} // namespace

void BoundingSphere::expandBy(Vector3T<double> const& point)
{
    expandBy(BoundingSphere(point, 0.0));
}

void BoundingSphere::expandBy(BoundingSphere const& sphere)
{
    if (!sphere.valid()) {
        return;
    }

    double const apart = Vector3T<double>::distance(mCenter, sphere.mCenter);
    if (!valid() || sphere.mRadius >= mRadius + apart) {
        *this = sphere;
    } else if (mRadius < sphere.mRadius + apart) {
        // Two radii of 1 with centres 4 apart give a radius of 3, and the centre moves by 2.
        // Spheres that share a centre end in the cases before, so apart is not 0 in the division.
        double const radius = (sphere.mRadius + mRadius + apart) * 0.5;
        mCenter += (sphere.mCenter - mCenter) * ((radius - mRadius) / apart);
        mRadius = radius;
    }
}

void BoundingSphere::expandBy(BoundingBoxT<double> const& box)
{
    if (!box.valid() || (valid() && _contains(box))) {
        return;
    }
    if (!valid()) {
        *this = BoundingSphere(box.center(), box.radius());
        return;
    }

    // Add the far side of the sphere, as seen from each corner, to the box, and put a sphere around that.
    BoundingBoxT<double> around = box;
    for (unsigned c = 0; c < kCorners; ++c) {
        Vector3T<double> towards = box.corner(c) - mCenter;
        // A corner at the centre stays a zero vector, and its far side is then the centre itself.
        towards.normalize();
        Vector3T<double> const farSide = mCenter - towards * mRadius;
        around.expandBy(farSide.x(), farSide.y(), farSide.z());
    }

    // Eight points do not stand for the whole sphere: without the last step the result could be smaller than before.
    BoundingSphere const before = *this;
    *this = BoundingSphere(around.center(), around.radius());
    expandBy(before);
}

void BoundingSphere::expandRadiusBy(Vector3T<double> const& point)
{
    expandRadiusBy(BoundingSphere(point, 0.0));
}

void BoundingSphere::expandRadiusBy(BoundingSphere const& sphere)
{
    if (!sphere.valid()) {
        return;
    }
    if (valid()) {
        // Radii of 1 with centres 4 apart give 5 here, as the centre stays.
        mRadius = std::max(mRadius, Vector3T<double>::distance(mCenter, sphere.mCenter) + sphere.mRadius);
    } else {
        *this = sphere;
    }
}

void BoundingSphere::expandRadiusBy(BoundingBoxT<double> const& box)
{
    if (!box.valid()) {
        return;
    }
    if (!valid()) {
        *this = BoundingSphere(box.center(), box.radius());
        return;
    }
    // The point of a box farthest from any centre is a corner, so the corners suffice.
    for (unsigned c = 0; c < kCorners; ++c) {
        expandRadiusBy(box.corner(c));
    }
}

bool BoundingSphere::_contains(BoundingBoxT<double> const& box) const
{
    for (unsigned c = 0; c < kCorners; ++c) {
        if (Vector3T<double>::distance(mCenter, box.corner(c)) > mRadius) {
            return false;
        }
    }
    return true;
}

} // namespace QvMath
