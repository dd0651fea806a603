/*
 * Checks the vector types with small numbers whose results can be worked out by hand. Vectors with
 * two to four components run in float and double, mostly with exact comparison, and with a
 * tolerance where a root or an angle is involved. The inputs that have no proper answer matter as
 * much: zero vectors, NaN, ties and points on one line. Methods that change their vector are
 * called on copies or temporaries, so the operands stay the same throughout a test.
 */
#include "Qv/QvComputeAngle.h"
#include "QvMath/Vector2.h"
#include "QvMath/Vector3.h"
#include "QvMath/Vector4.h"
#include "QvMath/Vector6.h"

#include "Near.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <sstream>

namespace {

template <class T>
class VectorTest : public testing::Test
{
protected:
    using Vector2 = QvMath::Vector2T<T>;
    using Vector3 = QvMath::Vector3T<T>;
    using Vector4 = QvMath::Vector4T<T>;

    static constexpr T kPrecision = 4 * std::numeric_limits<T>::epsilon();
    static constexpr T kInfinity = std::numeric_limits<T>::infinity();

    static void expectNear(Vector3 const& actual, Vector3 const& expected)
    {
        EXPECT_TRUE(isNear(actual, expected, kPrecision));
    }
};

using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(VectorTest, Precisions);

TYPED_TEST(VectorTest, isAnArrayOfItsComponents)
{
    using T = TypeParam;
    T numbers[] = {1, 2, 3, 4};
    typename TestFixture::Vector4 v(numbers);
    static_cast<T*>(v)[3] = 5;
    EXPECT_EQ(v, typename TestFixture::Vector4(1, 2, 3, 5));
    v = numbers;
    EXPECT_EQ(v.w(), 4);
    v = {};
    EXPECT_TRUE(v.isZero());
    // The cast copies nothing: it views the array from its second element on, so y is numbers[2].
    TestFixture::Vector3::cast(numbers + 1)->y() = 7;
    EXPECT_EQ(numbers[2], 7);
}

TYPED_TEST(VectorTest, calculates)
{
    using Vector2 = typename TestFixture::Vector2;
    using Vector3 = typename TestFixture::Vector3;
    using Vector4 = typename TestFixture::Vector4;
    Vector3 const a(1, 2, 3);
    Vector3 const b(4, -5, 6);
    EXPECT_EQ(a + b, Vector3(5, -3, 9));
    EXPECT_EQ(b - a, Vector3(3, -7, 3));
    EXPECT_EQ(-a * 2, Vector3(-2, -4, -6));
    // The product of two vectors is the dot product: 4 - 10 + 18 = 12.
    EXPECT_EQ(a * b, 12);
    EXPECT_EQ(a.cross(b), Vector3(27, 6, -13));
    // Puts the argument on the left, b x a, which is the negative of a x b. The post-form keeps it
    // on the right.
    EXPECT_EQ(Vector3(a).preCross(b), Vector3(-27, -6, 13));
    EXPECT_EQ(Vector3(a).postCross(b), Vector3(27, 6, -13));
    EXPECT_EQ(Vector3(a).multComp(b), Vector3(4, -10, 18));
    EXPECT_EQ(Vector3(a).addMultiple(2, b), Vector3(9, -8, 15));
    EXPECT_EQ(Vector3().setLinear(2, a, 3, b), Vector3(14, -11, 24));
    EXPECT_EQ(Vector2(1, 2).cross(Vector2(3, 4)), -2);
    EXPECT_EQ(Vector2(1, 2).dot(Vector2(3, 4)), 11);
    EXPECT_EQ(Vector4(1, 2, 3, 4) * Vector4(5, 6, 7, 8), 70);
    // By the reciprocal, which differs from a division in the last bit.
    TypeParam const third = TypeParam(1) / 3;
    EXPECT_EQ(Vector4(5, 7, 10, 11) / 3, Vector4(5 * third, 7 * third, 10 * third, 11 * third));
    // Vectors are ordered by length.
    EXPECT_TRUE(Vector2(1, 2) > Vector2(2, 0));
    // By components (1, 2) would come before (2, 0), but its length of about 2.24 is greater than
    // 2.
    EXPECT_FALSE(Vector2(1, 2) < Vector2(2, 0));
}

TYPED_TEST(VectorTest, normalizes)
{
    using T = TypeParam;
    using Vector3 = typename TestFixture::Vector3;
    Vector3 v(3, 0, 4);
    EXPECT_EQ(v.normalize(), 5);
    TestFixture::expectNear(v, Vector3(T(0.6), 0, T(0.8)));

    Vector3 zero;
    // Returns the former length. A zero vector stays zero instead of being divided by 0.
    EXPECT_EQ(zero.normalize(), 0);
    EXPECT_TRUE(zero.isZero());

    T length = 7;
    Vector3 tooShort(3, 4, 0);
    // The first argument is the least length accepted. At length 5, a limit of 10 refuses, reports
    // length 0 and leaves the vector alone, while a limit of 4 accepts.
    EXPECT_FALSE(tooShort.normalize(10, &length));
    EXPECT_EQ(length, 0);
    EXPECT_EQ(tooShort, Vector3(3, 4, 0));
    EXPECT_TRUE(tooShort.normalize(4, &length));
    EXPECT_EQ(length, 5);

    Vector3 unknown(std::numeric_limits<T>::quiet_NaN(), 1, 1);
    EXPECT_TRUE(std::isnan(unknown.normalize()));
    // Even a limit of 0 must refuse a NaN length, and the finite components remain as they were.
    EXPECT_FALSE(unknown.normalize(0, &length));
    EXPECT_EQ(unknown.y(), 1);
    EXPECT_FALSE(unknown.isFinite());
    EXPECT_FALSE(Vector3(0, -TestFixture::kInfinity, 0).isFinite());
    // The square of this component overflows to infinity, so finiteness has to be judged by the
    // components and not by the length.
    EXPECT_TRUE(Vector3(0, std::numeric_limits<T>::max(), 0).isFinite());
}

TYPED_TEST(VectorTest, splitsByDirection)
{
    using T = TypeParam;
    using Vector3 = typename TestFixture::Vector3;
    Vector3 parallel;
    Vector3 perpendicular;
    Vector3(1, 2, 3).project(Vector3(0, 1, 0), &parallel, &perpendicular);
    EXPECT_EQ(parallel, Vector3(0, 2, 0));
    EXPECT_EQ(perpendicular, Vector3(1, 0, 3));
    // The direction need not have unit length. A zero direction, as in the next line, removes
    // nothing.
    TestFixture::expectNear(Vector3(1, 2, 3).orthogonalize(Vector3(0, 5, 0)), Vector3(1, 0, 3));
    EXPECT_EQ(Vector3(1, 2, 3).orthogonalize(Vector3()), Vector3(1, 2, 3));

    // Magnitudes are compared, and in a tie the later component wins: -3 and 3 give index 1.
    EXPECT_EQ(Vector3(1, 1, 1).maxComponentIndex(), 2);
    EXPECT_EQ(Vector3(-3, 3, 0).maxComponentIndex(), 1);
    EXPECT_EQ(Vector3(-3, 2, 1).maxComponentIndex(), 0);
    EXPECT_EQ(Vector3().setOrthogonal(Vector3(0, 0, 5)), Vector3(0, 5, 0));

    Vector3 almostDown(T(0.05), T(-0.97), T(0.02));
    // The small components are within 0.1 of zero, so the vector snaps to the negative y axis. In
    // the next case 0.2 is too far off, and nothing changes.
    EXPECT_TRUE(almostDown.makeCleanBase(T(0.1)));
    EXPECT_EQ(almostDown, Vector3(0, -1, 0));
    Vector3 slanted(T(0.2), T(0.98), 0);
    EXPECT_FALSE(slanted.makeCleanBase(T(0.1)));
    EXPECT_EQ(slanted, Vector3(T(0.2), T(0.98), 0));
}

TYPED_TEST(VectorTest, spansThePlaneAcrossADirection)
{
    using T = TypeParam;
    using Vector3 = typename TestFixture::Vector3;
    for (Vector3 const& n : {Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, -1), Vector3(T(0.48), T(0.6), T(0.64)),
             Vector3(T(0.28), T(-0.96), 0)}) {
        Vector3 p;
        Vector3 q;
        n.planeSpace(p, q);
        EXPECT_NEAR(p.norm(), 1, TestFixture::kPrecision);
        EXPECT_NEAR(p * n, 0, TestFixture::kPrecision);
        // Order and sign matter: p, q and n form a right-handed set.
        TestFixture::expectNear(p.cross(q), n);
    }

