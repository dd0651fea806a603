/*
 * Checks the free matrix functions in both float and double: building rotations, views and
 * projections, taking matrices apart again, and deriving velocities. Most tests go a full circle,
 * composing a matrix from known parts and comparing what is read back, or compare two independent
 * ways to the same matrix. Where several answers describe one rotation, the rebuilt matrix or a
 * rotated vector is compared instead of the angles or the quaternion. Random inputs come from a
 * generator in the fixture with a fixed seed, and the tolerance scales with the precision of the
 * type.
 */
#include "QvMath/Transformation.h"

#include "Near.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <random>

namespace {

using namespace QvMath::Transformation;

constexpr double kPi = std::numbers::pi;

template <class T>
class TransformationTest : public testing::Test
{
protected:
    using Matrix = QvMath::Matrix44T<T>;
    using Quaternion = QvMath::QuaternionT<T>;
    using Vector = QvMath::Vector3T<T>;

    // About 3.8e-6 for float and 7.1e-15 for double. Tests that lose more digits on the way
    // multiply it.
    static constexpr T kPrecision = 32 * std::numeric_limits<T>::epsilon();

    static void expectNear(Matrix const& actual, Matrix const& expected, double precision = kPrecision)
    {
        EXPECT_TRUE(isNear(actual, expected, precision));
    }

    static void expectNear(Vector const& actual, Vector const& expected, double precision = kPrecision)
    {
        EXPECT_TRUE(isNear(actual, expected, precision));
    }

    // Draws in double and rounds afterwards, so float and double consume the generator in the same
    // way.
    T random(double lowest, double highest)
    {
        return static_cast<T>(std::uniform_real_distribution<double>(lowest, highest)(m_random));
    }

    Vector randomVector(double lowest, double highest)
    {
        // Named variables fix the order of the draws. As arguments in parentheses the three calls
        // could run in any order.
        T const x = random(lowest, highest);
        T const y = random(lowest, highest);
        return {x, y, random(lowest, highest)};
    }

