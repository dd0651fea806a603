#pragma once

namespace Qv {

/// The tags that say in which unit a field's value is stored and how it is best shown. Files store both as numbers.
class QvPhysicalDimension
{
public:
    enum ePhysicalDimension : unsigned char
    {
        kNone,
        kLength,
        kVolume,
        kMass,
        kTime,
        kAngle,
        kLinearSpeed,
        kLinearAcceleration,
        kAngularSpeed,
        kAngularAcceleration,
        kForce,
        kTorque,
        kEnergy,
        kWork,
        kPower,
        kMomentInertia,
        kSpringConstantLinear,
        kSpringDampingLinear,
        kUnitLengthSpringConstantLinear,
        kUnitLengthSpringDampingLinear,
        kKineticLoss,
        kPercentage,
        kNormalized,
        kSpringConstantAngular,
        kSpringDampingAngular,
        kUnitLengthSpringConstantAngular,
        kUnitLengthSpringDampingAngular,
        kDampingLinearVelocity,
        kDampingAngularVelocity,
        kDensity,
        kLinearDensity,
        kMomentum,
        kCount,
        kTransformationMatrixWithoutScale,
        kTransformationMatrix,
        kPressure,
        kScale,
        kReciprocalOfLinearSpringConstant,
        kReciprocalOfAngularSpringConstant,
        kFrequency,
        kSurfaceDensity,
        kAngularKineticLoss,
        kArea,
        kVolumeFlowRate,
        kLiquidVolume,
        kLiquidVolumeRate,
        kRotationRate,
        kBucketEfficiencyOverFuel,
        kBucketEfficiencyOverTime,
        kBladeEfficiency,
        kTemperature
    };

    enum eDimensionHint : unsigned char
    {
        kStandard,
        kSpeedKmPerHour,
        kMassTonne,
        kPowerKW,
        kPressureKPa,
        kBucketEfficiencyTonnePerLitre,
        kBucketEfficiencyTonnePerHour,
        kSpeedMetrePerMinute,
        kBladeEfficiencyKgKmPerLitre,
        kBladeEfficiencyTonneKmPerLitre,
        kLengthKm,
        kLengthMm,
        kPressureBar
    };

    /// The metric symbol of the unit that shows such a value; "" for none.
    static char const* getUnitSymbol(ePhysicalDimension dimension, eDimensionHint hint);
};

} // namespace Qv
