/*
 * Checks how colours compare, how they are converted from hue, saturation and value, and how two
 * sources make random ones. QvColor draws from the shared std::rand, so its test seeds that first,
 * while each RandomColorGenerator starts its own fixed sequence. The comparisons are exact, so
 * expected values have to be computed just as the code rounds them.
 */
#include "Qv/QvColor.h"
#include "Qv/RandomColorGenerator.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <limits>
#include <ostream>

namespace Qv {

// The test framework finds this through the namespace of its argument, so it has to stay in Qv.
static void PrintTo(QvColor const& color, std::ostream* out)
{
    *out << color.r << ' ' << color.g << ' ' << color.b << ' ' << color.a;
}

} // namespace Qv

namespace {

using Qv::QvColor;

TEST(QvColor, ComparesEveryComponentExactly)
{
    QvColor const color(0.25f, 0.5f, 0.75f, 1.0f);
    EXPECT_EQ(color, QvColor(0.25f, 0.5f, 0.75f));
    EXPECT_NE(color, QvColor(0.3f, 0.5f, 0.75f, 1.0f));
    EXPECT_NE(color, QvColor(0.25f, 0.6f, 0.75f, 1.0f));
    EXPECT_NE(color, QvColor(0.25f, 0.5f, 0.8f, 1.0f));
    EXPECT_NE(color, QvColor(0.25f, 0.5f, 0.75f, 0.9f));

    // A NaN differs from itself, and so does a colour that contains one.
    QvColor const broken(0.0f, std::numeric_limits<float>::quiet_NaN(), 0.0f);
    EXPECT_FALSE(broken == broken);
    EXPECT_TRUE(broken != broken);
}

TEST(QvColor, ConvertsHueSaturationAndValue)
{
    // Hue 90 lies halfway between yellow at 60 and green at 120, so red is 0.5. With hue 30 and
    // both others 0.5 the highest channel is 0.5, the lowest 0.5 * (1 - 0.5) = 0.25 and the middle
    // one 0.375. Without saturation the hue has no effect.
    struct
    {
        float hue, saturation, value;
        QvColor expected;
    } const cases[] = {
        {0, 1, 1, QvColor::RED},
        {60, 1, 1, QvColor::YELLOW},
        {90, 1, 1, {0.5f, 1, 0}},
        {120, 1, 1, QvColor::GREEN},
        {150, 1, 1, {0, 1, 0.5f}},
        {180, 1, 1, QvColor::CYAN},
        {240, 1, 1, QvColor::BLUE},
        {270, 1, 1, {0.5f, 0, 1}},
        {330, 1, 1, {1, 0, 0.5f}},
        {30, 0.5f, 0.5f, {0.5f, 0.375f, 0.25f}},
        {77, 0, 0.25f, {0.25f, 0.25f, 0.25f}},
        // Beyond the circle the last sixth's formula holds.
        {360, 1, 1, QvColor::MAGENTA},
        {-30, 1, 1, {1, 0, 0.5f}},
        {6e30f, 1, 1, QvColor::MAGENTA},
    };

    for (auto const& test : cases) {
        EXPECT_EQ(QvColor::HSVtoRGB(test.hue, test.saturation, test.value), test.expected) << "hue " << test.hue;
    }
}

TEST(QvColor, DrawsChannelsFromTheBytesOfRand)
{
    std::srand(7);
    int const first = std::rand();
    int const second = std::rand();
    // Seeding again makes the function see the same two draws. Red and green are the two lowest
    // bytes of the first, blue the lowest of the second. Division by 256 keeps them below 1.
    std::srand(7);
    EXPECT_EQ(QvColor::generateRandomColor(0.1),
        QvColor(first % 256 / 256.0f, first / 256 % 256 / 256.0f, second % 256 / 256.0f, 0.1f));
}

TEST(RandomColorGenerator, RepeatsItsSequence)
{
    // Outputs of the generator from seed 1: 16807, 282475249, 1622650073, 984943658, 1144108930, 470211272.
    // One of 256 values takes 8388607 draws: 16806 / 8388607 = 0, 282475248 / 8388607 = 33 and so on.
    QvSim::RandomColorGenerator generator;
    // Each colour takes three draws, for red, green and blue, and the second colour goes on where
    // the first stopped.
    EXPECT_EQ(generator.generateRandomColor(), QvColor(0.0f, 33 / 255.0f, 193 / 255.0f));
    EXPECT_EQ(generator.generateRandomColor(), QvColor(117 / 255.0f, 136 / 255.0f, 56 / 255.0f));
}

TEST(RandomColorGenerator, KeepsToItsBounds)
{
    QvSim::RandomColorGenerator generator;
    // Red is limited to 0 to 255. For green the upper bound lies below the lower one, which gives
    // 10 every time. Blue may reach both of its bounds.
    generator.setRandomColorBoundaries(-5, 300, 10, 5, 100, 102);
    bool redLow = false, redHigh = false;
    // With 256 values for red, 5000 draws leave hardly a chance of missing either end, and the
    // fixed sequence makes the outcome the same in each run.
    for (int i = 0; i < 5000; ++i) {
        QvColor const color = generator.generateRandomColor();
        redLow |= color.r == 0.0f;
        redHigh |= color.r == 1.0f;
        ASSERT_GE(color.r, 0.0f);
        ASSERT_LE(color.r, 1.0f);
        ASSERT_EQ(color.g, 10 / 255.0f);
        ASSERT_GE(color.b, 100 / 255.0f);
        ASSERT_LE(color.b, 102 / 255.0f);
        ASSERT_EQ(color.a, 1.0f);
    }
    EXPECT_TRUE(redLow && redHigh);
}

} // namespace
