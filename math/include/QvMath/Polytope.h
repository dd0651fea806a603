#pragma once

#include "QvMath/Plane.h"

#include <cstdint>
#include <vector>

namespace QvMath {

/// A convex region: what lies inside all of its planes, for culling. A plain value.
///
/// Nested volumes are tested from the outside in, and skip the planes that a volume around them lies inside of:
///
///     if (polytope.contains(parent)) {
///         polytope.pushCurrentMask();
///         ... polytope.contains(child) ...
///         polytope.popCurrentMask();
///     }
///
/// Only the first 32 planes are tested.
class Polytope
{
public:
    using Planes = std::vector<PlaneT<double>>;

    /// Without planes: everything is inside.
    Polytope() { setupMask(); }

    explicit Polytope(Planes const& planes) { set(planes); }

    void set(Planes const& planes);
    void add(PlaneT<double> const& plane);
    void clear();

    /// Six planes whose inside is the box.
    void setToBoundingBox(BoundingBoxT<double> const& box);

    Planes const& getPlanes() const { return mPlanes; }

    /// Starts anew: all planes are to be tested and nothing is pushed. Every change of the planes does it.
    void setupMask();

    void pushCurrentMask() { mMaskStack.push_back(mResultMask); }

    /// Undoes pushCurrentMask(); without one before it, does nothing.
    void popCurrentMask();

    /// After contains() was true: the planes, bit i for plane i, that the box lies across. After false without meaning.
    std::uint32_t getResultMask() const { return mResultMask; }

    /// In spite of the name also true for a box that lies only partly inside. False when the box is wholly outside of
    /// one plane.
    bool contains(BoundingBoxT<double> const& box);

    /// Moves the region by a rigid transform.
    void transform(Matrix44T<double> const& matrix);

    /// See PlaneT::transformProvidingInverse.
    void transformProvidingInverse(Matrix44T<double> const& matrix);

private:
    std::vector<std::uint32_t> mMaskStack;
    std::uint32_t mResultMask = 0;
    Planes mPlanes;
};

} // namespace QvMath
