#include "connections/PiecewiseLinearData.h"

#include <limits>

namespace QvSim {

const Qv::QvID PiecewiseLinearData::kSourceRestValueID("Source Rest Value");
const Qv::QvID PiecewiseLinearData::kSourceDeadbandRangeID("Source Deadband Range");
const Qv::QvID PiecewiseLinearData::kSourceMinimumValueID("Source Minimum Value");
const Qv::QvID PiecewiseLinearData::kSourceMaximumValueID("Source Maximum Value");
const Qv::QvID PiecewiseLinearData::kDestinationValueForSourceRestValueID("Destination Value for Source Rest Value");
const Qv::QvID PiecewiseLinearData::kDestinationValueForSourceMinimumValueID(
    "Destination Value for Source Minimum Value");
const Qv::QvID PiecewiseLinearData::kDestinationValueForSourceMaximummValueID(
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
    sourceDeadbandRange.setValidRange(0.0, std::numeric_limits<double>::max());
}

PiecewiseLinearData::~PiecewiseLinearData() = default;

} // namespace QvSim
