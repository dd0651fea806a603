#pragma once

#include "QvData/Reference.h"
#include "connections/TransferFunctionData.h"

namespace QvSim {

/// One destination of a device connection. Fields that die leave their place empty.
struct SinkInfo
{
    QvData::Reference<QvData::FieldBase> destination;
    /// Lets the value pass while it is true; empty when nothing holds it back.
    QvData::Reference<QvData::FieldBase> modifier;
    /// Made by the connection, and feeds the destination.
    QvData::Reference<QvData::FieldBase> output;
    QvData::Reference<TransferFunctionData> transferFunctionData;
    /// The line was not connected like this before.
    bool isNew = true;
};

} // namespace QvSim
