/*
 * Checks the rigid transform class against plain 4x4 matrix arithmetic. Expected values come from
 * matrix products and inverses, or from building the pose directly, while the transform under test
 * takes the shortcut. In a product the right factor acts first, so "a, then b" is multiply(b, a).
 * The fixture supplies two poses with unlike axes, so a swapped order cannot pass unnoticed, and a
 * transform of sixteen distinct numbers that shows which elements a call overwrites.
 */
#include "Qv/QvTransform.h"

#include "Qv/QvEulerAngles.h"
#include "QvMath/Transformation.h"

#include "Near.h"

#include <gtest/gtest.h>

#include <numbers>

namespace {

using Matrix = QvMath::Matrix44T<double>;
using Quaternion = QvMath::QuaternionT<double>;
using Vector = QvMath::Vector3T<double>;
using Qv::QvTransform;
using namespace QvMath::Transformation;

constexpr double kPi = std::numbers::pi;

void expectNear(Matrix const& actual, Matrix const& expected)
{
    EXPECT_TRUE(isNear(actual, expected, 1e-13));
}

void expectNear(QvTransform const& actual, Matrix const& expected)
{
    expectNear(actual.getMatrix(), expected);
}

// Turns about the origin first and then sets the position, so the position is not itself rotated.
// The axis need not have unit length: {1, 2, 0} is used as it stands.
Matrix pose(Vector const& position, Vector const& axis, double angle)
{
    return translateToT(createRotationT(axis, angle), position);
}

class QvTransformTest : public testing::Test
{
protected:
    Matrix const m_a = pose({1, 2, 3}, {1, 2, 0}, 0.7);
    Matrix const m_b = pose({-4, 1, 0}, {0, 1, 5}, -1.3);
    // Elements lie column by column, so index i holds i + 1. The position is 13, 14, 15 and the
    // last row is 4, 8, 12, 16, which is deliberately not the usual 0, 0, 0, 1.
    QvTransform const m_counting{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
};

TEST_F(QvTransformTest, leavesTheLastRowOutOfComparisons)
{
    EXPECT_EQ(QvTransform(1, 2, 3, 0, 5, 6, 7, 0, 9, 10, 11, 0, 13, 14, 15, 1), m_counting);
    // The indices left out, 3, 7, 11 and 15, are the last row. A change to one of the other twelve
    // has to make the transforms unequal.
    for (int const index : {0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14}) {
        QvTransform other = m_counting;
        static_cast<double*>(other)[index] = 99;
        EXPECT_NE(other, m_counting) << index;
    }
    float numbers[16] = {};
    // Index 12 begins the fourth column, hence row 0, column 3. One half is exact in both float
    // and double, so the comparison can be exact too.
    numbers[12] = 0.5f;
    QvTransform fromFloats;
    fromFloats.set(numbers);
    EXPECT_EQ(fromFloats.getMatrix()(0, 3), 0.5);
}

TEST_F(QvTransformTest, composes)
{
    Matrix const inverseA = m_a.inverse();
    Matrix const inverseB = m_b.inverse();
    QvTransform const a = m_a;
    QvTransform const b = m_b;
    expectNear(QvTransform().compound(a, b), Matrix::multiply(m_b, m_a));
    // The names give the order of application: first a, then the inverse of b, which as a product
    // is inverseB on the left.
    expectNear(QvTransform().compoundFirstThenInverseSecond(a, b), Matrix::multiply(inverseB, m_a));
    expectNear(QvTransform().compoundInverseFirstThenSecond(a, b), Matrix::multiply(m_b, inverseA));
    expectNear(QvTransform(a).postCompound(b), Matrix::multiply(m_b, m_a));
    expectNear(QvTransform(a).postCompoundWithInverse(b), Matrix::multiply(inverseB, m_a));
    // The pre-forms put the argument on the right, so b acts before a. The post-forms above put it
    // on the left.
    expectNear(QvTransform(a).preCompound(b), Matrix::multiply(m_a, m_b));
    expectNear(QvTransform(a).preCompoundWithInverse(b), Matrix::multiply(m_a, inverseB));
}

// Near 1e12 neighbouring doubles are about 1e-4 apart, so rotating the two positions before
// subtracting them would miss the 1e-13 tolerance by far. The positions have to be subtracted
// first, which here gives exactly (1, 2, 0).
TEST_F(QvTransformTest, findsANeighbourFarFromTheOrigin)
{
    QvTransform const here = pose({1e12, 0, -1e12}, {1, 2, 0}, 0.7);
    QvTransform const there = pose({1e12 + 1, 2, -1e12}, {1, 2, 0}, 0.7);
    // Both poses share one rotation, so only a translation remains: the offset (1, 2, 0) seen in
    // the axes of the first pose. As it lies along the rotation axis, it comes out as (1, 2, 0)
    // again.
    Matrix const difference = pose({}, {1, 2, 0}, -0.7);
    expectNear(QvTransform().compoundFirstThenInverseSecond(there, here),
        createTranslationT(transformDirectionT(difference, {1, 2, 0})));
}

// The target may also be either operand. Results are compared exactly with those of a fresh
// target, so an element overwritten before its last use would show. Each call needs self assigned
// anew, because the previous one replaced it.
TEST_F(QvTransformTest, composesWithItself)
{
    QvTransform const a = m_a;
    QvTransform const b = m_b;
    QvTransform self = a;
    EXPECT_EQ(self.compound(self, b), QvTransform().compound(a, b));
    self = b;
    EXPECT_EQ(self.compound(a, self), QvTransform().compound(a, b));
    self = a;
    EXPECT_EQ(self.compoundFirstThenInverseSecond(self, b), QvTransform().compoundFirstThenInverseSecond(a, b));
    self = b;
    EXPECT_EQ(self.compoundInverseFirstThenSecond(a, self), QvTransform().compoundInverseFirstThenSecond(a, b));
    self = a;
    EXPECT_EQ(self.interpolate(self, b, 0.3), QvTransform().interpolate(a, b, 0.3));
    self = b;
    EXPECT_EQ(self.interpolate(a, self, 0.3), QvTransform().interpolate(a, b, 0.3));
}

// Compounding into a transform leaves its last row alone, so 4, 8, 12, 16 survives. Compounding in
// place resets that row to 0, 0, 0, 1.
TEST_F(QvTransformTest, keepsItsLastRowOnlyInACompound)
{
    QvTransform transform = m_counting;
    transform.compound(m_a, m_b);
    EXPECT_EQ(transform.getMatrix().row(3), m_counting.getMatrix().row(3));
    transform.postCompound(m_a);
    EXPECT_EQ(transform.getMatrix().row(3), Matrix().row(3));
}

TEST_F(QvTransformTest, takesAndGivesAQuaternion)
{
    Quaternion const q(Vector(1, 2, 3), 0.4);
    QvTransform transform = m_counting;
    // The length of the quaternion must not matter, so three times q gives the rotation of q.
    // Position and last row stay those of the counting transform.
    transform.setRotation(q * 3);
    Matrix expected = pose({13, 14, 15}, {1, 2, 3}, 0.4);
    // Transposing turns the last row into a column, which can be assigned, and the second
    // transpose puts it back.
    expected.transpose();
    expected.column(3) = m_counting.getMatrix().row(3);
    expected.transpose();
    expectNear(transform, expected);

    // Unlike setting the rotation, this also clears the position.
    expectNear(transform.makeRotation(q), createRotationT(q));
    Quaternion back;
    transform.toQuaternion(back);
    EXPECT_TRUE(Quaternion::areEqualTol(back, q, 1e-14));

    transform = m_a;
    transform.rotateSelf(Vector(0, 0, 2), 0.1);
    // The length of the axis multiplies the angle: 2 * 0.1 = 0.2 about z. The turn acts after the
    // old rotation, but the position stays at (1, 2, 3) instead of swinging round the origin.
    expectNear(transform, translateToT(Matrix::multiply(createRotationT(0.0, 0.0, 0.2), m_a), {1, 2, 3}));
    expectNear(transform.makeFromRotatedVector({1, 0, 0}, {0, 1, 0}), createRotationT(0.0, 0.0, kPi / 2));
}

TEST_F(QvTransformTest, turnsItsXAxisIntoADirection)
{
    for (Vector const& direction : {Vector(3, 1, 2), Vector(0, 1, 2), Vector(1, -5, 0), Vector(0, 0, -9)}) {
        QvTransform transform = m_a;
        ASSERT_TRUE(transform.setRotation(direction, 1e-6));
        EXPECT_TRUE(transform.isValid());
        EXPECT_EQ(getTranslationT(transform.getMatrix()), Vector(1, 2, 3));
        // The product equals the length of the direction only if the turned x axis has unit length
        // and points exactly that way.
        EXPECT_NEAR(transformDirectionT(transform.getMatrix(), {1, 0, 0}) * direction, direction.norm(), 1e-14);
        ASSERT_TRUE(transform.makeRotation(direction, 1e-6));
        EXPECT_EQ(getTranslationT(transform.getMatrix()), Vector());
    }
    QvTransform transform = m_a;
    // Without a direction the call reports failure and must leave the transform as it was.
    EXPECT_FALSE(transform.setRotation(Vector(), 1e-6));
    EXPECT_EQ(transform, QvTransform(m_a));
    EXPECT_FALSE(QvTransform().setRotation(Vector(0, -3, 0), 1e-6)); // its y axis
}

TEST_F(QvTransformTest, makesItsAxesPerpendicularAgain)
{
    Matrix skewed = m_a;
    // Spoils lengths and right angles together, so that normalizing the columns alone would not
    // repair the matrix.
    skewed(0, 0) += 0.1;
    skewed(1, 1) -= 0.2;
    skewed(2, 0) *= 1.5;
    skewed(0, 2) += 0.2;
    for (int axis = 0; axis < 3; ++axis) {
        QvTransform transform = skewed;
        EXPECT_FALSE(transform.isValid());
        transform.makeOrthonormal(axis);
        EXPECT_TRUE(transform.isValid());
        // The chosen axis may change only in length. The other two give way to it.
        Vector kept = skewed.column(axis).xyz();
        kept.normalize();
        EXPECT_EQ(transform.getMatrix().column(axis).xyz(), kept);
    }
    // With parallel x and y axes the z axis becomes the y axis.
    QvTransform flat(createRotationFromAxesT(Vector(1, 0, 0), Vector(1, 0, 0), Vector(0, 0, 1)));
    flat.makeOrthonormal(0);
    expectNear(flat, createRotationFromAxesT(Vector(1, 0, 0), Vector(0, 0, 1), Vector(0, -1, 0)));
}

TEST_F(QvTransformTest, isValidOnlyAsARigidTransform)
{
    EXPECT_TRUE(QvTransform::kIdentity.isValid());
    EXPECT_TRUE(QvTransform(m_b).isValid());
    EXPECT_FALSE(QvTransform(createScaleT(1.0, 1.0, 1.001)).isValid());
    EXPECT_FALSE(QvTransform(createScaleT(1.0, 1.0, -1.0)).isValid());
    for (int row = 0; row < 4; ++row) {
        // Here the loop variable picks the column within the last row, so each of its four
        // elements is disturbed once. Below it picks a diagonal element for the NaN, which must
        // fail although it compares false with everything.
        Matrix broken;
        broken(3, row) += 1e-3;
        EXPECT_FALSE(QvTransform(broken).isValid()) << row;
        broken = Matrix();
        broken(row, row) = std::numeric_limits<double>::quiet_NaN();
        EXPECT_FALSE(QvTransform(broken).isValid()) << row;
    }
    EXPECT_TRUE(QvTransform::kIdentity.isIdentity(0));
    // The offset is negative, so the tolerance has to be held against its magnitude.
    EXPECT_FALSE(QvTransform(createTranslationT(0.0, 0.0, -0.2)).isIdentity(0.1));
}

TEST_F(QvTransformTest, interpolatesBetweenPoses)
{
    QvTransform const from = pose({0, 2, 0}, {0, 0, 1}, 1);
    QvTransform const to = pose({4, 0, 0}, {0, 0, 1}, 2);
    QvTransform transform = m_counting;
    // A quarter of the way, x is 0 + 4 / 4 = 1, y is 2 - 2 / 4 = 1.5 and the angle is 1 + 1 / 4 =
    // 1.25.
    expectNear(transform.interpolate(from, to, 0.25), pose({1, 1.5, 0}, {0, 0, 1}, 1.25));
    // Only the rotation moves on, to 1.5. The position remains from the call before, where halfway
    // would be (2, 1, 0).
    expectNear(transform.interpolateRotation(from, to, 0.5), pose({1, 1.5, 0}, {0, 0, 1}, 1.5));
}

TEST_F(QvTransformTest, isMadeFromAnglesAndVectors)
{
    Vector const angles(0.1, 0.2, 0.3);
    expectNear(
        QvTransform({7, 8, 9}, Qv::QvEulerAngles(angles, {})), composeT(Vector(1, 1, 1), angles, Vector(7, 8, 9), 1.0));
    Vector const a(1, 2, 3);
    Vector const b(4, 5, 6);
    // The two functions take their arguments in opposite order. Here column j is a[j] * b, so the
    // first column is (4, 5, 6).
    EXPECT_EQ(QvTransform::outerProduct3x3(a, b), QvTransform(createRotationFromOuterProductT(b, a)));
}

} // namespace
