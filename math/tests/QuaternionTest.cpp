/*
 * Checks quaternions as rotations in float and double: products, conversion from and to axis and
 * angle or Euler angles, interpolation, and the rotation between two directions. The real part
 * comes first in the constructor, and in a product the right factor turns first. Fixed cases pin
 * down signs and conventions, while random directions and rotations from the fixture check rules
 * that must hold in general, such as that an inverse undoes its rotation.
 */
#include "QvMath/Quaternion.h"

#include "Near.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <random>

namespace {

constexpr double kPi = std::numbers::pi;

// The test framework builds a new fixture for each test, so the fixed seed gives a test the same
// random numbers whichever tests ran before it.
template <class T>
class QuaternionTest : public testing::Test
{
protected:
    using Quaternion = QvMath::QuaternionT<T>;
    using Vector = QvMath::Vector3T<T>;

    static constexpr T kPrecision = 16 * std::numeric_limits<T>::epsilon();

    // Compares signs too: q and -q are the same rotation but count as different here.
    static void expectNear(Quaternion const& actual, Quaternion const& expected)
    {
        for (int i = 0; i < 4; ++i) {
            EXPECT_NEAR(actual[i], expected[i], kPrecision) << "component " << i;
        }
    }

    static void expectNear(Vector const& actual, Vector const& expected, T precision = kPrecision)
    {
        EXPECT_TRUE(isNear(actual, expected, precision));
    }

    Vector randomDirection()
    {
        Vector v;
        // The zero vector at the start makes the loop run at least once. Vectors shorter than 0.1
        // are drawn again, so that normalizing never divides by a length close to 0.
        while (v.normSquare() < T(0.01)) {
            v = Vector(m_number(m_random), m_number(m_random), m_number(m_random));
        }
        v.normalize();
        return v;
    }

    Quaternion randomRotation() { return Quaternion(randomDirection(), T(kPi) * m_number(m_random)); }

