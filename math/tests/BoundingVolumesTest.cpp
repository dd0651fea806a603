/*
 * Tests how boxes and spheres grow, meet, move and are hit by lines. The box tests run in float
 * and double on a shared unit box, the sphere tests in double. Many expected values are exact in
 * binary, so they are compared with tolerance 0; where roots or rotations come in, a small
 * tolerance is given. Tables of cases cover the border situations, and a run over random boxes
 * checks that a grown sphere really contains what it should.
 */
#include "Near.h"
#include "QvMath/BoundingBox.h"
#include "QvMath/BoundingSphere.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using namespace QvMath;

using Vector = Vector3T<double>;
using Box = BoundingBoxT<double>;

// The unit box is const, so tests that change a box work on a copy.
template <class T>
class BoundingBox : public testing::Test
{
public:
    BoundingBoxT<T> const unit{0, 0, 0, 1, 1, 1};

    /// 45 degrees about z, then 10 along x.
    static Matrix44T<T> turnAndMove()
    {
        // Values go column by column: x turns to (s, s, 0), y to (-s, s, 0), and the last four are
        // the translation.
        T const s = std::sqrt(T(0.5));
        return {s, s, 0, 0, -s, s, 0, 0, 0, 0, 1, 0, 10, 0, 0, 1};
    }
};

using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(BoundingBox, Precisions);

TYPED_TEST(BoundingBox, StartsEmptyAndTakesThePointsGiven)
{
    BoundingBoxT<TypeParam> box;
    EXPECT_FALSE(box.valid());
    box.expandBy(1, 2, 3);
    EXPECT_TRUE(box.valid());
    EXPECT_TRUE(box.getMin() == box.getMax());
    box.expandBy(-1, 4, 3);
    EXPECT_TRUE(isNear(box.getMin(), {-1, 2, 3}, 0));
    EXPECT_TRUE(isNear(box.getMax(), {1, 4, 3}, 0));
    EXPECT_TRUE(isNear(box.center(), {0, 3, 3}, 0));
    // The squared half diagonal: the extents are 2, 2 and 0, so 1 + 1 + 0.
    EXPECT_EQ(box.radius2(), 2);
    // The bits of the index choose the upper bound: bit 0 for x, bit 1 for y, bit 2 for z. So 6
    // takes the lower x and the upper y and z.
    EXPECT_TRUE(isNear(box.corner(1), {1, 2, 3}, 0));
    EXPECT_TRUE(isNear(box.corner(6), {-1, 4, 3}, 0));

    box.xMax() = std::numeric_limits<TypeParam>::quiet_NaN();
    EXPECT_FALSE(box.valid());
}

TYPED_TEST(BoundingBox, MeetsOtherBoxesAndPoints)
{
    // Shares only the face x = 1 with the unit box, which counts as meeting.
    BoundingBoxT<TypeParam> const touching(1, 0, 0, 2, 1, 1);
    BoundingBoxT<TypeParam> const apart(0, 0, 1.5, 1, 1, 2);

    EXPECT_TRUE(this->unit.intersects(touching));
    EXPECT_FALSE(this->unit.intersects(apart));
    // The common z range would go from 1.5 down to 1, and such a reversed box is not valid.
    EXPECT_FALSE(this->unit.intersect(apart).valid());
    auto const shared = this->unit.intersect(BoundingBoxT<TypeParam>(0.5, -1, 0.25, 3, 0.5, 0.75));
    EXPECT_TRUE(isNear(shared.getMin(), {0.5, 0, 0.25}, 0));
    EXPECT_TRUE(isNear(shared.getMax(), {1, 0.5, 0.75}, 0));
    auto const both = this->unit + apart;
    EXPECT_TRUE(isNear(both.getMin(), {0, 0, 0}, 0));
    EXPECT_TRUE(isNear(both.getMax(), {1, 1, 2}, 0));

    EXPECT_TRUE(this->unit.contains({1, 0, 0.5}));
    EXPECT_FALSE(this->unit.contains({0.5, 0.5, -0.001}));
}

