#include "QvMath/Curves.h"
#include "Near.h"

#include <gtest/gtest.h>

namespace {

using namespace QvMath;

CurvePoints onXAxis(std::vector<double> const& values)
{
    CurvePoints points;
    for (double const value : values) {
        points.emplace_back(value, 0, 0);
    }
    return points;
}

/// Compares the points of a curve along x with values of six decimals.
void expectPoints(CurvePoints const& actual, std::vector<double> const& expected)
{
    ASSERT_EQ(actual.size(), expected.size());
    for (std::size_t i = 0; i < actual.size(); ++i) {
        EXPECT_TRUE(isNear(actual[i], {expected[i], 0, 0}, 1e-6)) << "point " << i;
    }
}

TEST(Curves, InterpolateBetweenTwoPoints)
{
    CurvePoints points = onXAxis({42});
    EXPECT_FALSE(CreateLinearInterpolation({0, 0, 0}, {1, 2, 4}, 1, points));
    expectPoints(points, {42});

    EXPECT_TRUE(CreateLinearInterpolation({0, 0, 0}, {1, 2, 4}, 5, points));
    ASSERT_EQ(points.size(), 5u);
    EXPECT_TRUE(isNear(points[1], {0.25, 0.5, 1}, 0));
    EXPECT_TRUE(isNear(points[4], {1, 2, 4}, 0));
}

TEST(Curves, TreatFewPointsAndFewSamplesAlike)
{
    for (eCurveType const type : {eBSpline, eBezier, eCatmullRomSpline, eCurveType(7)}) {
        CurvePoints const points = onXAxis({0, 5, 2});
        CurvePoints out = onXAxis({42});
        EXPECT_FALSE(CreateCurve(type, points, 2, out));
        EXPECT_FALSE(CreateCurve(type, onXAxis({1}), 9, out));
        expectPoints(out, {42});
        EXPECT_TRUE(CreateCurve(type, points, 3, out));
        EXPECT_EQ(out, points);

        bool const needsThree = type != eBSpline && type != eBezier;
        EXPECT_EQ(CreateCurve(type, onXAxis({0, 4}), 5, out), !needsThree);
        if (!needsThree) {
            expectPoints(out, {0, 1, 2, 3, 4});
        }

        // The control points may be replaced by their own curve.
        out = points;
        EXPECT_TRUE(CreateCurve(type, out, 50, out));
        ASSERT_EQ(out.size(), 50u);
        EXPECT_EQ(out.front(), points.front());
        EXPECT_EQ(out.back(), points.back());
    }
}

TEST(Curves, BezierIsDrawnTowardsItsPoints)
{
    CurvePoints points;
    ASSERT_TRUE(CreateCurve(eBezier, {{0, 0, 0}, {2, 4, 0}, {4, 0, 8}}, 5, points));
    ASSERT_EQ(points.size(), 5u);
    EXPECT_TRUE(isNear(points[1], {1, 1.5, 0.5}, 1e-14));
    EXPECT_TRUE(isNear(points[2], {2, 2, 2}, 1e-14));
    EXPECT_TRUE(isNear(points[3], {3, 1.5, 4.5}, 1e-14));
}

TEST(Curves, CatmullRomPassesThroughItsPoints)
{
    CurvePoints points;
    ASSERT_TRUE(CreateCatmullRomSpline(onXAxis({0, 1, 3, 4}), 9, points));
    expectPoints(points, {0, 0.375, 1, 1.453125, 2, 2.546875, 3, 3.625, 4});
}

TEST(Curves, CatmullRomSurvivesShortSegments)
{
    CurvePoints points;
    // No sample falls on the short middle segment, and the curve goes on behind it.
    ASSERT_TRUE(CreateCatmullRomSpline(onXAxis({0, 10, 10.001, 20}), 6, points));
    EXPECT_TRUE(isNear(points[3], {10.001, 0, 0}, 1e-9));
    EXPECT_EQ(points.back().x(), 20);

    // Segments that follow faster than samples: the curve still ends at the last point.
    ASSERT_TRUE(CreateCatmullRomSpline(onXAxis({0, 97, 98, 99, 100}), 6, points));
    EXPECT_EQ(points.back().x(), 100);

    for (auto const& repeated : {onXAxis({5, 5, 9}), onXAxis({5, 5, 5})}) {
        ASSERT_TRUE(CreateCatmullRomSpline(repeated, 7, points));
        EXPECT_EQ(points.front().x(), 5);
        for (auto const& point : points) {
            EXPECT_TRUE(point.isFinite());
        }
    }
}

TEST(Curves, BSplineSharesItsSamplesAmongTheSpans)
{
    struct
    {
        std::vector<double> controlPoints;
        unsigned samples;
        std::vector<double> expected;
    } const cases[] = {
        // Five spans of two.
        {{0, 6, 12, 0}, 11, {0, 0.125, 1, 3.125, 6, 8.625, 9, 5.875, 2, 0.25, 0}},
        // Five spans of three without their first ones, after the first control point.
        {{0, 6, 12, 0}, 12,
            {0, 0.037037, 0.296296, 2.296296, 4.037037, 7.888889, 9.111111, 7.185185, 4.481481, 0.592593, 0.074074, 0}},
        // Four spans; the first one gets the sample that is left over.
        {{0, 6, 12, 0}, 14,
            {0, 0.015625, 0.125, 0.421875, 1, 2.296296, 4.037037, 6, 7.888889, 9.111111, 9, 7.185185, 4.481481, 0}},
        // Three spans over three control points.
        {{0, 6, 12}, 4, {0, 5, 11, 12}},
    };

    for (auto const& test : cases) {
        CurvePoints points;
        EXPECT_TRUE(CreateBSpline(onXAxis(test.controlPoints), test.samples, points));
        expectPoints(points, test.expected);
    }

    for (unsigned controlPoints = 3; controlPoints < 9; ++controlPoints) {
        for (unsigned samples = controlPoints; samples < 60; ++samples) {
            CurvePoints points;
            EXPECT_TRUE(CreateBSpline(CurvePoints(controlPoints), samples, points));
            EXPECT_EQ(points.size(), samples) << "of " << controlPoints;
        }
    }
}

} // namespace
