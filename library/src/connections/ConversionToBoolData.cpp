/*
 * Holds what turns a number into a boolean: a band around a rest value and a flag that inverts the
 * answer. By default the band has no width and lies at 0.0.
 */
#include "connections/ConversionToBoolData.h"

namespace QvSim {

Qv::QvID const ConversionToBoolData::kSourceRestValueID("Source Rest Value");
Qv::QvID const ConversionToBoolData::kSourceDeadbandRangeID("Source Deadband Range");
Qv::QvID const ConversionToBoolData::kInvertedFlagID("Inverted Flag");

ConversionToBoolData::ConversionToBoolData(Qv::QvID const& id, QvData::Container* parent)
    : QvData::Container(id, parent)
    , sourceRestValue(kSourceRestValueID, 0.0, this)
    , sourceDeadbandRange(kSourceDeadbandRangeID, 0.0, this)
    , invertedFlag(kInvertedFlagID, false, this)
{
}

ConversionToBoolData::~ConversionToBoolData() = default;

} // namespace QvSim
