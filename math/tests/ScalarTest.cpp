/*
 * Checks that the scalar comparison is symmetric, switches from absolute to relative tolerance,
 * and never finds NaN equal to anything.
 */
#include "QvMath/Scalar.h"

#include <gtest/gtest.h>

#include <limits>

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

    // The pair at 1e20 differs by about 1e5 yet counts as equal, while 1e-13 is too much next to
    // 1.
    for (auto const& [a, b, areEqual] : {Case{0, 0, true}, Case{0, 5e-15, true}, Case{0, 2e-14, false},
             Case{1, 1 + 5e-15, true}, Case{1, 1 + 1e-13, false}, Case{1e20, 1e20 * (1 + 1e-15), true},
             Case{-1, 1, false}, Case{kNaN, kNaN, false}, Case{0, kNaN, false}, Case{kNaN, 1, false}}) {
        EXPECT_EQ(QV_ARE_EQUAL(a, b), areEqual) << a << " and " << b;
        EXPECT_EQ(QV_ARE_EQUAL(b, a), areEqual) << b << " and " << a;
    }
    EXPECT_EQ(Qv::QV_SMALL_REAL<double>::epsilon, 0x1.6849b8p-47); // not the double nearest to 1e-14
}

} // namespace
