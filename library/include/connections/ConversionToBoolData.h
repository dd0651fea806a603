#pragma once

#include "QvData/Container.h"
#include "QvData/Field.h"

namespace QvSim {

/// The parameters of a transfer function from a number to a boolean: whether the number lies outside a dead band around
/// a rest value, or inside it when inverted. Part of a TransferFunctionData.
class ConversionToBoolData : public QvData::Container
{
public:
    static Qv::QvID const kSourceRestValueID;
    static Qv::QvID const kSourceDeadbandRangeID;
    static Qv::QvID const kInvertedFlagID;

    ConversionToBoolData(Qv::QvID const& id, QvData::Container* parent);
    ~ConversionToBoolData() override;

    QvData::Field<double> sourceRestValue;
    QvData::Field<double> sourceDeadbandRange;
    QvData::Field<bool> invertedFlag;
};

} // namespace QvSim
