#pragma once

#include "QvData/Container.h"
#include "QvData/Field.h"

namespace QvSim {

/// The parameters of a piecewise linear transfer function: a dead band around a rest value, a ramp on either side of
/// it, and constant values at the minimum and the maximum. Part of a TransferFunctionData.
class PiecewiseLinearData : public QvData::Container
{
public:
    static Qv::QvID const kSourceRestValueID;
    static Qv::QvID const kSourceDeadbandRangeID;
    static Qv::QvID const kSourceMinimumValueID;
    static Qv::QvID const kSourceMaximumValueID;
    static Qv::QvID const kDestinationValueForSourceRestValueID;
    static Qv::QvID const kDestinationValueForSourceMinimumValueID;
    static Qv::QvID const kDestinationValueForSourceMaximummValueID;

    PiecewiseLinearData(Qv::QvID const& id, QvData::Container* parent);
    ~PiecewiseLinearData() override;

    QvData::Field<double> sourceRestValue;
    /// Half the width of the dead band; never negative.
    QvData::Field<double> sourceDeadbandRange;
    QvData::Field<double> sourceMinimumValue;
    QvData::Field<double> sourceMaximumValue;
    QvData::Field<double> destinationValueForSourceRestValue;
    QvData::Field<double> destinationValueForSourceMinimumValue;
    QvData::Field<double> destinationValueForSourceMaximumValue;
};

} // namespace QvSim