TYPED_TEST(BoundingBox, IsHitByWholeLines)
{
    // A line reaches both ways from its origin. A direction of zero leaves only the point, which
    // has to lie strictly inside.
    struct
    {
        Vector3T<TypeParam> origin, direction;
        bool hit;
    } const cases[] = {
        {{-5, 0.5, 0.5}, {1, 0, 0}, true},
        {{5, 0.5, 0.5}, {1, 0, 0}, true}, // the box lies behind
        {{-5, 1.5, 0.5}, {1, 0, 0}, false},
        {{-1, -1, -1}, {2, 2, 2}, true},
        {{-1, 0.5, 0.5}, {1, 1, 0}, false}, // runs past an edge
        {{-1, 0.5, 0.5}, {4, -1, 0}, true},
        {{0.5, 0.5, 0.5}, {0, 0, 0}, true},
        {{0.5, 1, 0.5}, {0, 0, 0}, false}, // on the border
        {{0.5, 1.25, 0.5}, {0, 0, 0}, false},
    };

    for (auto const& test : cases) {
        // The values printed tell which row of the table failed.
        EXPECT_EQ(this->unit.intersect(test.origin, test.direction), test.hit)
            << test.origin.x() << " " << test.direction.x() << " " << test.direction.y();
    }
}

TYPED_TEST(BoundingBox, IsHitByNoLineWithoutABoxOrALine)
{
    using Point = Vector3T<TypeParam>;
    // Comparisons with NaN are false, so a test that looks only for reasons to reject a line would
    // report a hit.
    TypeParam const nan = std::numeric_limits<TypeParam>::quiet_NaN();
    EXPECT_FALSE(BoundingBoxT<TypeParam>().intersect(Point(0, 0, 0), Point(1, 0, 0)));
    // What two boxes with a gap between them share.
    auto const gap = this->unit.intersect(BoundingBoxT<TypeParam>(3, 0, 0, 4, 1, 1));
    // The shared box has x from 3 down to 1, and the line at x = 2 runs right between these
    // reversed bounds.
    EXPECT_FALSE(gap.intersect(Point(2, -5, 0.5), Point(0, 1, 0)));
    EXPECT_FALSE(this->unit.intersect(Point(0.5, nan, 0.5), Point(1, 0, 0)));
    EXPECT_FALSE(this->unit.intersect(Point(0.5, 0.5, 0.5), Point(1, 0, nan)));
}

TYPED_TEST(BoundingBox, MovesWithAMatrix)
{
    double const s = std::sqrt(0.5);
    double const tolerance = 10 * kTolerance<TypeParam>;
    auto const at = [](double x, double y, double z) {
        return Vector3T<TypeParam>(TypeParam(x), TypeParam(y), TypeParam(z));
    };

    auto box = this->unit;
    box.transform(this->turnAndMove());
    // A point (x, y) goes to (10 + s * (x - y), s * (x + y)), so the corners (0, 1) and (1, 0) set
    // the x range and (0, 0) and (1, 1) the y range.
    EXPECT_TRUE(isNear(box.getMin(), at(10 - s, 0, 0), tolerance));
    EXPECT_TRUE(isNear(box.getMax(), at(10 + s, 2 * s, 1), tolerance));

    box = this->unit;
    box.inverseTransform(this->turnAndMove());
    // Here 10 is taken off first and the turn undone after: (x, y) goes to (s * (x - 10 + y), s *
    // (10 - x + y)). Corner (0, 0) gives -10 * s and corner (1, 1) gives -8 * s for x.
    EXPECT_TRUE(isNear(box.getMin(), at(-10 * s, 9 * s, 0), tolerance));
    EXPECT_TRUE(isNear(box.getMax(), at(-8 * s, 11 * s, 1), tolerance));

    BoundingBoxT<TypeParam> empty;
    empty.transform(this->turnAndMove());
    // An empty box has no corners to move and has to stay as it was constructed.
    EXPECT_TRUE(empty.getMin() == BoundingBoxT<TypeParam>().getMin());
}

TYPED_TEST(BoundingBox, TakesTheExtentOfSpheres)
{
    // The sphere spans 0.25 to 1.75 in x, -0.25 to 1.25 in y and -0.75 to 0.75 in z; the upper z
    // of 1 comes from the box.
    auto const box = this->unit + BoundingSphere({1, 0.5, 0}, 0.75);
    EXPECT_TRUE(isNear(box.getMin(), {0, -0.25, -0.75}, 0));
    EXPECT_TRUE(isNear(box.getMax(), {1.75, 1.25, 1}, 0));
}

