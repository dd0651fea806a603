#include "connections/ConversionToBoolData.h"

namespace QvSim {

const Qv::QvID ConversionToBoolData::kSourceRestValueID("Source Rest Value");
const Qv::QvID ConversionToBoolData::kSourceDeadbandRangeID("Source Deadband Range");
const Qv::QvID ConversionToBoolData::kInvertedFlagID("Inverted Flag");

ConversionToBoolData::ConversionToBoolData(Qv::QvID const& id, QvData::Container* parent)
    : QvData::Container(id, parent)
    , sourceRestValue(kSourceRestValueID, 0.0, this)
    , sourceDeadbandRange(kSourceDeadbandRangeID, 0.0, this)
    , invertedFlag(kInvertedFlagID, false, this)
{
}

ConversionToBoolData::~ConversionToBoolData() = default;

} // namespace QvSim
