#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvConnectionBase.h"
#include "Qv/QvPointer.h"
#include "QvData/DelegateConnection.h"
#include "QvData/Reference.h"
#include "stations/SinkInfo.h"

#include <functional>
#include <memory>
#include <vector>

namespace QvSim {

class QvExtension;

/// Carries the value of one field to the destinations of all mapping lines that begin there. It makes fields of its own
/// in the mapping's extension: an input that receives the value, an output for each destination, and an input for each
/// modifier.
///
/// Modifiers work like shift keys. While one is held, the destinations that it gates are live and all others rest; with
/// none held, those without a modifier are live. A resting destination has the value that the source shows when nobody
/// has touched it: in a simulation that of a new device of its type, before that the one with which it is connected.
///
/// A device mapping owns it. Belongs to the simulation thread.
class DeviceConnection
{
public:
    DeviceConnection(QvData::FieldBase* source, bool deviceIsSource);
    /// A copy has the same source and sinks, and is not connected.
    DeviceConnection(DeviceConnection const& other);
    DeviceConnection& operator=(DeviceConnection const&) = delete;
    virtual ~DeviceConnection();

    void addSink(
        QvData::FieldBase* destination, QvData::FieldBase* modifier, TransferFunctionData* transferFunctionData);
    /// What cannot be connected is left out and shown as an error of the extension. The connection must stay in its
    /// place from here on.
    void connect(QvExtension* mapping);
    /// The fields stay, for the mapping to remove them.
    void clear();

    QvData::FieldBase* getSource() const { return m_source.get(); }

    /// The field that feeds the destination; the invalid field when this is no destination.
    QvData::FieldBase* getSwitchOutput(QvData::FieldBase const* destination) const;

    bool _addConnection(QvData::FieldBase* source, QvData::FieldBase* destination, QvExtension* mapping);
    /// Gives every destination the value that is due to it.
    void _onConnection();
    /// Takes the values of the device and the machine as they are. Destinations keep theirs until the source moves.
    void _adoptValues();

private:
    /// A destination that is connected.
    struct Switch
    {
        /// Null once the field is gone.
        QvData::Reference<QvData::FieldBase> output;
        QvData::Reference<QvData::FieldBase> modifier;
        QvData::Reference<TransferFunctionData> transferFunctionData;
        /// Made of the data, anew when they have changed; empty for a plain copy.
        std::function<double(double)> transferFunction;
    };

    bool connectSource(QvExtension& mapping);
    void makeRestValue();
    void connectSink(SinkInfo& sink, QvExtension& mapping);
    void observe(QvData::FieldBase const& field);
    void updateTransferFunctions();
    static void write(QvData::FieldBase const& value, Switch const& destination);

    QvData::Reference<QvData::FieldBase> m_source;
    bool m_deviceIsSource;
    std::vector<SinkInfo> m_sinks;
    QvData::Reference<QvData::FieldBase> m_switchInput;
    std::vector<Switch> m_modifiedOutputs;
    std::vector<Switch> m_plainOutputs;
    std::vector<QvData::DelegateConnection> m_observers;
    Qv::QvArray<Qv::QvPointer<Qv::QvConnectionBase>> m_connections;
    /// There as long as the source is connected.
    std::unique_ptr<QvData::FieldBase> m_restValue;
    bool m_transferFunctionsChanged = false;
    bool m_isAdopting = false;
};

} // namespace QvSim
