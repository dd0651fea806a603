#pragma once

#include "QvData/Reference.h"
#include "connections/TransferFunctionData.h"

namespace QvSim {

/// One destination of a device connection. The reference to a field is empty when the field has died.
struct SinkInfo
{
    QvData::Reference<QvData::FieldBase> destination;
    /// The value passes only while this field is true. Empty when the value always passes.
    QvData::Reference<QvData::FieldBase> modifier;
    /// A field of the mapping that the connection has made: feeds the destination.
    QvData::Reference<QvData::FieldBase> output;
    QvData::Reference<TransferFunctionData> transferFunctionData;
    /// See DeviceConnection::addSink().
    bool isNew = true;
};

} // namespace QvSim
