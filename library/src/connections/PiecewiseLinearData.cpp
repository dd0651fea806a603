/*
 * Holds the parameters of a piecewise linear function: a minimum, rest and maximum source value,
 * the destination value for each, and a deadband around rest. The defaults map -1 to 1 onto itself
 * without a deadband. The order of the three source values is not checked here but when
 * TransferFunctionCreator builds the function.
 */
#include "connections/PiecewiseLinearData.h"

#include <limits>

namespace QvSim {

Qv::QvID const PiecewiseLinearData::kSourceRestValueID("Source Rest Value");
Qv::QvID const PiecewiseLinearData::kSourceDeadbandRangeID("Source Deadband Range");
Qv::QvID const PiecewiseLinearData::kSourceMinimumValueID("Source Minimum Value");
Qv::QvID const PiecewiseLinearData::kSourceMaximumValueID("Source Maximum Value");
Qv::QvID const PiecewiseLinearData::kDestinationValueForSourceRestValueID("Destination Value for Source Rest Value");
Qv::QvID const PiecewiseLinearData::kDestinationValueForSourceMinimumValueID(
    "Destination Value for Source Minimum Value");
Qv::QvID const PiecewiseLinearData::kDestinationValueForSourceMaximummValueID(
    "Destination Value for Source Maximum Value");

PiecewiseLinearData::PiecewiseLinearData(Qv::QvID const& id, QvData::Container* parent)
    : QvData::Container(id, parent)
    , sourceRestValue(kSourceRestValueID, 0.0, this)
    , sourceDeadbandRange(kSourceDeadbandRangeID, 0.0, this)
    , sourceMinimumValue(kSourceMinimumValueID, -1.0, this)
    , sourceMaximumValue(kSourceMaximumValueID, 1.0, this)
    , destinationValueForSourceRestValue(kDestinationValueForSourceRestValueID, 0.0, this)
    , destinationValueForSourceMinimumValue(kDestinationValueForSourceMinimumValueID, -1.0, this)
    , destinationValueForSourceMaximumValue(kDestinationValueForSourceMaximummValueID, 1.0, this)
{
    // The deadband extends to each side of rest, so a negative one would put its lower edge above
    // its upper edge.
    sourceDeadbandRange.setValidRange(0.0, std::numeric_limits<double>::max());
}

PiecewiseLinearData::~PiecewiseLinearData() = default;

} // namespace QvSim