    std::mt19937 m_random{1};
    std::uniform_real_distribution<T> m_number{-1, 1};
};

using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(QuaternionTest, Precisions);

TYPED_TEST(QuaternionTest, multipliesAsHamiltonDid)
{
    using Quaternion = typename TestFixture::Quaternion;
    Quaternion const i(0, 1, 0, 0);
    Quaternion const j(0, 0, 1, 0);
    Quaternion const k(0, 0, 0, 1);
    EXPECT_EQ(i * j, k);
    EXPECT_EQ(j * k, i);
    EXPECT_EQ(k * i, j);
    EXPECT_EQ(j * i, Quaternion(0, 0, 0, -1));
    EXPECT_EQ(Quaternion(1, 2, 3, 4) * Quaternion(5, 6, 7, 8), Quaternion(-60, 12, 30, 24));
    // Only the signs of the imaginary parts change, without a division by the squared norm 30, so
    // the result is a true inverse only for a unit quaternion.
    EXPECT_EQ(Quaternion(1, 2, 3, 4).getInverse(), Quaternion(1, -2, -3, -4));
}

TYPED_TEST(QuaternionTest, rotatesByTheRightFactorFirst)
{
    using T = TypeParam;
    using Quaternion = typename TestFixture::Quaternion;
    using Vector = typename TestFixture::Vector;
    // The axis need not have unit length: 7 along z must turn just as 1 would.
    Quaternion const aboutZ(Vector(0, 0, 7), T(kPi / 2));
    Quaternion const aboutX(Vector(1, 0, 0), T(kPi / 2));
    TestFixture::expectNear(aboutZ.rotate(Vector(1, 0, 0)), Vector(0, 1, 0));
    // The turn about x takes y to z first, and the turn about z then leaves it there. In the other
    // order the result would be -x.
    TestFixture::expectNear((aboutZ * aboutX) * Vector(0, 1, 0), Vector(0, 0, 1));
    for (int round = 0; round < 100; ++round) {
        Quaternion const a = this->randomRotation();
        Quaternion const b = this->randomRotation();
        Vector const v = this->randomDirection();
        TestFixture::expectNear((a * b).rotate(v), a.rotate(b.rotate(v)));
        TestFixture::expectNear(a.getInverse().rotate(a.rotate(v)), v);
    }
}

TYPED_TEST(QuaternionTest, normalizes)
{
    using Quaternion = typename TestFixture::Quaternion;

    struct Case
    {
        Quaternion before;
        Quaternion after;
    };

    for (auto const& [before, after] : {Case{{0, 0, 0, 0}, {1, 0, 0, 0}}, Case{{-2, 0, 0, 0}, {-1, 0, 0, 0}},
             Case{{1, -1, 1, 1}, {0.5, -0.5, 0.5, 0.5}}}) {
        Quaternion q = before;
        q.normalize();
        EXPECT_EQ(q, after);
    }
}

TYPED_TEST(QuaternionTest, hasAnAxisAndAnAngle)
{
    using T = TypeParam;
    using Quaternion = typename TestFixture::Quaternion;
    using Vector = typename TestFixture::Vector;
    Vector axis;
    T angle;
    Quaternion(Vector(0, 3, 4), 2).toAxisAngle(&axis, &angle);
    TestFixture::expectNear(axis, Vector(0, T(0.6), T(0.8)));
    EXPECT_NEAR(angle, 2, TestFixture::kPrecision);

    // Rounding can push the real part just past 1, where an arc cosine gives NaN. Such a value has
    // to count as 1, which means no turn, and the axis is then y by convention.
    T const aboveOne = 1 + std::numeric_limits<T>::epsilon();
    for (Quaternion const& none : {Quaternion(), Quaternion(aboveOne, T(0.1), 0, 0)}) {
        none.toAxisAngle(&axis, &angle);
        EXPECT_EQ(angle, 0);
        EXPECT_EQ(axis, Vector(0, 1, 0));
    }
    // Just below -1 the angle is a full turn instead, and the axis still comes from the tiny
    // imaginary part, scaled from 1e-5 to 1.
    Quaternion(-aboveOne, T(1e-5), 0, 0).toAxisAngle(&axis, &angle);
    EXPECT_NEAR(angle, 2 * kPi, TestFixture::kPrecision);
    EXPECT_EQ(axis, Vector(1, 0, 0));
}

TYPED_TEST(QuaternionTest, turnsAboutFixedAxes)
{
    using T = TypeParam;
    using Quaternion = typename TestFixture::Quaternion;
    using Vector = typename TestFixture::Vector;
    Quaternion q;
    q.fromEulerXYZ(T(0.1), T(0.2), T(0.3));
    TestFixture::expectNear(q, Quaternion(Vector(0, 0, 1), T(0.3)) * Quaternion(Vector(0, 1, 0), T(0.2)) *
                                   Quaternion(Vector(1, 0, 0), T(0.1)));
    // The middle angles stay within a quarter turn either way and the outer ones within a half
    // turn; outside these ranges the same rotation would come back as other angles.
    for (Vector const& angles : {Vector(T(0.1), T(0.2), T(0.3)), Vector(-3, T(-1.4), 2), Vector(2, 1, -3)}) {
        q.fromEulerXYZ(angles.x(), angles.y(), angles.z());
        Vector result;
        q.toEulerXYZ(&result);
        TestFixture::expectNear(result, angles, 8 * TestFixture::kPrecision);
    }
}

TYPED_TEST(QuaternionTest, followsAnAngularVelocity)
{
    using T = TypeParam;
    using Quaternion = typename TestFixture::Quaternion;
    using Vector = typename TestFixture::Vector;
    Quaternion const start(Vector(1, 0, 0), T(0.5));
    Quaternion q = start;
    // A velocity of 3 during 0.1 is a turn by 0.3. It is multiplied from the left, so its axis is
    // fixed in space and does not turn along with start.
    q.finiteRotation(Vector(0, 3, 0), T(0.1));
    TestFixture::expectNear(q, Quaternion(Vector(0, 1, 0), T(0.3)) * start);
    // No velocity means no axis to normalize, and q has to stay as it is.
    q.finiteRotation(Vector(), 1);
    TestFixture::expectNear(q, Quaternion(Vector(0, 1, 0), T(0.3)) * start);
}

TYPED_TEST(QuaternionTest, interpolatesOnTheShorterArc)
{
    using T = TypeParam;
    using Quaternion = typename TestFixture::Quaternion;
    using Vector = typename TestFixture::Vector;
    Vector const axis(1, 2, 3);
    Quaternion const from(axis, 1);
    Quaternion const to(axis, 2);
    TestFixture::expectNear(from.slerp(to, T(0.25)), Quaternion(axis, T(1.25)));
    // The negated target is the same rotation, so the path must not change; without a change of
    // sign it would go the long way round.
    TestFixture::expectNear(from.slerp(to * -1, T(0.25)), Quaternion(axis, T(1.25)));
    TestFixture::expectNear(from.slerp(from * -1, T(0.7)), from);
    // The two quaternions are so close that their dot product rounds to 1. Dividing by the sine of
    // the angle between them would then be a division by 0.
    TestFixture::expectNear(from.slerp(Quaternion(axis, T(1 + 2e-8)), T(0.5)), Quaternion(axis, T(1 + 1e-8)));
}

TYPED_TEST(QuaternionTest, turnsOneDirectionIntoAnother)
{
    using T = TypeParam;
    using Quaternion = typename TestFixture::Quaternion;
    using Vector = typename TestFixture::Vector;
    Quaternion q;
    q.fromRotation(Vector(1, 0, 0), Vector(0, 1, 0));
    TestFixture::expectNear(q, Quaternion(Vector(0, 0, 1), T(kPi / 2)));
    q.fromRotation(Vector(1, 0, 0), Vector(-1, 0, 0));
    EXPECT_EQ(q, Quaternion(0, 0, 0, 1));
    for (int round = 0; round < 1000; ++round) {
        Vector const from = this->randomDirection();
        q.fromRotation(from, this->randomDirection());
        EXPECT_NEAR(q.norm(), 1, TestFixture::kPrecision);

        // Opposite directions leave the axis open.
        q.fromRotation(from, -from);
        EXPECT_NEAR(q.norm(), 1, TestFixture::kPrecision);
        // Any axis at right angles to the direction is a right answer here, so the effect is
        // checked and not the quaternion itself.
        TestFixture::expectNear(q.rotate(from), -from);
        q.fromRotation(from, from);
        TestFixture::expectNear(q, Quaternion());
        // The angle is about 1.9e-4 in float and 3.6e-13 in double, so small that its cosine
        // rounds to 1; a result built on the cosine alone would be the identity.
        Quaternion const small(from.getOrthogonal(), 100 * TestFixture::kPrecision);
        q.fromRotation(from, small.rotate(from));
        TestFixture::expectNear(q, small);
    }
}

TYPED_TEST(QuaternionTest, reportsDivisionByZero)
{
    using T = TypeParam;
    using Quaternion = typename TestFixture::Quaternion;
    Quaternion q(2, 4, 6, 8);
    testing::internal::CaptureStdout();
    EXPECT_EQ(q / 2, Quaternion(1, 2, 3, 4));
    EXPECT_EQ(q / 0, Quaternion::kIdentity);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "QuaternionT<T>::attempt to divide by zero.");
    testing::internal::CaptureStdout();
    // A divisor as small as this epsilon already counts as zero. Dividing in place then leaves q
    // as it was, while the operator / above answers with the identity.
    q /= Qv::QV_SMALL_REAL<T>::epsilon;
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "QuaternionT<T>::attempt to divide by zero.");
    EXPECT_EQ(q, Quaternion(2, 4, 6, 8));
}

} // namespace
