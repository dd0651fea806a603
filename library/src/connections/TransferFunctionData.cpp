/*
 * Holds the type of a transfer function together with the parameters of all three kinds, of which
 * TransferFunctionCreator reads just the group that the type selects. The static functions build a
 * complete object without a parent, setting the type and its matching group and leaving the other
 * groups at their defaults.
 */
#include "connections/TransferFunctionData.h"

#include "Qv/QvEnum.h"

#include <memory>

namespace QvSim {

namespace {

using Type = TransferFunctionData::eTransferFunctionType;

// Ties each value of the enumeration to its name during static initialization.
Qv::QvEnum::Register const functionTypes(
    QvEnumTable::EnumType(&typeid(Type), "QvSim::TransferFunctionData::eTransferFunctionType")
        .addValue(Type::None, "None")
        .addValue(Type::PiecewiseLinear, "PiecewiseLinear")
        .addValue(Type::ToBool, "ToBool")
        .addValue(Type::ToNumeric, "ToNumeric"));

} // namespace

Qv::QvID const TransferFunctionData::kFunctionTypeID("Transfer Function Type");
Qv::QvID const TransferFunctionData::kPiecewiseLinearDataID("Piecewise Linear Data");
Qv::QvID const TransferFunctionData::kConversionToBoolDataID("Conversion To Bool Data");
Qv::QvID const TransferFunctionData::kConversionFromBoolDataID("Conversion from Bool Data");

// A new object has the type None, for which TransferFunctionCreator returns an empty function.
TransferFunctionData::TransferFunctionData(Qv::QvID const& id, QvData::Container* parent)
    : QvData::Container(id, parent)
    , functionType(kFunctionTypeID, None, this)
    , piecewiseLinearData(kPiecewiseLinearDataID, this)
    , conversionToBoolData(kConversionToBoolDataID, this)
    , conversionFromBoolData(kConversionFromBoolDataID, this)
{
}

TransferFunctionData::~TransferFunctionData() = default;

// The caller owns the result. Seven numbers of one type follow each other, rest before minimum and
// maximum in both groups, so a swap still compiles. The arguments 0, 0.1, -1, 1, 0, -10, 10 map 1
// to 10 and -0.1 to 0.1 onto 0.
TransferFunctionData* TransferFunctionData::createPiecewiseLinearFunction(double rest, double deadband, double minimum,
    double maximum, double restOutput, double minimumOutput, double maximumOutput)
{
    // Held by a smart pointer until the end, so that an exception from a setter does not leak it.
    auto data = std::make_unique<TransferFunctionData>(Qv::QvID("createPiecewiseLinearFunction"), nullptr);
    data->functionType.setValue(PiecewiseLinear);
    PiecewiseLinearData& parameters = data->piecewiseLinearData;
    parameters.sourceRestValue.setValue(rest);
    parameters.sourceDeadbandRange.setValue(deadband);
    parameters.sourceMinimumValue.setValue(minimum);
    parameters.sourceMaximumValue.setValue(maximum);
    parameters.destinationValueForSourceRestValue.setValue(restOutput);
    parameters.destinationValueForSourceMinimumValue.setValue(minimumOutput);
    parameters.destinationValueForSourceMaximumValue.setValue(maximumOutput);
    return data.release();
}

// The caller owns the result. With rest 0 and deadband 0.5, the source 0.6 counts as true, or as
// false when inverted.
TransferFunctionData* TransferFunctionData::createToBoolFunction(double rest, double deadband, bool inverted)
{
    auto data = std::make_unique<TransferFunctionData>(Qv::QvID("createToBoolFunction"), nullptr);
    data->functionType.setValue(ToBool);
    data->conversionToBoolData.sourceRestValue.setValue(rest);
    data->conversionToBoolData.sourceDeadbandRange.setValue(deadband);
    data->conversionToBoolData.invertedFlag.setValue(inverted);
    return data.release();
}

TransferFunctionData* TransferFunctionData::createFromBoolFunction(double trueValue, double falseValue)
{
    auto data = std::make_unique<TransferFunctionData>(Qv::QvID("createFromBoolFunction"), nullptr);
    // The source is a number here as well: what lies within a tiny distance of zero counts as
    // false, the rest as true.
    data->functionType.setValue(ToNumeric);
    data->conversionFromBoolData.trueValue.setValue(trueValue);
    data->conversionFromBoolData.falseValue.setValue(falseValue);
    return data.release();
}

} // namespace QvSim
