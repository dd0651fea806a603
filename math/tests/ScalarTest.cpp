#include "QvMath/Scalar.h"

#include "QvMath/Quaternion.h"
#include "QvMath/Transformation.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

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
