/*
 * Converts values between the units that fields use and the metric or US customary units shown to
 * people, and supplies the matching symbols. Each request goes through findUnit(), which searches
 * one sorted table by dimension and hint and falls back to the standard hint, then to a
 * placeholder without a unit. Temperature is converted apart from the table because it needs an
 * offset as well as a factor. The enum registrations provide the texts for translating dimensions
 * to and from names.
 */
#include "ConvertFromDisplayed.h"

#include "Qv/QvEnum.h"
#include "QvPlatform/Log.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace QvSim {
namespace {

using Dimension = Qv::QvPhysicalDimension;
using EnumType = QvEnumTable::EnumType;

// The registrations run during static initialisation, so a name lookup from another file's static
// initialiser may come before them.
Qv::QvEnum::Register const sUnitSystems(EnumType(&typeid(UnitSystem::eType), "QvSim::UnitSystem::eType")
                                            .addValue(UnitSystem::kMetric, "Metric")
                                            .addValue(UnitSystem::kUSCustomary, "US Customary"));

// These texts are what getPhysicalDimensionFromString() matches and
// getStringFromPhysicalDimension() returns, so rewording one changes which names are accepted.
// Having a name here does not imply a unit: the two reciprocal spring constants have no row in
// kUnits and are converted with factor 1.
Qv::QvEnum::Register const sDimensions(
    EnumType(&typeid(Dimension::ePhysicalDimension), "Qv::QvPhysicalDimension::ePhysicalDimension")
        .addValue(Dimension::kNone, "None")
        .addValue(Dimension::kLength, "Length")
        .addValue(Dimension::kVolume, "Volume")
        .addValue(Dimension::kMass, "Mass")
        .addValue(Dimension::kTime, "Time")
        .addValue(Dimension::kAngle, "Angle")
        .addValue(Dimension::kLinearSpeed, "Linear speed")
        .addValue(Dimension::kLinearAcceleration, "Linear acceleration")
        .addValue(Dimension::kAngularSpeed, "Angular speed")
        .addValue(Dimension::kAngularAcceleration, "Angular acceleration")
        .addValue(Dimension::kForce, "Force")
        .addValue(Dimension::kTorque, "Torque")
        .addValue(Dimension::kEnergy, "Energy")
        .addValue(Dimension::kWork, "Work")
        .addValue(Dimension::kPower, "Power")
        .addValue(Dimension::kMomentInertia, "Moment inertia")
        .addValue(Dimension::kSpringConstantLinear, "Spring constant linear")
        .addValue(Dimension::kSpringDampingLinear, "Spring damping linear")
        .addValue(Dimension::kUnitLengthSpringConstantLinear, "Unit Length Spring constant linear")
        .addValue(Dimension::kUnitLengthSpringDampingLinear, "Unit Length Spring damping linear")
        .addValue(Dimension::kKineticLoss, "Kinetic loss")
        .addValue(Dimension::kPercentage, "Percentage %")
        .addValue(Dimension::kNormalized, "Normalized")
        .addValue(Dimension::kSpringConstantAngular, "Spring constant angular")
        .addValue(Dimension::kSpringDampingAngular, "Spring damping angular")
        .addValue(Dimension::kUnitLengthSpringConstantAngular, "Unit Length Spring constant angular")
        .addValue(Dimension::kUnitLengthSpringDampingAngular, "Unit Length Spring damping angular")
        .addValue(Dimension::kDampingLinearVelocity, "Damping linear velocity")
        .addValue(Dimension::kDampingAngularVelocity, "Damping angular velocity")
        .addValue(Dimension::kDensity, "Density")
        .addValue(Dimension::kLinearDensity, "Linear Density")
        .addValue(Dimension::kMomentum, "Momentum")
        .addValue(Dimension::kCount, "Count")
        .addValue(Dimension::kTransformationMatrixWithoutScale, "Transformation matrix without scale")
        .addValue(Dimension::kTransformationMatrix, "Transformation matrix")
        .addValue(Dimension::kPressure, "Pressure")
        .addValue(Dimension::kScale, "Scale")
        .addValue(Dimension::kReciprocalOfLinearSpringConstant, "Reciprocal of a linear spring constant")
        .addValue(Dimension::kReciprocalOfAngularSpringConstant, "Reciprocal of a angular spring constant")
        .addValue(Dimension::kFrequency, "Frequency")
        .addValue(Dimension::kSurfaceDensity, "Surface density")
        .addValue(Dimension::kAngularKineticLoss, "Angular kinetic loss")
        .addValue(Dimension::kArea, "Area")
        .addValue(Dimension::kVolumeFlowRate, "Volume flow rate")
        .addValue(Dimension::kLiquidVolume, "Liquid volume")
        .addValue(Dimension::kLiquidVolumeRate, "Liquid volume rate")
        .addValue(Dimension::kRotationRate, "Rotation rate")
        .addValue(Dimension::kBucketEfficiencyOverFuel, "Bucket efficiency wrt fuel consumption")
        .addValue(Dimension::kBucketEfficiencyOverTime, "Bucket efficiency over time")
        .addValue(Dimension::kBladeEfficiency, "Blade efficiency")
        .addValue(Dimension::kTemperature, "Temperature"));

// The unit search compares the enum values of the hints, not these texts, so a new hint takes
// effect only through a row in kUnits.
Qv::QvEnum::Register const sHints(
    EnumType(&typeid(Dimension::eDimensionHint), "Qv::QvPhysicalDimension::eDimensionHint")
        .addValue(Dimension::kStandard, "Standard")
        .addValue(Dimension::kSpeedKmPerHour, "Speed km/h")
        .addValue(Dimension::kMassTonne, "Mass tonne")
        .addValue(Dimension::kPowerKW, "Power kW")
        .addValue(Dimension::kPressureKPa, "Pressure kPa")
        .addValue(Dimension::kBucketEfficiencyTonnePerLitre, "Bucket efficiency tonne/L")
        .addValue(Dimension::kBucketEfficiencyTonnePerHour, "Bucket efficiency tonne/h")
        .addValue(Dimension::kSpeedMetrePerMinute, "Speed m/min")
        .addValue(Dimension::kBladeEfficiencyKgKmPerLitre, "Blade efficiency kg*km/L")
        .addValue(Dimension::kBladeEfficiencyTonneKmPerLitre, "Blade efficiency tonne*km/L")
        .addValue(Dimension::kLengthKm, "Length km")
        .addValue(Dimension::kLengthMm, "Length mm")
        .addValue(Dimension::kPressureBar, "Pressure bar"));

/// How values of a dimension are shown. The factors turn a field's value into the displayed one. Symbols are texts in
/// ISO 8859-1.
struct Unit
{
    // Dimension and hint together form the key of a row. Rows must be sorted by it in the order of
    // the enum values, so a new row goes where its enum values place it, and moving an enumerator
    // can mean moving rows too.
    Dimension::ePhysicalDimension dimension;
    Dimension::eDimensionHint hint;
    // A hex escape swallows all hex digits that follow it. Since C and F are such digits, the
    // temperature symbols are written as two adjacent literals, which keeps the degree sign a
    // single character.
    char const* metricSymbol;
    // Multiplied in to show a value and divided out to read one back. Angles are held in radians,
    // so 57.2957795 turns 1 into about 57.3 degrees. A factor of 0 is reserved for kNoUnit and
    // must not appear in a table row.
    double metricFactor;
    char const* usSymbol;
    // Starts from the field's value, not from the metric display. Both power rows therefore carry
    // the same hp factor: 1000 W is shown as 1 kW with kPowerKW, and as 1.34102 hp with either
    // hint.
    double usFactor;