    // GoogleTest makes a new fixture for each test, so each one starts this sequence from the
    // beginning and does not depend on which tests ran before.
    std::mt19937 m_random{1};
};

using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(TransformationTest, Precisions);

TYPED_TEST(TransformationTest, turnsAboutZFirst)
{
    using T = TypeParam;
    using Matrix = typename TestFixture::Matrix;
    using Vector = typename TestFixture::Vector;
    T const quarter = T(kPi / 2);
    TestFixture::expectNear(transformDirectionT(createRotationT<T>(0, 0, quarter), Vector(1, 0, 0)), Vector(0, 1, 0));
    // The turn about z takes x to y, and then the turn about x takes y to z. In the opposite order
    // x would end at y.
    TestFixture::expectNear(
        transformDirectionT(createRotationT<T>(quarter, 0, quarter), Vector(1, 0, 0)), Vector(0, 0, 1));
    for (int round = 0; round < 100; ++round) {
        Vector const angles = this->randomVector(-3, 3);
        // The axes have lengths 2, 3 and 4 on purpose: with a separate angle, only the direction
        // of the axis counts.
        Matrix const aboutX = createRotationT(Vector(2, 0, 0), angles.x());
        Matrix const aboutY = createRotationT(Vector(0, 3, 0), angles.y());
        Matrix const aboutZ = createRotationT(Vector(0, 0, 4), angles.z());
        // The rightmost factor acts first, so this product spells out z, then y, then x.
        TestFixture::expectNear(createRotationT(angles.x(), angles.y(), angles.z()),
            Matrix::multiply(aboutX, Matrix::multiply(aboutY, aboutZ)));
    }
}

TYPED_TEST(TransformationTest, agreesWithQuaternions)
{
    using T = TypeParam;
    using Quaternion = typename TestFixture::Quaternion;
    using Vector = typename TestFixture::Vector;
    for (int round = 0; round < 1000; ++round) {
        // Half turns too, where the trace is negative and each axis can be the largest.
        Quaternion const q(this->randomVector(-1, 1), round % 4 == 0 ? T(kPi) : this->random(-6, 6));
        Vector const v = this->randomVector(-1, 1);
        // A quaternion three times as long must still give a matrix without scale.
        auto const matrix = createRotationT(q * 3);
        TestFixture::expectNear(transformDirectionT(matrix, v), q.rotate(v));
        // Rotated vectors are compared rather than quaternions, because q and -q are the same
        // rotation and either may come back.
        TestFixture::expectNear(getRotationAsQuaternionT(matrix, false).rotate(v), q.rotate(v));
        // The flag asks for the scale to be taken out first. With unequal factors such as 2, 3 and
        // 0.5 the axes would otherwise give a wrong rotation.
        auto const stretched = scaleToT(matrix, Vector(2, 3, T(0.5)));
        TestFixture::expectNear(getRotationAsQuaternionT(stretched, true).rotate(v), q.rotate(v));
    }
    // An equal scale on all axes does no harm even when it is left in.
    EXPECT_EQ(getRotationAsQuaternionT(createScaleT<T>(2, 2, 2), false), Quaternion());
}

TYPED_TEST(TransformationTest, buildsMatricesFromVectors)
{
    using Matrix = typename TestFixture::Matrix;
    using Vector = typename TestFixture::Vector;
    Vector const a(1, 2, 3);
    Vector const b(4, 5, 6);
    // The sixteen numbers run column by column. Column j is a * b[j], so the first is 4 * (1, 2,
    // 3) = (4, 8, 12).
    EXPECT_EQ(createRotationFromOuterProductT(a, b), Matrix(4, 8, 12, 0, 5, 10, 15, 0, 6, 12, 18, 0, 0, 0, 0, 1));
    EXPECT_EQ(createRotationFromAxesT(a, b, -a), Matrix(1, 2, 3, 0, 4, 5, 6, 0, -1, -2, -3, 0, 0, 0, 0, 1));
    EXPECT_EQ(transformPositionT(createTranslationT(a), b), Vector(5, 7, 9));
    // A direction ignores the translation that moved the position in the line above.
    EXPECT_EQ(transformDirectionT(createTranslationT(a), b), b);
    EXPECT_EQ(transformDirectionT(createScaleT(a), b), Vector(4, 10, 18));
}

TYPED_TEST(TransformationTest, looksAtATarget)
{
    using T = TypeParam;
    using Matrix = typename TestFixture::Matrix;
    using Vector = typename TestFixture::Vector;
    Vector const up(0, 0, 1);
    // An object looks along its x axis with z up, so a target on the x axis needs no turn at all.
    EXPECT_EQ(createObjectLookAtT(Vector(), Vector(1, 0, 0), up), Matrix());

    // The view runs exactly along the upward vector, which then cannot settle the roll. The result
    // must still be a rotation that takes the point 5 ahead to the target 5 above.
    Matrix const upwards = createObjectLookAtT(Vector(1, 1, 1), Vector(1, 1, 6), up);
    EXPECT_TRUE(isRotation(upwards, TestFixture::kPrecision));
    TestFixture::expectNear(transformPositionT(upwards, Vector(5, 0, 0)), Vector(1, 1, 6));

    // A camera differs from an object: it looks along its negative z axis, with y up and x to the
    // right.
    Matrix const camera = createCameraLookAtT(Vector(1, 2, 3), Vector(5, 2, 3), up);
    TestFixture::expectNear(transformPositionT(camera, Vector(0, 0, -4)), Vector(5, 2, 3)); // ahead
    TestFixture::expectNear(transformDirectionT(camera, Vector(0, 1, 0)), up);
    TestFixture::expectNear(transformDirectionT(camera, Vector(1, 0, 0)), Vector(0, T(-1), 0)); // to the right

    // However long the upward vector is, also when it points along the view.
    TestFixture::expectNear(createObjectLookAtT(Vector(), Vector(0, 1, 1), Vector(0, 0, 10)),
        createObjectLookAtT(Vector(), Vector(0, 1, 1), up));
    for (int round = 0; round < 1000; ++round) {
        Vector const target = this->randomVector(-1, 1);
        // Each length puts the upward vector on the line of sight: reversed, zero, short, of unit
        // length, and huge. None of them may yield an axis without length or a skewed matrix.
        for (T const length : {T(-1e6), T(0), T(0.5), T(1) / target.norm(), T(1e6)}) {
            ASSERT_TRUE(isRotation(createObjectLookAtT(Vector(), target, target * length), 8 * TestFixture::kPrecision))
                << length;
        }
    }
}

TYPED_TEST(TransformationTest, projects)
{
    using T = TypeParam;
    using Matrix = typename TestFixture::Matrix;
    using Vector = typename TestFixture::Vector;
    Matrix const orthographic = createOrthographicT<T>(-2, 4, -1, 3, T(0.5), 100);
    // The view looks along negative z, so the near plane lies at z = -0.5. It maps to depth 1 and
    // the far plane to depth -1.
    TestFixture::expectNear(transformPositionT(orthographic, Vector(-2, 3, T(-0.5))), Vector(-1, 1, 1));
    TestFixture::expectNear(transformPositionT(orthographic, Vector(4, -1, -100)), Vector(1, -1, -1));
    Matrix const frustum = createFrustumT<T>(-2, 4, -1, 3, 2, 10);
    TestFixture::expectNear(transformPositionT(frustum, Vector(-2, 3, -2)), Vector(-1, 1, 1));
    // The edges are given at the near plane, 2 away. At the far plane, 10 away, they are 5 times
    // as wide, so the corner (4, -1) becomes (20, -5). Depth runs from 1 at the near plane to 0 at
    // the far one, unlike in the orthographic case.
    TestFixture::expectNear(transformPositionT(frustum, Vector(20, -5, -10)), Vector(1, -1, 0));
    EXPECT_TRUE(isPerspectiveProjectionT(frustum));
    EXPECT_FALSE(isPerspectiveProjectionT(orthographic));

    T left = 0, right = 0, bottom = 0, top = 0, near = 0, far = 0;
    // Each reader refuses the other kind of projection and says so by its result.
    EXPECT_FALSE(getOrthographicT(frustum, left, right, bottom, top, near, far));
    EXPECT_FALSE(getFrustumT(orthographic, left, right, bottom, top, near, far));
    // Captures the six edges by reference, so it has to be called after the reader that fills
    // them. The far distance gets a wider tolerance because it can be as large as 100.
    auto const expectEdges = [&](T expectedNear, T expectedFar) {
        TestFixture::expectNear(Vector(left, right, bottom), Vector(-2, 4, -1), 4 * TestFixture::kPrecision);
        TestFixture::expectNear(Vector(top, near, 0), Vector(3, expectedNear, 0), 4 * TestFixture::kPrecision);
        EXPECT_NEAR(far, expectedFar, 100 * TestFixture::kPrecision);
    };
    EXPECT_TRUE(getOrthographicT(orthographic, left, right, bottom, top, near, far));
    expectEdges(T(0.5), 100);
    EXPECT_TRUE(getFrustumT(frustum, left, right, bottom, top, near, far));
    expectEdges(2, 10);
    // Half of the quarter turn is 45 degrees, so at near distance 1 the top is tan(45°) = 1, and
    // the aspect ratio 2 makes the right edge 2.
    TestFixture::expectNear(createPerspectiveT<T>(T(kPi / 2), 2, 1, 5), createFrustumT<T>(-2, 2, -1, 1, 1, 5));
}

TYPED_TEST(TransformationTest, composesWhatItDecomposed)
{
    using T = TypeParam;
    using Matrix = typename TestFixture::Matrix;
    using Vector = typename TestFixture::Vector;
    for (int round = 0; round < 1000; ++round) {
        // Scales are positive because the mirror is carried by the sign alone. A negative factor
        // could not come back as it went in.
        Vector const scale = this->randomVector(0.5, 3);
        // The angle about y stays below a quarter turn, about 1.571, and the others below a half
        // turn. Beyond these ranges another set of angles describes the same rotation, and the
        // comparison with the input would fail.
        Vector const rotation(this->random(-3, 3), this->random(-1.5, 1.5), this->random(-3, 3));
        Vector const translation = this->randomVector(-9, 9);
        T const sign = round % 2 == 0 ? 1 : -1;
        Matrix const matrix = composeT(scale, rotation, translation, sign);
        Vector newScale, newRotation, newTranslation;
        T newSign;
        decomposeT(matrix, newScale, newRotation, newTranslation, newSign);
        EXPECT_EQ(newSign, sign);
        // The translation is only stored and read, so it has to return bit for bit.
        EXPECT_EQ(newTranslation, translation);
        TestFixture::expectNear(newScale, scale);
        TestFixture::expectNear(newRotation, rotation, 32 * TestFixture::kPrecision); // steep near a quarter turn
        TestFixture::expectNear(
            getRotationT(composeT(scale, rotation, translation, T(1)), true), rotation, 32 * TestFixture::kPrecision);
        // Replaces the angles but keeps scale, translation and mirror.
        TestFixture::expectNear(
            rotateToT(matrix, Vector(1, 0, 2)), composeT(scale, Vector(1, 0, 2), translation, sign));
    }

    // Mirrored in any one axis.
    for (Vector const& mirror : {Vector(-1, 1, 1), Vector(1, -2, 1), Vector(1, 1, -3), Vector(-1, -1, -1)}) {
        Vector scale, rotation, translation;
        T sign;
        // The sign tells that there is a mirror but not in which axis, and the scale comes back
        // positive. The rotation has to make up for the difference, so the recomposed matrix is
        // compared and not the angles.
        decomposeT(createScaleT(mirror), scale, rotation, translation, sign);
        EXPECT_EQ(sign, -1);
        EXPECT_EQ(scale, Vector(std::abs(mirror.x()), std::abs(mirror.y()), std::abs(mirror.z())));
        TestFixture::expectNear(composeT(scale, rotation, translation, sign), createScaleT(mirror));
    }
    // Angles alone cannot tell the mirror: they are those that the remaining axes would have.
    Matrix const mirrored = Matrix::multiply(createRotationT<T>(0, 0, T(0.5)), createScaleT<T>(1, -1, 1));
    // The top row of the mirrored matrix is (cos 0.5, sin 0.5, 0), which is also that of a turn by
    // -0.5 about z.
    TestFixture::expectNear(getRotationT(mirrored, true), Vector(0, 0, T(-0.5)));
}

// With y at a quarter turn, x and z turn about the same line, so many pairs of angles give one
// matrix. The test therefore rebuilds the matrix from the angles it read and compares that.
TYPED_TEST(TransformationTest, readsAnglesOfAQuarterTurnAboutY)
{
    using T = TypeParam;
    using Matrix = typename TestFixture::Matrix;
    using Quaternion = typename TestFixture::Quaternion;
    using Vector = typename TestFixture::Vector;
    auto const matrixOf = [](Vector const& angles) { return createRotationT(angles.x(), angles.y(), angles.z()); };
    for (int round = 0; round < 1000; ++round) {
        // On the way through a quaternion the elements that would tell x from z become noise.
        T const quarter = round % 2 == 0 ? T(kPi / 2) : T(-kPi / 2);
        Quaternion q = Quaternion(Vector(1, 0, 0), this->random(-3, 3)) * Quaternion(Vector(0, 1, 0), quarter);
        Matrix const matrix = createRotationT(q);
        Vector scale, rotation, translation;
        T sign;
        decomposeT(matrix, scale, rotation, translation, sign);
        ASSERT_TRUE(isNear(matrixOf(rotation), matrix, 2 * TestFixture::kPrecision));
        ASSERT_TRUE(isNear(matrixOf(getRotationT(matrix, true)), matrix, 2 * TestFixture::kPrecision));

        Vector angles;
        // The quaternion's own conversion to angles and back faces the same ambiguity. The matrix
        // was taken before q is overwritten here, so it still holds the original rotation.
        q.toEulerXYZ(&angles);
        q.fromEulerXYZ(angles.x(), angles.y(), angles.z());
        ASSERT_TRUE(isNear(createRotationT(q), matrix, 2 * TestFixture::kPrecision));
    }
}

TYPED_TEST(TransformationTest, givesXTheWholeTurnWhenXAndZCoincide)
{
    using T = TypeParam;
    using Vector = typename TestFixture::Vector;
    for (T const side : {T(1), T(-1)}) {
        auto const matrix = createRotationT<T>(T(0.4), side * T(kPi / 2), T(0.3));
        Vector scale, rotation, translation;
        T sign;
        decomposeT(matrix, scale, rotation, translation, sign);
        // Of the many possible pairs the one with z exactly 0 is chosen, and x takes over its
        // share: 0.4 + 0.3 = 0.7 for a positive quarter turn, 0.4 - 0.3 = 0.1 for a negative one.
        EXPECT_EQ(rotation.z(), 0);
        TestFixture::expectNear(rotation, Vector(T(0.4) + side * T(0.3), side * T(kPi / 2), 0));
    }
}

TYPED_TEST(TransformationTest, replacesTheScale)
{
    using Matrix = typename TestFixture::Matrix;
    using Vector = typename TestFixture::Vector;
    using T = TypeParam;
    Matrix const matrix = composeT(Vector(2, 3, 4), Vector(T(0.1), T(0.2), T(0.3)), Vector(5, 6, 7), T(-1));
    // The matrix is mirrored, yet the scale reads as positive lengths.
    TestFixture::expectNear(getScaleT(matrix), Vector(2, 3, 4));
    // Sets the scale instead of multiplying by it: the factor for y becomes 5, not 15. Rotation,
    // position and mirror stay.
    TestFixture::expectNear(scaleToT(matrix, Vector(1, 5, 2)),
        composeT(Vector(1, 5, 2), Vector(T(0.1), T(0.2), T(0.3)), Vector(5, 6, 7), T(-1)));
    // An axis without length gets its direction from the others.
    EXPECT_EQ(scaleToT(Matrix::kZero, Vector(4, 5, 6)).column(1), QvMath::Vector4T<T>(0, 5, 0, 0));
    for (int round = 0; round < 100; ++round) {
        Matrix const rotation = createRotationT(this->randomVector(-1, 1), this->random(-3, 3));
        for (int axis = 0; axis < 3; ++axis) {
            Vector flat(1, 1, 1);
            flat[axis] = 0;
            // Flattening one axis loses its direction, but the other two determine it in a
            // rotation, so scaling back to 1 restores the whole matrix.
            TestFixture::expectNear(scaleToT(scaleToT(rotation, flat), Vector(1, 1, 1)), rotation);
            TestFixture::expectNear(getRotationT(scaleToT(rotation, flat), true), getRotationT(rotation, true),
                1e3 * TestFixture::kPrecision);

            // Now the complement is flattened, leaving a single axis. For axis 1 the scale is (0,
            // 1, 0). The roll about the remaining axis is lost, so only that axis is compared, and
            // the rest merely has to complete a rotation.
            Matrix const line = scaleToT(scaleToT(rotation, Vector(1, 1, 1) - flat), Vector(1, 1, 1));
            EXPECT_TRUE(isRotation(line, TestFixture::kPrecision));
            EXPECT_TRUE(isNear(line.column(axis).xyz(), rotation.column(axis).xyz(), TestFixture::kPrecision));
        }
    }
}

TYPED_TEST(TransformationTest, derivesVelocitiesFromPoses)
{
    using T = TypeParam;
    using Matrix = typename TestFixture::Matrix;
    using Vector = typename TestFixture::Vector;
    // The position changes by (1, 0, -2) within half a unit of time, which doubles it to (2, 0,
    // -4).
    EXPECT_EQ(
        linearVelocityT(createTranslationT<T>(1, 2, 3), createTranslationT<T>(2, 2, 1), T(0.5)), Vector(2, 0, -4));
    // A steady turn, all the way round in both directions.
    Vector const axis(0, T(0.6), T(0.8));
    for (int degrees = -360; degrees < 360; ++degrees) {
        for (int const step : {1, -1}) {
            Matrix const from = createRotationT(axis, T(degrees * kPi / 180));
            Matrix const to = createRotationT(axis, T((degrees + step) * kPi / 180));
            // One degree in half a unit of time is a rate of pi / 90. A step across a half or a
            // full turn must give this too, not the long way round, and a backward step reverses
            // the vector.
            TestFixture::expectNear(
                angularVelocityT(from, to, T(0.5)), axis * T(step * kPi / 90), 10 * TestFixture::kPrecision + 1e-6);
        }
    }
}

TYPED_TEST(TransformationTest, tellsRotationsFromOtherMatrices)
{
    using T = TypeParam;
    using Vector = typename TestFixture::Vector;
    T const tolerance = T(1e-5);
    EXPECT_TRUE(isRotation(createRotationT(Vector(1, 2, 3), T(1)), tolerance));
    EXPECT_FALSE(isRotation(createScaleT<T>(1, 1, -1), tolerance));
    // The factors multiply to 1, so a test of the determinant alone would accept this matrix.
    EXPECT_FALSE(isRotation(createScaleT<T>(1, 2, T(0.5)), tolerance));
    T const half = std::sqrt(T(0.5));
    // All three axes have unit length, but x and y are only 45 degrees apart.
    EXPECT_FALSE(
        isRotation(createRotationFromAxesT(Vector(1, 0, 0), Vector(half, half, 0), Vector(0, 0, 1)), tolerance));
    // A NaN compares false with everything, so the check must be written such that it does not
    // slip through.
    EXPECT_FALSE(isRotation(createScaleT<T>(1, 1, std::numeric_limits<T>::quiet_NaN()), tolerance));
}

} // namespace