    Vector3 normal;
    // The edges from the first point are (2, 0, 0) and (2, 3, 0), whose cross product (0, 0, 6)
    // points along z. Points on one line give zero and failure, and the earlier normal is
    // overwritten.
    EXPECT_TRUE(Vector3::planeNormal(Vector3(1, 1, 1), Vector3(3, 1, 1), Vector3(3, 4, 1), normal));
    EXPECT_EQ(normal, Vector3(0, 0, 1));
    EXPECT_FALSE(Vector3::planeNormal(Vector3(0, 0, 0), Vector3(1, 1, 1), Vector3(2, 2, 2), normal));
    EXPECT_TRUE(normal.isZero());
}

TYPED_TEST(VectorTest, turnsInThePlane)
{
    using T = TypeParam;
    typename TestFixture::Vector2 v(2, 1);
    v.rotate(std::numbers::pi_v<T> / 2);
    // A positive angle turns counterclockwise, from (2, 1) to (-1, 2).
    EXPECT_NEAR(v.x(), -1, TestFixture::kPrecision);
    EXPECT_NEAR(v.y(), 2, TestFixture::kPrecision);
}

TEST(Vector6Test, calculatesAndPrints)
{
    double const first[] = {1, 2, 3};
    double const second[] = {4, 5, 6.5};
    QvMath::Vector6 v(first, second);
    // Only the first and last components count: 1 * 1 + 6.5 * 2 = 14.
    EXPECT_EQ(v.dot(QvMath::Vector6(1, 0, 0, 0, 0, 2)), 14);
    v.scale(2);
    v.add(QvMath::Vector6(1, 1, 1, 1, 1, 1));
    v.sub(QvMath::Vector6(0, 0, 0, 0, 0, 1));
    std::ostringstream text;
    text << v;
    // The last component goes from 6.5 to 13 by scaling, to 14 by adding and back to 13.
    EXPECT_EQ(text.str(), "3 5 7 9 11 13");
    v.set({1, 1, 1}, {2, 0, 3});
    // The squares add up across both halves: 3 + 4 + 9 = 16.
    EXPECT_EQ(v.norm(), 4);
}

TEST(ComputeAngleTest, needsTwoDirections)
{
    constexpr double kPi = std::numbers::pi;
    double angle = 42;
    EXPECT_FALSE(Qv::QvComputeAngle({1, 0, 0}, {0, 0, 0}, angle));
    // On failure the output keeps its old value.
    EXPECT_EQ(angle, 42);
    EXPECT_TRUE(Qv::QvComputeAngle({1, 0, 0}, {-3, 0, 0}, angle));
    // The lengths 1 and 3 do not matter, and opposite directions give exactly pi.
    EXPECT_EQ(angle, kPi);
    EXPECT_TRUE(Qv::QvComputeAngle({0, 2, 0}, {0, 1, -1}, angle));
    EXPECT_NEAR(angle, kPi / 4, 1e-15);
}

} // namespace
