#include "QvMath/Scalar.h"

#include "QvMath/Quaternion.h"
#include "QvMath/Transformation.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>

namespace {

TEST(ScalarTest, comparesSmallNumbersByDifferenceAndOthersByRatio)
{
    using Qv::QV_ARE_EQUAL;
    constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
    struct Case
    {
        double a;
        double b;
        bool areEqual;
    };

    for (auto const& [a, b, areEqual] : {Case{0, 0, true}, Case{0, 5e-15, true}, Case{0, 2e-14, false},
             Case{1, 1 + 5e-15, true}, Case{1, 1 + 1e-13, false}, Case{1e20, 1e20 * (1 + 1e-15), true},
             Case{-1, 1, false}, Case{kNaN, kNaN, false}, Case{0, kNaN, false}, Case{kNaN, 1, false}}) {
        EXPECT_EQ(QV_ARE_EQUAL(a, b), areEqual) << a << " and " << b;
        EXPECT_EQ(QV_ARE_EQUAL(b, a), areEqual) << b << " and " << a;
    }
    EXPECT_EQ(Qv::QV_SMALL_REAL<double>::epsilon, 0x1.6849b8p-47); // not the double nearest to 1e-14
}

template <class T>
class ArcSine : public testing::Test
{
};

using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(ArcSine, Precisions);

TYPED_TEST(ArcSine, QuarterTurnsHaveAnglesWhateverTheirRounding)
{
    using namespace QvMath;
    auto const quarter = std::numbers::pi_v<TypeParam> / 2;
    QuaternionT<TypeParam> const aboutY({0, 1, 0}, quarter);
    for (int i = 0; i < 1000; ++i) {
        TypeParam const angle = TypeParam(0.006) * i;
        Vector3T<TypeParam> angles;
        (QuaternionT<TypeParam>({0, 0, 1}, angle) * aboutY).toEulerXYZ(&angles);
        ASSERT_NEAR(angles.y(), quarter, 2e-3) << angle;
        auto const matrix = Transformation::createRotationT(QuaternionT<TypeParam>({1, 0, 0}, angle) * aboutY);
        ASSERT_NEAR(Transformation::getRotationT(matrix, false).y(), quarter, 2e-3) << angle;
    }
    EXPECT_TRUE(std::isnan(arcSine(TypeParam(1.001)))) << "no rotation";
}

} // namespace
