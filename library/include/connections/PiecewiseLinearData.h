#pragma once

#include "QvData/Container.h"
#include "QvData/Field.h"

namespace QvSim {

/// The parameters of a piecewise linear transfer function: a dead band around a rest value, a ramp on either side of
/// it, and constant values at the minimum and the maximum. Part of a TransferFunctionData.
class PiecewiseLinearData : public QvData::Container
{
public:
    static const Qv::QvID kSourceRestValueID;
    static const Qv::QvID kSourceDeadbandRangeID;
    static const Qv::QvID kSourceMinimumValueID;
    static const Qv::QvID kSourceMaximumValueID;
    static const Qv::QvID kDestinationValueForSourceRestValueID;
    static const Qv::QvID kDestinationValueForSourceMinimumValueID;
    static const Qv::QvID kDestinationValueForSourceMaximummValueID;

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
