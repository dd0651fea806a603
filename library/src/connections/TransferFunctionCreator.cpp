/*
 * Turns the parameters of a transfer function into a callable from double to double. The function
 * type selects one of three builders, each of which copies the values it needs, so the result
 * neither refers to the data nor follows later changes to it. The result is empty for a type
 * without a builder and for contradictory piecewise parameters, so a caller must test it before
 * calling.
 */
#include "connections/TransferFunctionCreator.h"

#include "QvMath/Scalar.h"
#include "connections/TransferFunctionData.h"

#include <algorithm>
#include <cmath>

namespace QvSim {

namespace {

constexpr double kEpsilon = Qv::QV_SMALL_REAL<double>::epsilon;

// Expects minimum, low, high and maximum in ascending order. The tests run from left to right, and
// each relies on the failure of those before it. Both edges of the deadband give the output at
// rest.
struct PiecewiseLinearStruct
{
    double minimum;
    double low;
    double high;
    double maximum;
    double outputAtMinimum;
    double outputAtRest;
    double outputAtMaximum;
    double lowSlope;
    double lowOffset;
    double highSlope;
    double highOffset;

    double operator()(double x) const
    {
        if (minimum >= x) {
            return outputAtMinimum;
        }
        if (low > x) {
            return x * lowSlope + lowOffset;
        }
        if (high >= x) {
            return outputAtRest;
        }
        if (maximum > x) {
            return x * highSlope + highOffset;
        }
        return outputAtMaximum;
    }
};

/// A ramp of no width is a step: no slope.
double slope(double rise, double width)
{
    return std::abs(width) <= kEpsilon ? 0.0 : rise / width;
}

} // namespace

TransferFunctionCreator::Function TransferFunctionCreator::create(TransferFunctionData const& data)
{
    switch (data.functionType.getValue()) {
    case TransferFunctionData::PiecewiseLinear:
        return _createPiecewiseLinear(data);
    case TransferFunctionData::ToBool:
        return _createToBool(data);
    case TransferFunctionData::ToNumeric:
        return _createToNumeric(data);
    default:
        return {};
    }
}

TransferFunctionCreator::Function TransferFunctionCreator::_createPiecewiseLinear(TransferFunctionData const& data)
{
    PiecewiseLinearData const& parameters = data.piecewiseLinearData;
    double const rest = parameters.sourceRestValue.getValue();
    double const deadband = parameters.sourceDeadbandRange.getValue();

    PiecewiseLinearStruct f;
    f.minimum = parameters.sourceMinimumValue.getValue();
    f.maximum = parameters.sourceMaximumValue.getValue();
    f.outputAtMinimum = parameters.destinationValueForSourceMinimumValue.getValue();
    f.outputAtRest = parameters.destinationValueForSourceRestValue.getValue();
    f.outputAtMaximum = parameters.destinationValueForSourceMaximumValue.getValue();
    // The deadband is cut to the source range, so a wide one can swallow a ramp entirely.
    f.low = std::max(f.minimum, rest - deadband);
    f.high = std::min(f.maximum, rest + deadband);
    // The tolerance forgives rounding. A rest value outside the range fails: rest 3 in -1 to 1
    // without deadband gives low 3 and high 1.
    if (f.low - f.minimum < -1e-7 || f.high - f.low < -1e-7 || f.maximum - f.high < -1e-7) {
        return {};
    }

    f.lowSlope = slope(f.outputAtRest - f.outputAtMinimum, f.low - f.minimum);
    // With range -1 to 1 mapped onto itself and deadband 0.2, low is -0.2, the slope 1.25 and the
    // offset 0.25, so -0.6 gives -0.5.
    f.lowOffset = f.outputAtRest - f.low * f.lowSlope;
    f.highSlope = slope(f.outputAtMaximum - f.outputAtRest, f.maximum - f.high);
    f.highOffset = f.outputAtMaximum - f.highSlope * f.maximum;
    return f;
}

TransferFunctionCreator::Function TransferFunctionCreator::_createToBool(TransferFunctionData const& data)
{
    double const rest = data.conversionToBoolData.sourceRestValue.getValue();
    double const deadband = data.conversionToBoolData.sourceDeadbandRange.getValue();
    bool const inverted = data.conversionToBoolData.invertedFlag.getValue();
    return [inverted, low = rest - deadband, high = rest + deadband](double x) {
        // The edges belong to the band: with rest 0 and deadband 0.5, 0.5 gives 0.0 and 0.6 gives
        // 1.0, or the reverse when inverted.
        bool const outside = x < low || x > high;
        return outside != inverted ? 1.0 : 0.0;
    };
}

TransferFunctionCreator::Function TransferFunctionCreator::_createToNumeric(TransferFunctionData const& data)
{
    double const trueValue = data.conversionFromBoolData.trueValue.getValue();
    double const falseValue = data.conversionFromBoolData.falseValue.getValue();
    return [trueValue, falseValue](double x) { return std::abs(x) <= kEpsilon ? falseValue : trueValue; };
}

} // namespace QvSim
