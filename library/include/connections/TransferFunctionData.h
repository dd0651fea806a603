#pragma once

#include "QvData/EnumField.h"
#include "connections/ConversionFromBoolData.h"
#include "connections/ConversionToBoolData.h"
#include "connections/PiecewiseLinearData.h"

namespace QvSim {

/// The kind and the parameters of a transfer function, held in fields so that they are edited and stored like any
/// other. TransferFunctionCreator makes the function. Belongs to its parent container, or to the caller of a create
/// operation.
class TransferFunctionData : public QvData::Container
{
public:
    enum eTransferFunctionType : int
    {
        None = 0,
        PiecewiseLinear = 1,
        ToBool = 2,
        ToNumeric = 3
    };

    static Qv::QvID const kFunctionTypeID;
    static Qv::QvID const kPiecewiseLinearDataID;
    static Qv::QvID const kConversionToBoolDataID;
    static Qv::QvID const kConversionFromBoolDataID;

    TransferFunctionData(Qv::QvID const& id, QvData::Container* parent);
    ~TransferFunctionData() override;

    static TransferFunctionData* createPiecewiseLinearFunction(double rest, double deadband, double minimum,
        double maximum, double restOutput, double minimumOutput, double maximumOutput);
    static TransferFunctionData* createToBoolFunction(double rest, double deadband, bool inverted);
    static TransferFunctionData* createFromBoolFunction(double trueValue, double falseValue);

    QvData::Field<eTransferFunctionType> functionType;
    PiecewiseLinearData piecewiseLinearData;
    ConversionToBoolData conversionToBoolData;
    ConversionFromBoolData conversionFromBoolData;
};

} // namespace QvSim
