/*
 * Checks the conversion between Euler angles and matrices for the different axis orders. Expected
 * matrices are built independently as a product of three single turns, and round trips go from
 * angles to a matrix and back. Different angles can describe one rotation, so most checks compare
 * matrices and compare angles only where they are unique.
 */
#include "Qv/QvEulerAngles.h"

#include "QvMath/Matrix44.h"
#include "QvMath/Transformation.h"

#include "Near.h"

#include <gtest/gtest.h>

#include <array>
#include <numbers>
#include <sstream>

namespace {

using Matrix = QvMath::Matrix44T<double>;
using Vector = QvMath::Vector3T<double>;
using Qv::QvEulerAngles;
using Order = QvEulerAngles::eEulerOrder;

constexpr double kPi = std::numbers::pi;

Matrix matrixOf(QvEulerAngles const& angles)
{
    // Has to start as the identity, because toMatrix44 writes the rotation part only.
    Matrix matrix;
    angles.toMatrix44(matrix);
    return matrix;
}

QvEulerAngles anglesOf(Matrix const& matrix, Order order)
{
    QvEulerAngles angles;
    angles.fromMatrix44(matrix, order);
    return angles;
}

void expectNear(Matrix const& actual, Matrix const& expected)
{
    EXPECT_TRUE(isNear(actual, expected, 1e-13));
}

/// The product of three turns; the last one applies first.
Matrix turns(std::array<int, 3> const& axes, std::array<double, 3> const& angles)
{
    Matrix product;
    for (int i = 0; i < 3; ++i) {
        Vector axis;
        axis[axes[i]] = 1;
        product = Matrix::multiply(product, QvMath::Transformation::createRotationT(axis, angles[i]));
    }
    return product;
}

TEST(QvEulerAnglesTest, turnsAboutTheAxesOfItsOrder)
{
    constexpr double a = 0.1;
    constexpr double b = 0.5;
    constexpr double c = 0.3;

    struct Case
    {
        // Bits 3 and 4 give the first axis, bit 2 reverses the cycle of the axes, bit 1 repeats
        // the first axis at the end, and bit 0 swaps the outer angles. So 21 = 16 + 4 + 1 starts
        // at axis 2, goes on to 1 and 0, and takes c, b, a.
        int order;
        std::array<int, 3> axes;
        std::array<double, 3> angles;
    };

    // With bit 5 the matrix is the transpose of Shoemake's: the turns in reverse order and direction.
    for (auto const& [order, axes, angles] : {Case{0, {0, 1, 2}, {a, b, c}}, Case{2, {0, 1, 0}, {a, b, c}},
             Case{4, {0, 2, 1}, {a, b, c}}, Case{8, {1, 2, 0}, {a, b, c}}, Case{20, {2, 1, 0}, {a, b, c}},
             Case{21, {2, 1, 0}, {c, b, a}}, Case{32, {0, 1, 2}, {-a, -b, -c}}, Case{53, {2, 1, 0}, {-c, -b, -a}}}) {
        SCOPED_TRACE(order);
        expectNear(matrixOf(QvEulerAngles(Vector(a, b, c), Order(order))), turns(axes, angles));
    }
}

TEST(QvEulerAnglesTest, comesBackFromAMatrixInEveryOrder)
{
    for (int code = 0; code < 48; ++code) {
        // Codes 24 to 31 are left out, since they would name a first axis 3; 24 to 47 become 32 to
        // 55.
        Order const order = Order(code < 24 ? code : code + 8);
        SCOPED_TRACE(order);
        for (Vector const& v : {Vector(0.1, 0.5, 0.3), Vector(-1.2, 1.1, 0.4), Vector(0.3, -0.7, 1.5)}) {
            QvEulerAngles const angles(v, order);
            QvEulerAngles const back = anglesOf(matrixOf(angles), order);
            expectNear(matrixOf(back), matrixOf(angles));
            bool const isRepeating = order & 2;
            if (!isRepeating) {
                EXPECT_TRUE(QvEulerAngles::areEqualTolAndSameOrder(back, angles, 1e-12));
            }
        }
    }
    // With a repeated axis, turning both outer angles by pi and negating the middle one gives the
    // same rotation, and this is the form that comes back.
    QvEulerAngles const repeating(Vector(0.1, 0.5, 0.3), Order(2));
    EXPECT_TRUE(QvEulerAngles::areEqualTol(
        anglesOf(matrixOf(repeating), Order(2)), QvEulerAngles(Vector(0.1 - kPi, -0.5, 0.3 - kPi), Order(2)), 1e-12));
}

TEST(QvEulerAnglesTest, givesOneAngleTheWholeTurnWhenTwoAxesCoincide)
{
    for (Order const order : {Order(0), Order(32), Order(4)}) {
        // A middle angle of pi / 2 lays the first axis on the third, so the outer angles act as
        // one. For order 0 only their sum 0.4 + 0.1 = 0.5 can be told from the matrix, and the
        // third angle becomes 0.
        Matrix const matrix = matrixOf(QvEulerAngles(Vector(0.4, kPi / 2, 0.1), order));
        QvEulerAngles const angles = anglesOf(matrix, order);
        EXPECT_EQ(angles.getAngles().z(), 0);
        expectNear(matrixOf(angles), matrix);
    }
}

TEST(QvEulerAnglesTest, writesNothingButTheRotation)
{
    Matrix matrix = Matrix::kZero;
    matrix.column(3) = QvMath::Vector4T<double>(1, 2, 3, 4);
    matrix(3, 0) = 5;
    QvEulerAngles().toMatrix44(matrix);
    EXPECT_EQ(matrix, Matrix(1, 0, 0, 5, 0, 1, 0, 0, 0, 0, 1, 0, 1, 2, 3, 4));
}

TEST(QvEulerAnglesTest, comparesRotationsOfDifferentOrders)
{
    Vector const v(0.1, 0.2, 0.3);
    EXPECT_EQ(QvEulerAngles::getEulerAngles(v, Order(5), Order(5)), v);
    QvEulerAngles const xyz(v, Order(0));
    QvEulerAngles const zyx(QvEulerAngles::getEulerAngles(v, Order(0), Order(20)), Order(20));
    expectNear(matrixOf(zyx), matrixOf(xyz));
    EXPECT_TRUE(QvEulerAngles::areEqualTol(xyz, zyx, 1e-10));
    EXPECT_FALSE(QvEulerAngles::areEqualTolAndSameOrder(xyz, zyx, 1e-10));
    // The same three numbers in another order are another rotation.
    EXPECT_FALSE(QvEulerAngles::areEqualTol(xyz, QvEulerAngles(v, Order(20)), 1e-10));
}

TEST(QvEulerAnglesTest, prints)
{
    std::ostringstream text;
    text.precision(3);
    // Angles are written with 17 digits whatever the stream is set to, and its own precision of 3
    // must be back for the number that follows.
    text << QvEulerAngles(Vector(1, 2, 3), Order(33)) << " " << QvEulerAngles(Vector(0.1, 0, 0), Order(0)) << " "
         << 1.23456;
    EXPECT_EQ(text.str(), "[1 2 3 order: 33] [0.10000000000000001 0 0 order: 0] 1.23");
}

} // namespace
