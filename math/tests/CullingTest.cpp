/*
 * Tests the classes that decide what a camera can see: planes sort boxes and spheres, a polytope
 * combines planes and remembers which of them still matter, and a frustum gets its planes from
 * view and projection matrices. Distances are positive on the inner side throughout. The polytope
 * tests follow the order of calls a walk through nested boxes makes: contains, push the mask, test
 * the children, pop the mask. The frustum tests use the matrices of Transformation, so they also
 * depend on its depth convention.
 */
#include "Near.h"
#include "QvMath/Frustum.h"
#include "QvMath/Plane.h"
#include "QvMath/Polytope.h"
#include "QvMath/Transformation.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

using namespace QvMath;

using Box = BoundingBoxT<double>;

template <class T>
class Plane : public testing::Test
{
};

using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Plane, Precisions);

TYPED_TEST(Plane, ComesFromPoints)
{
    using Point = Vector3T<TypeParam>;
    // The points run counter-clockwise seen from above, so the normal is +z.
    PlaneT<TypeParam> const floor(Point(0, 0, 0), Point(3, 0, 0), Point(0, 2, 0));
    EXPECT_TRUE(isNear(floor.getNormal(), {0, 0, 1}, 0));
    EXPECT_EQ(floor.distance({7, 8, 2}), 2);

    // Two arguments are a normal and a point. The normal keeps its length: (0, 6, 0) lies 1 above
    // (1, 5, 1), and times 2 that makes 2.
    PlaneT<TypeParam> const wall(Point(0, 2, 0), Point(1, 5, 1));
    EXPECT_EQ(wall.distance({0, 6, 0}), 2);

    // Points on one line span no plane, which shows as a normal of zero.
    PlaneT<TypeParam> const none(Point(0, 0, 0), Point(1, 1, 1), Point(2, 2, 2));
    EXPECT_TRUE(none.getNormal().isZero());
}

TYPED_TEST(Plane, KnowsTheCornersAlongItsNormal)
{
    TypeParam const nan = std::numeric_limits<TypeParam>::quiet_NaN();

    struct
    {
        TypeParam a, b, c;
        // The corner farthest along the normal, with bits 0, 1, 2 for x, y, z. A positive
        // component sets its bit, zero leaves it clear, and NaN in the table's last row sets it.
        unsigned upper;
    } const cases[] = {{1, -1, 0, 1}, {0, 0, 0, 0}, {-1, 2, 3, 6}, {nan, 0, -1, 1}};

    for (auto const& test : cases) {
        PlaneT<TypeParam> const plane(test.a, test.b, test.c, 0);
        EXPECT_EQ(plane.getUpperBBCorner(), test.upper);
        // The lower corner is the opposite one, so all three bits are flipped.
        EXPECT_EQ(plane.getLowerBBCorner(), 7 - test.upper);
    }
    // A plane made without arguments answers 0, unlike one made from four zeros, whose lower
    // corner is 7.
    EXPECT_EQ(PlaneT<TypeParam>().getLowerBBCorner(), 0u);
}

TYPED_TEST(Plane, SortsBoxesAndSpheres)
{
    BoundingBoxT<TypeParam> const unit(0, 0, 0, 1, 1, 1);
    // The answer is 1 for a box wholly on the positive side, -1 for the negative side and 0 for
    // one that the plane cuts.
    EXPECT_EQ(PlaneT<TypeParam>(1, 0, 0, -0.5).intersect(unit), 0);
    EXPECT_EQ(PlaneT<TypeParam>(1, 0, 0, 2).intersect(unit), 1);
    EXPECT_EQ(PlaneT<TypeParam>(1, 0, 0, -2).intersect(unit), -1);
    // Slanted: only the right corners tell.
    EXPECT_EQ(PlaneT<TypeParam>(1, -1, 1, 1.25).intersect(unit), 1);
    EXPECT_EQ(PlaneT<TypeParam>(1, -1, 1, 0.75).intersect(unit), 0);
    EXPECT_EQ(PlaneT<TypeParam>(1, -1, 1, -2.25).intersect(unit), -1);

    PlaneT<TypeParam> const plane(0, 1, 0, 0);
    EXPECT_EQ(plane.intersectBoundingSphere({0, 2, 0}, 1), 1);
    // A sphere that just touches the plane counts as cut.
    EXPECT_EQ(plane.intersectBoundingSphere({0, 1, 0}, 1), 0);
    EXPECT_EQ(plane.intersectBoundingSphere({0, -2, 0}, 1), -1);
}

