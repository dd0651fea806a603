#pragma once

#include "QvData/Container.h"
#include "QvData/Field.h"

namespace QvSim {

/// The parameters of a transfer function from a boolean to one of two numbers. Part of a TransferFunctionData.
class ConversionFromBoolData : public QvData::Container
{
public:
    static Qv::QvID const kTrueValueID;
    static Qv::QvID const kFalseValueID;

    ConversionFromBoolData(Qv::QvID const& id, QvData::Container* parent);
    ~ConversionFromBoolData() override;

    QvData::Field<double> trueValue;
    QvData::Field<double> falseValue;
};

} // namespace QvSim
