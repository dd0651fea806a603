/*
 * Checks distances and nearest points between lines, segments, points and spheres, first on cases
 * worked out by hand, where the x axis is the line that the distances of Line3 are measured from.
 * The nearest point handed back lies on the object the method is called on, not on the argument.
 * Segment distances are then compared with a numeric search over random segments, which needs only
 * the distance from a point to a segment.
 */
#include "Near.h"
#include "QvMath/Line3.h"
#include "QvMath/Segment3.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <sstream>

namespace {

using namespace QvMath;

using Vector = Vector3T<double>;

Line3 const kXAxis({0, 0, 0}, {1, 0, 0});

TEST(Line3, IsValidBetweenTwoPoints)
{
    EXPECT_TRUE(kXAxis.isValid());
    Line3 const point({1, 2, 3}, {1, 2, 3});
    EXPECT_FALSE(point.isValid());
    // Projecting on a line of no length would divide 0 by 0; the factor has to be 0, not NaN.
    EXPECT_EQ(point.closestPointFactor(Vector(7, 8, 9)), 0);
}

TEST(Line3, ComparesDirectionsWithTheirLengths)
{
    EXPECT_TRUE(kXAxis.isParallel(Line3({0, 5, 0}, {-3, 5, 0})));
    EXPECT_FALSE(kXAxis.isParallel(Line3({0, 0, 0}, {1, 0.01, 0})));
    // Directions keep their lengths: these two lines are at right angles, yet their cross product
    // is only 1e-4 * 1e-4 = 1e-8, so they count as parallel.
    EXPECT_TRUE(Line3({0, 0, 0}, {1e-4, 0, 0}).isParallel(Line3({0, 0, 0}, {0, 1e-4, 0})));
}

TEST(Line3, FindsNearestPoints)
{
    Vector closest;
    EXPECT_EQ(kXAxis.distanceTo(Vector(5, 1, 0), &closest), 1);
    EXPECT_TRUE(isNear(closest, {5, 0, 0}, 0));

    Line3 const crossing({0, 0, 1}, {0, 1, 1});
    EXPECT_EQ(kXAxis.distanceTo(crossing, &closest), 1);
    EXPECT_TRUE(isNear(closest, {0, 0, 0}, 0));

    // Through (3, 0, 2), at right angles to neither axis.
    Line3 const skew({4, 1, 2}, {6, 3, 2});
    EXPECT_NEAR(kXAxis.distanceTo(skew, &closest), 2, 1e-14);
    EXPECT_TRUE(isNear(closest, {3, 0, 0}, 1e-14));
    EXPECT_TRUE(isNear(skew.closestPointTo(kXAxis), {3, 0, 2}, 1e-14));

    Line3 const parallel({7, 3, 4}, {9, 3, 4});
    EXPECT_EQ(kXAxis.distanceTo(parallel, nullptr), 5);
    // Every point of the axis is equally near to a parallel line, so the answer is a convention:
    // the point opposite the argument's first point, at x = 7.
    EXPECT_TRUE(isNear(kXAxis.closestPointTo(parallel), {7, 0, 0}, 0));
}

TEST(Line3, CutsSpheres)
{
    struct
    {
        Vector center;
        int status;
        // Measured to the surface of the sphere, so it is negative when the line cuts it: 0.6 - 1
        // = -0.4.
        double distance;
        // The crossing farther along the line comes first: half the chord is sqrt(1 - 0.6 * 0.6) =
        // 0.8, which gives 4.8, then 3.2. A miss still gives the nearest point of the line, and 99
        // marks a point left unwritten.
        Vector first, second;
    } const cases[] = {
        {{0, 0, 0}, 2, -1, {1, 0, 0}, {-1, 0, 0}},
        {{4, 0.6, 0}, 2, -0.4, {4.8, 0, 0}, {3.2, 0, 0}},
        {{0, 1, 0}, 1, 0, {0, 0, 0}, {99, 99, 99}},
        {{2, 3, 0}, 0, 2, {2, 0, 0}, {99, 99, 99}},
    };

    for (auto const& test : cases) {
        int status = -1;
        Vector points[2] = {{99, 99, 99}, {99, 99, 99}};
        EXPECT_NEAR(kXAxis.distanceTo(test.center, 1.0, &status, points), test.distance, 1e-15);
        EXPECT_EQ(status, test.status);
        EXPECT_TRUE(isNear(points[0], test.first, 1e-14));
        EXPECT_TRUE(isNear(points[1], test.second, 1e-14));
        EXPECT_NEAR(kXAxis.distanceTo(test.center, 1.0, nullptr, nullptr), test.distance, 1e-15);
    }
}

TEST(Line3, IsWrittenAsText)
{
    std::ostringstream text;
    text << Line3() << '|' << Line3({1, 2, 3}, {4, 5.5, 6});
    EXPECT_EQ(text.str(), "p1:0 0 0 p2:0 0 0|p1:1 2 3 p2:4 5.5 6");
}

TEST(Segment3, EndsAtItsPoints)
{
    Segment3 const segment({0, 0, 0}, {1, 0, 0});
    Vector closest;
    EXPECT_EQ(segment.distanceTo(Vector(5, 1, 0), &closest), std::sqrt(17.0));
    EXPECT_TRUE(isNear(closest, {1, 0, 0}, 0));
    // The factor for a point may lie beyond the ends, here 5, but the one for another segment
    // stops at 1.
    EXPECT_EQ(segment.closestPointFactor(Vector(5, 1, 0)), 5);
    EXPECT_EQ(segment.closestPointFactor(Segment3({5, 1, 1}, {5, 2, 1})), 1);
}

TEST(Segment3, FindsTheNearestPointsOfTwoSegments)
{
    struct
    {
        char const* what;
        Segment3 a, b;
        double distance;
        Vector closest;
    } const cases[] = {
        {"in a row", {{0, 0, 0}, {1, 0, 0}}, {{2, 0, 0}, {3, 0, 0}}, 1, {1, 0, 0}},
        {"in a row, turned", {{0, 0, 0}, {1, 0, 0}}, {{-3, 0, 0}, {-2, 0, 0}}, 2, {0, 0, 0}},
        {"crossing", {{-1, 0, 0}, {1, 0, 0}}, {{0, -1, 1}, {0, 1, 1}}, 1, {0, 0, 0}},
        {"the lines cross beyond both", {{0, 0, 0}, {1, 0, 0}}, {{2, -1, 0}, {4, 1, 0}}, std::sqrt(2.0), {1, 0, 0}},
        {"one end over the middle", {{0, 0, 0}, {4, 0, 0}}, {{1, 1, 0}, {1, 3, 0}}, 1, {1, 0, 0}},
        {"parallel, the shorter one within", {{2, 1, 0}, {3, 1, 0}}, {{0, 0, 0}, {9, 0, 0}}, 1, {2, 1, 0}},
        {"parallel, overlapping in part", {{0, 0, 0}, {4, 0, 0}}, {{9, 2, 0}, {3, 2, 0}}, 2, {3, 0, 0}},
        {"a point and a segment", {{2, 1, 0}, {2, 1, 0}}, {{0, 0, 0}, {9, 0, 0}}, 1, {2, 1, 0}},
    };

    for (auto const& test : cases) {
        Vector closest;
        EXPECT_NEAR(test.a.distanceTo(test.b, &closest), test.distance, 1e-14) << test.what;
        EXPECT_TRUE(isNear(closest, test.closest, 1e-14)) << test.what;
        EXPECT_NEAR(test.b.distanceTo(test.a, nullptr), test.distance, 1e-14) << test.what;
    }
}

/// The distance by search: along a segment the distance to another one falls, then rises.
double searchedDistance(Segment3 const& a, Segment3 const& b)
{
    auto const distanceAt = [&](double t) { return b.distanceTo(a.p1() + (a.p2() - a.p1()) * t, nullptr); };
    double low = 0, high = 1;
    // Two thirds of the range remain after each round, so 200 rounds narrow it beyond what a
    // double can tell apart.
    for (int i = 0; i < 200; ++i) {
        double const third = (high - low) / 3;
        if (distanceAt(low + third) < distanceAt(high - third)) {
            high -= third;
        } else {
            low += third;
        }
    }
    return distanceAt(low);
}

TEST(Segment3, AgreesWithASearch)
{
    std::mt19937 random(1);
    // So few whole-number coordinates make parallel, touching and zero-length segments likely,
    // which real-valued ones would hardly hit.
    std::uniform_int_distribution<int> coordinate(-3, 3);
    auto const point = [&] { return Vector(coordinate(random), coordinate(random), coordinate(random)); };
    for (int i = 0; i < 2000; ++i) {
        Segment3 const a(point(), point()), b(point(), point());
        ASSERT_NEAR(a.distanceTo(b, nullptr), searchedDistance(a, b), 1e-6) << a << " and " << b;
    }
}

} // namespace