    // Orders by dimension first and by hint within a dimension; symbols and factors play no part.
    // It is constexpr so that the static_assert below can check the order of the table at compile
    // time.
    constexpr bool operator<(Unit const& other) const
    {
        return std::pair(dimension, hint) < std::pair(other.dimension, other.hint);
    }
};

// clang-format off
constexpr Unit kUnits[] = {
    {Dimension::kNone, Dimension::kStandard, "", 1, "", 1},
    {Dimension::kLength, Dimension::kStandard, "m", 1, "ft", 3.2808399},
    {Dimension::kLength, Dimension::kLengthKm, "km", 0.001, "mi", 0.000621371},
    {Dimension::kLength, Dimension::kLengthMm, "mm", 1000, "in", 39.3701},
    {Dimension::kVolume, Dimension::kStandard, "m\xB3", 1, "ft\xB3", 35.3146668825},
    {Dimension::kMass, Dimension::kStandard, "kg", 1, "lb", 2.2046226},
    {Dimension::kMass, Dimension::kMassTonne, "t", 0.001, "t", 0.00110231},
    {Dimension::kTime, Dimension::kStandard, "s", 1, "s", 1},
    {Dimension::kAngle, Dimension::kStandard, "\xB0", 57.2957795, "\xB0", 57.2957795},
    {Dimension::kLinearSpeed, Dimension::kStandard, "m/s", 1, "ft/s", 3.2808399},
    {Dimension::kLinearSpeed, Dimension::kSpeedKmPerHour, "km/h", 3.6, "mph", 2.236936292},
    {Dimension::kLinearSpeed, Dimension::kSpeedMetrePerMinute, "m/min", 60, "ft/min", 196.850394},
    {Dimension::kLinearAcceleration, Dimension::kStandard, "m/s\xB2", 1, "ft/s\xB2", 3.2808399},
    {Dimension::kAngularSpeed, Dimension::kStandard, "\xB0/s", 57.2957795, "\xB0/s", 57.2957795},
    {Dimension::kAngularAcceleration, Dimension::kStandard, "\xB0/s\xB2", 57.2957795, "\xB0/s\xB2", 57.2957795},
    {Dimension::kForce, Dimension::kStandard, "N", 1, "lbf", 0.224808},
    {Dimension::kTorque, Dimension::kStandard, "N.m", 1, "lbf.ft", 0.73755905623},
    {Dimension::kEnergy, Dimension::kStandard, "J", 1, "ft.lbf", 0.737562},
    {Dimension::kWork, Dimension::kStandard, "J", 1, "ft.lbf", 0.737562},
    {Dimension::kPower, Dimension::kStandard, "W", 1, "hp", 0.00134102},
    {Dimension::kPower, Dimension::kPowerKW, "kW", 0.001, "hp", 0.00134102},
    {Dimension::kMomentInertia, Dimension::kStandard, "kg.m\xB2", 1, "lb.ft\xB2", 23.7303602412},
    {Dimension::kSpringConstantLinear, Dimension::kStandard, "N/m", 1, "lbf/ft", 0.0685214784},
    {Dimension::kSpringDampingLinear, Dimension::kStandard, "kg/s", 1, "lb/s", 2.2046226},
    {Dimension::kUnitLengthSpringConstantLinear, Dimension::kStandard, "N", 1, "lbf", 0.224808},
    {Dimension::kUnitLengthSpringDampingLinear, Dimension::kStandard, "kg.m/s", 1, "lb.ft/s", 7.23301379052},
    {Dimension::kKineticLoss, Dimension::kStandard, "s/kg", 1, "s/lb", 0.453592},
    {Dimension::kPercentage, Dimension::kStandard, "%", 1, "%", 1},
    {Dimension::kNormalized, Dimension::kStandard, "", 1, "", 1},
    {Dimension::kSpringConstantAngular, Dimension::kStandard, "N.m/rad", 1, "lbf.ft/rad", 0.73755905623},
    {Dimension::kSpringDampingAngular, Dimension::kStandard, "kg.m\xB2/s.rad", 1, "lb.ft\xB2/s.rad", 23.7303602412},
    {Dimension::kUnitLengthSpringConstantAngular, Dimension::kStandard, "N.m\xB2/rad", 1, "lbf.ft\xB2/rad", 2.41981318032},
    {Dimension::kUnitLengthSpringDampingAngular, Dimension::kStandard, "kg.m\xB3/s.rad", 1, "lb.ft\xB3/s.rad", 77.8555127207},
    {Dimension::kDampingLinearVelocity, Dimension::kStandard, "kg/s", 1, "lb/s", 2.2046226},
    {Dimension::kDampingAngularVelocity, Dimension::kStandard, "kg.m\xB2/s", 1, "lb.ft\xB2/s", 23.7303602412},
    {Dimension::kDensity, Dimension::kStandard, "kg/m\xB3", 1, "lb/ft\xB3", 0.06242795995},
    {Dimension::kLinearDensity, Dimension::kStandard, "kg/m", 1, "lb/ft", 0.67196896848},
    {Dimension::kMomentum, Dimension::kStandard, "kg.m/s", 1, "lb.ft/s", 7.23301379052},
    {Dimension::kCount, Dimension::kStandard, "", 1, "", 1},
    {Dimension::kTransformationMatrixWithoutScale, Dimension::kStandard, "", 1, "", 1},
    {Dimension::kTransformationMatrix, Dimension::kStandard, "", 1, "", 1},
    {Dimension::kPressure, Dimension::kStandard, "Pa", 1, "psi", 0.00014503773800722},
    {Dimension::kPressure, Dimension::kPressureKPa, "kPa", 0.001, "psi", 0.00014503773800722},
    {Dimension::kPressure, Dimension::kPressureBar, "bar", 0.00001, "psi", 0.00014503773800722},
    {Dimension::kScale, Dimension::kStandard, "", 1, "", 1},
    {Dimension::kFrequency, Dimension::kStandard, "Hz", 1, "Hz", 1},
    {Dimension::kSurfaceDensity, Dimension::kStandard, "unit/ha", 1, "unit/acre", 0.404686267},
    {Dimension::kAngularKineticLoss, Dimension::kStandard, "s/kg.m\xB2", 1, "s/lb.ft\xB2", 0.0421401103833151},
    {Dimension::kArea, Dimension::kStandard, "m\xB2", 1, "ft\xB2", 10.7639},
    {Dimension::kVolumeFlowRate, Dimension::kStandard, "m\xB3/s", 1, "ft\xB3/s", 35.3146669},
    {Dimension::kLiquidVolume, Dimension::kStandard, "L", 1, "gal", 0.264172},
    {Dimension::kLiquidVolumeRate, Dimension::kStandard, "L/h", 1, "GPH", 0.264172},
    {Dimension::kRotationRate, Dimension::kStandard, "RPM", 1, "RPM", 1},
    {Dimension::kBucketEfficiencyOverFuel, Dimension::kStandard, "kg/L", 1, "lb/gal", 8.345403847},
    {Dimension::kBucketEfficiencyOverFuel, Dimension::kBucketEfficiencyTonnePerLitre, "t/L", 0.001, "t/gal", 0.0041727},
    {Dimension::kBucketEfficiencyOverTime, Dimension::kStandard, "kg/s", 1, "lb/s", 2.2046226},
    {Dimension::kBucketEfficiencyOverTime, Dimension::kBucketEfficiencyTonnePerHour, "t/h", 3.6, "t/h", 3.96832068},
    {Dimension::kBladeEfficiency, Dimension::kStandard, "kg.m/L", 1, "lb.mpg", 0.005185594},
    {Dimension::kBladeEfficiency, Dimension::kBladeEfficiencyKgKmPerLitre, "kg.km/L", 0.001, "lb.mpg", 0.005185594},
    {Dimension::kBladeEfficiency, Dimension::kBladeEfficiencyTonneKmPerLitre, "t.km/L", 0.000001, "t.mpg", 0.000002592797},
    {Dimension::kTemperature, Dimension::kStandard, "\xB0" "C", 1, "\xB0" "F", 1},
};
// clang-format on

static_assert(std::is_sorted(std::begin(kUnits), std::end(kUnits)));

// Stands for a dimension without any row. Its zero factors are the signal that findFactor() looks
// for, which sets it apart from the real kNone row, whose factor of 1 converts without a warning.
constexpr Unit kNoUnit{Dimension::kNone, Dimension::kStandard, "", 0, "", 0};

/// Null when there is no such row.
Unit const* findRow(Dimension::ePhysicalDimension dimension, Dimension::eDimensionHint hint)
{
    // Only the key matters for the comparison, so the remaining members are fillers.
    Unit const wanted{dimension, hint, "", 0, "", 0};
    // The binary search relies on the sorted order that the static_assert guarantees.
    Unit const* const row = std::lower_bound(std::begin(kUnits), std::end(kUnits), wanted);
    // The search yields the first row that is not below the wanted key, which may be a different
    // row or the end. For kTime with kLengthKm it passes the only kTime row, whose hint is lower,
    // and stops at kAngle; the second test then rejects that row.
    return row != std::end(kUnits) && !(wanted < *row) ? row : nullptr;
}

/// A hint that means nothing for the dimension asks for its standard unit.
Unit const& findUnit(Dimension::ePhysicalDimension dimension, Dimension::eDimensionHint hint)
{
    // For kTime with kLengthKm this first search fails, and the second one finds the row for
    // seconds.
    Unit const* row = findRow(dimension, hint);
    if (!row) {
        row = findRow(dimension, Dimension::kStandard);
    }
    // The reference stays valid, since both the table and kNoUnit last as long as the program.
    return row ? *row : kNoUnit;
}

/// The direction is for the warning about a dimension that has no unit.
double findFactor(Dimension::ePhysicalDimension dimension, UnitSystem::eType type, Dimension::eDimensionHint hint,
    char const* direction)
{
    Unit const& unit = findUnit(dimension, hint);
    // Any type other than US customary takes the metric factor.
    double const factor = type == UnitSystem::kUSCustomary ? unit.usFactor : unit.metricFactor;
    // All rows of kUnits have factors other than 0, so only kNoUnit gets past this point.
    if (factor != 0) {
        return factor;
    }
    // Metric stays silent, and the value simply passes through unchanged.
    if (type == UnitSystem::kUSCustomary) {
        Qv::LogWarn("UnitSystem: No conversions %s US Customary unit for %s", direction,
            UnitSystem::getStringFromPhysicalDimension(dimension).c_str());
    }
    // Leaves the value as it is, and spares convertFromDisplayed() a division by zero.
    return 1;
}

} // namespace

