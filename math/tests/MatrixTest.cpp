/*
 * Checks 4x4 matrices in storage order, products, inverses, determinants and comparison, with the
 * typed tests running once for float and once for double. Constructor arguments fill one column
 * after the other, so a matrix written out here reads as the transpose of the usual notation.
 * Vectors are columns, and in a product the right factor applies first.
 */
#include "QvMath/Matrix44.h"

#include "Near.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>
#include <stdexcept>
#include <string>
#include <type_traits>

namespace {

template <class T>
class MatrixTest : public testing::Test
{
protected:
    using Matrix = QvMath::Matrix44T<T>;
    using Vector = QvMath::Vector4T<T>;

    // Each value tells its place: element (row, column) is 4 * column + row + 1, so (0, 1) is 5.
    Matrix const m_counting{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
};

using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(MatrixTest, Precisions);

TYPED_TEST(MatrixTest, isStoredColumnByColumn)
{
    using T = TypeParam;
    using Matrix = typename TestFixture::Matrix;
    using Vector = typename TestFixture::Vector;
    Matrix m = this->m_counting;
    EXPECT_EQ(m(1, 0), 2);
    EXPECT_EQ(m(0, 1), 5);
    EXPECT_EQ(m.row(0), Vector(1, 5, 9, 13));
    EXPECT_EQ(this->m_counting.column(3), Vector(13, 14, 15, 16));
    // column() refers into the matrix itself, so this write must show up in the raw array at 4 * 3
    // + 0 = 12.
    m.column(3).x() = 99;
    EXPECT_EQ(static_cast<T*>(m)[12], 99);
    EXPECT_EQ(m.transpose()(3, 0), 99);

    // The first index of the array is the column: {1, 2, 3} becomes the first column, and the rest
    // is filled from the identity.
    double const rotation[3][3] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
    EXPECT_EQ(Matrix(rotation), Matrix(1, 2, 3, 0, 4, 5, 6, 0, 7, 8, 9, 0, 0, 0, 0, 1));
    EXPECT_EQ(Matrix::kIdentity, Matrix(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1));
    EXPECT_EQ(Matrix::kZero.column(0) + Matrix::kZero.column(3), Vector());
}

TEST(MatrixDoublesTest, onlyADoubleMatrixHoldsDoubles)
{
    QvMath::Matrix44T<double> doubles;
    double(*columns)[4] = doubles;
    columns[3][1] = 7;
    EXPECT_EQ(doubles(1, 3), 7);

    // The second argument only carries the target type, since a lambda's template parameter is
    // awkward to name in a call. An empty result means that nothing was thrown.
    auto const messageOf = []<class Columns>(auto& matrix, std::type_identity<Columns>) -> std::string {
        try {
            static_cast<void>(static_cast<Columns>(matrix));
        } catch (std::invalid_argument const& error) {
            return error.what();
        }
        return {};
    };
    QvMath::Matrix44T<float> floats;
    QvMath::Matrix44T<float> const constantFloats;
    EXPECT_EQ(messageOf(floats, std::type_identity<double(*)[4]>()),
        "Matrix44T<float>::operator Qv::QvReal4*(): Cannot return an array of double as a pointer to float");
    EXPECT_EQ(messageOf(constantFloats, std::type_identity<double const(*)[4]>()),
        "Matrix44T<double>::operator Qv::QvReal4*(): Cannot return an array of float as a pointer to double");
}

TYPED_TEST(MatrixTest, multiplies)
{
    using Matrix = typename TestFixture::Matrix;
    using Vector = typename TestFixture::Vector;
    Matrix const translation(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 1, 2, 3, 1);
    Matrix const quarterTurn(0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1);
    Matrix const turnThenMove = Matrix::multiply(translation, quarterTurn);
    EXPECT_EQ(Matrix::multiplyWithVector(turnThenMove, Vector(5, 0, 0, 1)), Vector(1, 7, 3, 1));
    // The last column of the right factor is (1, 2, 3, 1), so the first element of the last column
    // becomes 1 + 2 * 5 + 3 * 9 + 13 = 51.
    EXPECT_EQ(Matrix::multiply(this->m_counting, turnThenMove),
        Matrix(5, 6, 7, 8, -1, -2, -3, -4, 9, 10, 11, 12, 51, 58, 65, 72));
    EXPECT_EQ(Matrix::divide(Matrix::multiply(this->m_counting, 4), 2)(3, 3), 32);

    // This shortcut holds only for a rotation with a translation: it transposes the rotation and
    // turns the negated translation back, here (1, 2, 3) to (-2, 1, -3).
    Matrix const inverse = turnThenMove.inverse_orthogonal();
    EXPECT_EQ(inverse, Matrix(0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, -2, 1, -3, 1));
    EXPECT_EQ(turnThenMove.inverse(), inverse);
}

TYPED_TEST(MatrixTest, invertsAnyRegularMatrix)
{
    using T = TypeParam;
    using Matrix = typename TestFixture::Matrix;
    // Worked out by hand: rows 2 0 0 1, 0 3 0 0, 1 0 1 0, 0 4 0 5.
    EXPECT_EQ(Matrix(2, 0, 1, 0, 0, 3, 0, 4, 0, 0, 1, 0, 1, 0, 0, 5).determinant(), 30);

    std::mt19937 random(1);
    std::uniform_real_distribution<T> number(-1, 1);
    for (int round = 0; round < 1000; ++round) {
        Matrix m;
        for (int i = 0; i < 16; ++i) {
            // The diagonal is at least 3, while the other three elements of a row add up to at
            // most 3 in size.
            m(i % 4, i / 4) = number(random) + (i % 5 == 0 ? 4 : 0); // far from singular
        }
        double const precision = 32 * std::numeric_limits<T>::epsilon();
        EXPECT_TRUE(isNear(Matrix::multiply(m, m.inverse()), Matrix::kIdentity, precision));
        EXPECT_NEAR(m.determinant() * m.inverse().determinant(), 1, precision);
    }
}

TYPED_TEST(MatrixTest, answersALargeMatrixForASingularOne)
{
    using T = TypeParam;
    using Matrix = typename TestFixture::Matrix;
    EXPECT_EQ(Matrix::kZero.inverse(), Matrix::kZero);
    constexpr T kLargest = T(1) / T(1e-5);
    for (T const sign : {T(1), T(-1)}) {
        T const tiny = sign * std::numeric_limits<T>::epsilon() / 16;
        Matrix const flat(2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 0, 0, 0, tiny);
        // The determinant is 8 * tiny, and its reciprocal is limited to 100000 with the sign kept.
        // The cofactor 8 times that limit gives 800000 instead of 1 / tiny.
        EXPECT_EQ(flat.inverse()(3, 3), sign * 8 * kLargest);
    }
}

TYPED_TEST(MatrixTest, comparesWithATolerance)
{
    using T = TypeParam;
    using Matrix = typename TestFixture::Matrix;
    Matrix other = this->m_counting;
    other(3, 3) = T(16.1);
    EXPECT_NE(other, this->m_counting);
    // The tolerance is relative: 0.1 of 16 is about 0.0062, which passes at 0.007 and fails at
    // 0.006.
    EXPECT_TRUE(other.isEqual(this->m_counting, T(0.007))); // of 16
    EXPECT_FALSE(Matrix::areEqualTol(other, this->m_counting, 0.006));
    EXPECT_TRUE(other.isFinite());
    other(2, 1) = std::numeric_limits<T>::quiet_NaN();
    EXPECT_FALSE(other.isEqual(other, 0));
    EXPECT_FALSE(other.isFinite());
}

} // namespace