TYPED_TEST(Plane, IsMultipliedAndMadeAUnit)
{
    // Rows (0 1 0 0), (-1 0 0 0), (0 0 1 0), (5 0 0 2), handed over column by column.
    Matrix44T<TypeParam> const matrix(0, -1, 0, 5, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 2);
    PlaneT<TypeParam> plane(3, 4, 0, 1);
    plane.transformProvidingInverse(matrix);
    Vector4T<TypeParam> const result = plane.getAsVector4();
    // The matrix times (3, 4, 0, 1) is (4, -3, 0, 17). Dividing all four by the normal's length 5
    // gives (0.8, -0.6, 0, 3.4).
    EXPECT_NEAR(result.x(), 0.8, kTolerance<TypeParam>);
    EXPECT_NEAR(result.y(), -0.6, kTolerance<TypeParam>);
    EXPECT_EQ(result.z(), 0);
    EXPECT_NEAR(result.w(), 3.4, 2 * kTolerance<TypeParam>);
    // The signs of the normal have changed, so the corners have to be found anew.
    EXPECT_EQ(plane.getUpperBBCorner(), 1u);
}

TEST(Polytope, HoldsWhatLiesInsideAllPlanes)
{
    Polytope polytope;
    // Without planes nothing can be outside.
    EXPECT_TRUE(polytope.contains(Box(-1e9, -1e9, -1e9, 1e9, 1e9, 1e9)));

    polytope.setToBoundingBox(Box(0, 0, 0, 1, 1, 1));
    EXPECT_TRUE(polytope.contains(Box(0.2, 0.2, 0.2, 0.8, 0.8, 0.8)));
    // The box lies inside all planes, so none is left to test for boxes nested in it.
    EXPECT_EQ(polytope.getResultMask(), 0u);
    EXPECT_FALSE(polytope.contains(Box(2, 2, 2, 3, 3, 3)));
}

TEST(Polytope, TestsNestedBoxesAgainstTheRemainingPlanesOnly)
{
    Polytope polytope;
    polytope.setToBoundingBox(Box(0, 0, 0, 1, 1, 1));
    // The box crosses x = 0 only. contains is true for it as well, since false means wholly
    // outside some plane, and bit 0 of the mask keeps that plane for the children.
    ASSERT_TRUE(polytope.contains(Box(-0.5, 0.2, 0.2, 0.5, 0.8, 0.8)));
    EXPECT_EQ(polytope.getResultMask(), 1u);

    polytope.pushCurrentMask();
    EXPECT_TRUE(polytope.contains(Box(0.1, 5, 5, 0.2, 6, 6))); // no child of the box: shows that plane 0 alone counts
    EXPECT_FALSE(polytope.contains(Box(-0.4, 0.3, 0.3, -0.1, 0.4, 0.4)));
    polytope.popCurrentMask();
    // After the pop all planes count again, and this box is beyond the upper y and z.
    EXPECT_FALSE(polytope.contains(Box(0.1, 5, 5, 0.2, 6, 6)));

    // One more than was pushed.
    polytope.popCurrentMask();
    polytope.popCurrentMask();
    EXPECT_FALSE(polytope.contains(Box(2, 2, 2, 3, 3, 3)));

    // Changed planes start anew, whatever was pushed.
    polytope.pushCurrentMask();
    polytope.setToBoundingBox(Box(5, 5, 5, 6, 6, 6));
    polytope.popCurrentMask();
    EXPECT_FALSE(polytope.contains(Box(0, 0, 0, 1, 1, 1)));
}

TEST(Polytope, TestsThirtyTwoPlanes)
{
    Polytope polytope;
    for (int i = 0; i < 31; ++i) {
        polytope.add({1, 0, 0, 100});
    }
    polytope.add({1, 0, 0, 0});
    polytope.add({0, 1, 0, 0});
    // The box lies wholly below y = 0, so a true answer shows that the 33rd plane has no effect.
    // The last check shows that the 32nd, x = 0, still has.
    EXPECT_TRUE(polytope.contains(Box(1, -3, 0, 2, -2, 1)));
    EXPECT_EQ(polytope.getResultMask(), 0u);
    EXPECT_FALSE(polytope.contains(Box(-2, -3, 0, -1, -2, 1)));
}

TEST(Polytope, MovesWithARigidTransform)
{
    Polytope polytope;
    polytope.setToBoundingBox(Box(0, 0, 0, 1, 1, 1));
    // A quarter turn about z, then 10 along x: the region lies between (9, 0, 0) and (10, 1, 1).
    polytope.transform({0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 10, 0, 0, 1});
    EXPECT_TRUE(polytope.contains(Box(9.4, 0.4, 0.4, 9.6, 0.6, 0.6)));
    EXPECT_EQ(polytope.getResultMask(), 0u);
    EXPECT_FALSE(polytope.contains(Box(10.4, 0.4, 0.4, 10.6, 0.6, 0.6)));
    // The place of the region before the move must be empty now.
    EXPECT_FALSE(polytope.contains(Box(0.4, 0.4, 0.4, 0.6, 0.6, 0.6)));
}

bool isInside(Frustum const& frustum, Vector3T<float> const& point)
{
    // The comparison is strict, so a point exactly on a plane is not inside.
    return std::ranges::all_of(
        frustum.getPlanes(), [&point](PlaneT<float> const& plane) { return plane.distance(point) > 0; });
}