// Turns a field's value into the displayed one. A linear speed of 10 with kSpeedKmPerHour gives 10
// * 3.6 = 36 km/h, or 10 * 2.236936292 = 22.36936292 mph in US customary units.
double UnitSystem::convertTo(double value, ePhysicalDimension dimension, eType type, eDimensionHint hint)
{
    // Fahrenheit needs an offset, which a table row cannot express: 20 gives 20 * 1.8 + 32 = 68.
    // The temperature row in kUnits therefore serves only for its symbols, and the hint has no
    // influence here.
    if (dimension == Dimension::kTemperature) {
        return type == kUSCustomary ? value * 1.8 + 32 : value;
    }
    return value * findFactor(dimension, type, hint, "to");
}

// The inverse of convertTo(), provided that dimension, type and hint are the same as for the
// display: 36 km/h with kSpeedKmPerHour gives 36 / 3.6 = 10. Both directions share one factor, so
// a changed table row keeps them consistent.
double convertFromDisplayed(
    double value, UnitSystem::ePhysicalDimension dimension, UnitSystem::eType type, UnitSystem::eDimensionHint hint)
{
    // Mirrors the special case in convertTo(), with the offset removed before scaling: (68 - 32) /
    // 1.8 = 20. The two formulas must change together.
    if (dimension == Dimension::kTemperature) {
        return type == UnitSystem::kUSCustomary ? (value - 32) / 1.8 : value;
    }
    return value / findFactor(dimension, type, hint, "from");
}

