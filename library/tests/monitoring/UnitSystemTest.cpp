/*
 * Checks the static conversions and unit symbols of both unit systems, and the names of dimensions
 * and enumeration values. A table drives the regular cases, where nothing may be logged; a
 * dimension without US units must give its value back unchanged and log one warning.
 */
#include "monitoring/UnitSystem.h"

#include "Qv/QvEnum.h"
#include "RecordedLog.h"

#include <gtest/gtest.h>

using Dimension = Qv::QvPhysicalDimension;
using QvSim::UnitSystem;

TEST(UnitSystem, ShowsValuesInTheUnitsOfBothSystems)
{
    RecordedLog const log;

    // Each row gives the expected results for the value 1. Temperature shows that an offset is
    // applied too: 1 * 1.8 + 32 = 33.8.
    struct
    {
        Dimension::ePhysicalDimension dimension;
        Dimension::eDimensionHint hint;
        double metric;
        // The degree sign is the single byte B0. In the temperature row it stands in a literal of
        // its own, because C and F are hexadecimal digits and would otherwise be read as part of
        // the escape.
        char const* metricSymbol;
        double us;
        char const* usSymbol;
    } const cases[] = {
        {Dimension::kLength, Dimension::kStandard, 1, "m", 3.2808399, "ft"},
        {Dimension::kLength, Dimension::kLengthKm, 0.001, "km", 0.000621371, "mi"},
        {Dimension::kMass, Dimension::kSpeedKmPerHour, 1, "kg", 2.2046226, "lb"}, // a hint of another dimension
        {Dimension::kAngle, Dimension::kStandard, 57.2957795, "\xB0", 57.2957795, "\xB0"},
        {Dimension::kLiquidVolume, Dimension::kStandard, 1, "L", 0.264172, "gal"},
        {Dimension::kBladeEfficiency, Dimension::kBladeEfficiencyTonneKmPerLitre, 0.000001, "t.km/L", 0.000002592797,
            "t.mpg"},
        {Dimension::kTemperature, Dimension::kStandard, 1,
            "\xB0"
            "C",
            33.8,
            "\xB0"
            "F"},
    };

    for (auto const& expected : cases) {
        auto const& [dimension, hint, metric, metricSymbol, us, usSymbol] = expected;
        EXPECT_DOUBLE_EQ(UnitSystem::convertTo(1, dimension, UnitSystem::kMetric, hint), metric);
        EXPECT_DOUBLE_EQ(UnitSystem::convertTo(1, dimension, UnitSystem::kUSCustomary, hint), us);
        EXPECT_STREQ(UnitSystem::getUnitSymbol(dimension, UnitSystem::kMetric, hint), metricSymbol);
        EXPECT_STREQ(UnitSystem::getUnitSymbol(dimension, UnitSystem::kUSCustomary, hint), usSymbol);
        // The symbol of the dimension itself has to agree with the metric one.
        EXPECT_STREQ(Dimension::getUnitSymbol(dimension, hint), metricSymbol);
    }
    EXPECT_TRUE(log.messages().empty());
}

TEST(UnitSystem, WarnsAboutADimensionWithoutUnitsInUSCustomaryOnly)
{
    RecordedLog const log;
    auto const dimension = Dimension::kReciprocalOfLinearSpringConstant;
    // Metric gives the value back without a word, so the one message counted below comes from the
    // US conversion.
    EXPECT_EQ(UnitSystem::convertTo(7, dimension, UnitSystem::kMetric, Dimension::kStandard), 7);
    EXPECT_TRUE(log.messages().empty());
    EXPECT_EQ(UnitSystem::convertTo(7, dimension, UnitSystem::kUSCustomary, Dimension::kStandard), 7);
    // Stops the test here if there is no message, as the next check reads the first one.
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text,
        "UnitSystem: No conversions to US Customary unit for Reciprocal of a linear spring constant");
    EXPECT_STREQ(UnitSystem::getUnitSymbol(dimension, UnitSystem::kUSCustomary, Dimension::kStandard), "");
}

TEST(UnitSystem, NamesDimensionsExactly)
{
    EXPECT_EQ(UnitSystem::getPhysicalDimensionFromString("Temperature"), Dimension::kTemperature);
    // Upper and lower case matter, and an unknown name gives kNone.
    EXPECT_EQ(UnitSystem::getPhysicalDimensionFromString("temperature"), Dimension::kNone);
    EXPECT_EQ(UnitSystem::getStringFromPhysicalDimension(Dimension::kPercentage), "Percentage %");
    // Enumerations are looked up by their qualified type name. These checks tie the numbers 7 and
    // 1 to their texts, so reordering the enumerators would show here.
    EXPECT_EQ(
        Qv::QvEnum::getEnumeration("Qv::QvPhysicalDimension::eDimensionHint").getStringFromValue(7), "Speed m/min");
    EXPECT_EQ(Qv::QvEnum::getEnumeration("QvSim::UnitSystem::eType").getStringFromValue(1), "US Customary");
}