TEST(Frustum, HoldsWhatAPerspectiveCameraSees)
{
    // With a field of view of 90 degrees the half width equals the depth: at z = -10 the edge is
    // at 10, between the 9.9 and 10.1 tested below.
    auto const projection = Transformation::createPerspectiveT<float>(std::numbers::pi_v<float> / 2, 1, 1, 100);
    Matrix44T<float> const identity;
    Frustum frustum;
    frustum.setToWorldSpaceFrustum(identity, projection);
    EXPECT_TRUE(isInside(frustum, {0, 0, -10}));
    EXPECT_TRUE(isInside(frustum, {9.9f, -9.9f, -10}));
    EXPECT_FALSE(isInside(frustum, {10.1f, 0, -10}));
    EXPECT_FALSE(isInside(frustum, {0, 0, -0.9f}));
    EXPECT_TRUE(isInside(frustum, {0, 0, -99}));
    EXPECT_FALSE(isInside(frustum, {0, 0, -101}));
    EXPECT_FALSE(isInside(frustum, {0, 0, 10}));
    EXPECT_NEAR(frustum.getPlanes()[4].distance({0, 0, -10}), 9, 1e-4);               // near
    // The right plane stands at 45 degrees to the axis, so the point 10 ahead is 10 / sqrt(2) from
    // it, the root of 50.
    EXPECT_NEAR(frustum.getPlanes()[1].distance({0, 0, -10}), std::sqrt(50.0), 1e-4); // right

    // The camera stands at (20, 0, 0): the world moves the other way.
    frustum.setToWorldSpaceFrustum({1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, -20, 0, 0, 1}, projection);
    EXPECT_TRUE(isInside(frustum, {20, 0, -10}));
    EXPECT_FALSE(isInside(frustum, {0, 0, -10}));
}

TEST(Frustum, HoldsWhatAnOrthographicCameraSees)
{
    Frustum frustum;
    // The volume is 4 wide and 2 high and reaches from z = -1 to z = -11; the points lie 0.1 to
    // either side of its bounds.
    frustum.setToWorldSpaceFrustum(Matrix44T<float>(), Transformation::createOrthographicT<float>(-2, 2, -1, 1, 1, 11));
    EXPECT_TRUE(isInside(frustum, {1.9f, 0.9f, -1.1f}));
    EXPECT_TRUE(isInside(frustum, {-1.9f, -0.9f, -10.9f}));
    EXPECT_FALSE(isInside(frustum, {0, 0, -0.9f}));
    EXPECT_FALSE(isInside(frustum, {0, 0, -11.1f}));
    EXPECT_FALSE(isInside(frustum, {0, 1.1f, -5}));
}

TEST(Frustum, SeesBoxesBeforeADistantFarPlane)
{
    using namespace Transformation;
    // With near at 0.1, m(2, 2) of the projection is about 1e-7, which is close to the smallest
    // step a float can take beside 1.
    float const far = 1e6f;
    float const corner = far / std::numbers::sqrt2_v<float>;
    auto const camera = createCameraLookAtT<float>({}, {1, -1, 0}, {0, 0, 1});
    Frustum frustum;
    frustum.setToWorldSpaceFrustum(camera.inverse_orthogonal(), createPerspectiveT(1.0f, 1.0f, 0.1f, far));
    // Its nearest corner lies inside, the farthest outside.
    BoundingBoxT<float> const box(corner - 20000, -corner - 25000, 0, corner + 30000, -corner + 20000, 100);
    // Along the view direction the nearest corner is 40000 / sqrt(2), about 28300, before the far
    // plane and the farthest 55000 / sqrt(2), about 38900, behind it. Plane 5 is the far plane and
    // has to cut the box.
    EXPECT_EQ(frustum.getPlanes()[5].intersect(box), 0);
}

TEST(Frustum, GivesTheSegmentBehindAPointOfTheScreen)
{
    auto const projection = Transformation::createPerspectiveT<float>(std::numbers::pi_v<float> / 2, 1, 1, 100);
    Vector3T<float> first, second;
    // Only x and y of the screen point count; the 123 in z must not change the result.
    getWorldSpaceSegment(projection.inverse(), {0, 0, 123}, first, second);
    EXPECT_TRUE(isNear(first, {0, 0, -1}, 1e-5));
    EXPECT_TRUE(isNear(second, {0, 0, -100}, 1e-2));

    getWorldSpaceSegment(projection.inverse(), {0.5f, -1, 0}, first, second);
    EXPECT_TRUE(isNear(first, {0.5f, -1, -1}, 1e-5));
    // At the far plane the window is 100 times as large as at the near plane, so (0.5, -1) becomes
    // (50, -100).
    EXPECT_TRUE(isNear(second, {50, -100, -100}, 1e-2));
}

} // namespace