// The result points to a string literal, so the caller must not free it. It is empty for a
// dimension without a unit, as well as for those whose row has no symbol, such as kCount. Signs
// like the degree or the cube are single ISO 8859-1 bytes, which are not valid UTF-8 and need
// converting before use in such text.
char const* UnitSystem::getUnitSymbol(ePhysicalDimension dimension, eType type, eDimensionHint hint)
{
    Unit const& unit = findUnit(dimension, hint);
    return type == kMetric ? unit.metricSymbol : unit.usSymbol;
}

// An unknown name gives kNone, the same result as the text "None", so a caller cannot tell the two
// apart from the result alone.
UnitSystem::ePhysicalDimension UnitSystem::getPhysicalDimensionFromString(std::string const& name)
{
    auto const [known, value] = Qv::QvEnum::getEnumeration(&typeid(ePhysicalDimension)).getValueFromString(name);
    return known ? static_cast<ePhysicalDimension>(value) : Dimension::kNone;
}

// Reads the same registered texts as the lookup by name, so a registered dimension survives the
// round trip. findFactor() also uses it to name the dimension in its warning.
std::string UnitSystem::getStringFromPhysicalDimension(ePhysicalDimension dimension)
{
    return Qv::QvEnum::getEnumeration(&typeid(ePhysicalDimension)).getStringFromValue(dimension);
}

} // namespace QvSim

// Gives the metric symbol whatever unit system is in use for display; a caller that wants US
// customary symbols has to ask UnitSystem directly. An unsuitable hint falls back to the standard
// unit here too.
char const* Qv::QvPhysicalDimension::getUnitSymbol(ePhysicalDimension dimension, eDimensionHint hint)
{
    return QvSim::UnitSystem::getUnitSymbol(dimension, QvSim::UnitSystem::kMetric, hint);
}
