/*
 * Holds the two numbers that stand for true and false when a boolean becomes a number, 1.0 and 0.0
 * until they are set.
 */
#include "connections/ConversionFromBoolData.h"

namespace QvSim {

Qv::QvID const ConversionFromBoolData::kTrueValueID("True Value");
Qv::QvID const ConversionFromBoolData::kFalseValueID("False Value");

ConversionFromBoolData::ConversionFromBoolData(Qv::QvID const& id, QvData::Container* parent)
    : QvData::Container(id, parent)
    , trueValue(kTrueValueID, 1.0, this)
    , falseValue(kFalseValueID, 0.0, this)
{
}

ConversionFromBoolData::~ConversionFromBoolData() = default;

} // namespace QvSim