TEST(BoundingSphere, StartsFromWhatIsAdded)
{
    // A negative radius marks an empty sphere. Its center must not count: the first point added
    // replaces (7, 7, 7).
    BoundingSphere sphere({7, 7, 7}, -1);
    sphere.expandBy(Box());
    sphere.expandBy(BoundingSphere());
    EXPECT_EQ(sphere.radius(), -1);

    sphere.expandBy(Vector(1, 1, 1));
    EXPECT_EQ(sphere.radius(), 0);
    EXPECT_TRUE(isNear(sphere.center(), {1, 1, 1}, 0));

    BoundingSphere aroundBox;
    aroundBox.expandRadiusBy(Box(0, 0, 0, 2, 4, 4));
    // An empty sphere takes the center of the box even from expandRadiusBy. The half extents 1, 2,
    // 2 give the radius 3.
    EXPECT_EQ(aroundBox.radius(), 3);
    EXPECT_TRUE(isNear(aroundBox.center(), {1, 2, 2}, 0));
}

TEST(BoundingSphere, GrowsNoMoreThanNeeded)
{
    struct
    {
        // In the first row the spheres reach from -1 to 4 along x, hence center 1.5 and radius
        // 2.5. In the last two, one sphere already holds the other and is the result.
        BoundingSphere sphere, added, expected;
    } const cases[] = {
        {{{0, 0, 0}, 1}, {{3, 0, 0}, 1}, {{1.5, 0, 0}, 2.5}},
        {{{0, 0, 0}, 1}, {{0, 5, 0}, 0}, {{0, 2, 0}, 3}},
        {{{0, 0, 0}, 1}, {{0.5, 0, 0}, 0.5}, {{0, 0, 0}, 1}},
        {{{0, 0, 0}, 1}, {{0.5, 0, 0}, 2}, {{0.5, 0, 0}, 2}},
    };

    for (auto const& test : cases) {
        BoundingSphere sphere = test.sphere;
        sphere.expandBy(test.added);
        EXPECT_TRUE(isNear(sphere.center(), test.expected.center(), 1e-14));
        EXPECT_NEAR(sphere.radius(), test.expected.radius(), 1e-14);
    }

    // expandRadiusBy never moves the center of a sphere that is not empty. The second sphere is 5
    // away with radius 2, which makes 7; the farthest corner (2, 4, 8) is the root of 84 away.
    BoundingSphere fixed({0, 0, 0}, 1);
    fixed.expandRadiusBy(Vector(0.5, 0, 0));
    EXPECT_EQ(fixed.radius(), 1);
    fixed.expandRadiusBy(BoundingSphere({3, 4, 0}, 2));
    EXPECT_EQ(fixed.radius(), 7);
    fixed.expandRadiusBy(Box(0, 0, 0, 2, 4, 8));
    EXPECT_NEAR(fixed.radius(), 9.16515138991168, 1e-13);
    EXPECT_TRUE(isNear(fixed.center(), {0, 0, 0}, 0));
}

TEST(BoundingSphere, HoldsTheOldSphereAndTheBox)
{
    BoundingSphere large({0, 0, 0}, 10);
    large.expandBy(Box(1, 1, 1, 2, 2, 2));
    EXPECT_EQ(large.radius(), 10);

    // The fixed seed makes a failure repeatable with the same build.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> place(-5, 5), size(0, 4);
    for (int i = 0; i < 1000; ++i) {
        BoundingSphere const before({place(random), place(random), place(random)}, size(random));
        Vector const min(place(random), place(random), place(random));
        Box const box(min, min + Vector(size(random), size(random), size(random)));
        BoundingSphere after = before;
        after.expandBy(box);
        // A sphere holds another if its radius is at least the other radius plus the distance of
        // the centers. The small addend allows for rounding.
        ASSERT_GE(after.radius() + 1e-12, before.radius() + Vector::distance(after.center(), before.center()));
        for (unsigned c = 0; c < 8; ++c) {
            ASSERT_GE(after.radius() + 1e-12, Vector::distance(after.center(), box.corner(c)));
        }
    }
}

} // namespace
