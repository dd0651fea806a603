/*
 * Keeps a set of planes and tests boxes against it, remembering in bit masks which planes still
 * matter. A test reads the mask on top of the stack and leaves a reduced one in mResultMask.
 * Changing the set of planes starts the masks afresh, while transforming the planes leaves the
 * masks alone.
 */
#include "QvMath/Polytope.h"

namespace QvMath {

namespace {

constexpr std::size_t kMaskBits = 32;

} // namespace

void Polytope::set(Planes const& planes)
{
    mPlanes = planes;
    for (PlaneT<double>& plane : mPlanes) {
        plane.calculateUpperLowerBBCorners();
    }
    setupMask();
}

void Polytope::add(PlaneT<double> const& plane)
{
    mPlanes.push_back(plane);
    setupMask();
}

void Polytope::clear()
{
    mPlanes.clear();
    setupMask();
}

// The planes face inwards: for x from 2 to 5 they give x - 2 and 5 - x, both positive inside.
void Polytope::setToBoundingBox(BoundingBoxT<double> const& box)
{
    set({{1, 0, 0, -box.xMin()}, {-1, 0, 0, box.xMax()}, {0, 1, 0, -box.yMin()}, {0, -1, 0, box.yMax()},
        {0, 0, 1, -box.zMin()}, {0, 0, -1, box.zMax()}});
}

void Polytope::setupMask()
{
    // One bit for each plane: 6 planes give 63. From 32 on, the shift would exceed the type's
    // width, so all bits are set directly.
    mResultMask = mPlanes.size() < kMaskBits ? (std::uint32_t(1) << mPlanes.size()) - 1 : ~std::uint32_t(0);
    mMaskStack.assign(1, mResultMask);
}

void Polytope::popCurrentMask()
{
    // The bottom mask stays, because contains reads the top without asking whether there is one.
    if (mMaskStack.size() > 1) {
        mMaskStack.pop_back();
    }
}

bool Polytope::contains(BoundingBoxT<double> const& box)
{
    std::uint32_t const toTest = mMaskStack.back();
    if (toTest == 0) {
        return true;
    }

    mResultMask = toTest;
    for (std::size_t i = 0; i < mPlanes.size() && i < kMaskBits; ++i) {
        std::uint32_t const bit = std::uint32_t(1) << i;
        if (!(toTest & bit)) {
            continue;
        }
        int const side = mPlanes[i].intersect(box);
        if (side < 0) {
            return false;
        }
        if (side > 0) {
            // A box wholly on the inner side of a plane needs no further test against it, nor does
            // anything within that box. A true result therefore includes boxes that planes still
            // cut.
            mResultMask &= ~bit;
        }
    }
    return true;
}

void Polytope::transform(Matrix44T<double> const& matrix)
{
    // Planes move by the transposed inverse: p·x stays the same for every point x that moves along.
    transformProvidingInverse(matrix.inverse_orthogonal().transpose());
}

void Polytope::transformProvidingInverse(Matrix44T<double> const& matrix)
{
    for (PlaneT<double>& plane : mPlanes) {
        plane.transformProvidingInverse(matrix);
    }
}

} // namespace QvMath
