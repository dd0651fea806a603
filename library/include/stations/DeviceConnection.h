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
/// none held, those without a modifier are live. A resting line has the value of a lever that nobody touches: the
/// source rest value of its transfer function, or else 0, false or an empty text.
///
/// Several lines, also of other mappings, may lead to one destination. The line whose output changed last drives the
/// destination; the connections of the other lines are disabled. So nothing moves when lines are connected again. Only
/// a new line gives its destination a first value: when its own lever is held, or when no lever is held that leads
/// there.
///
/// The master alone drives machines, and not in playback: the slaves get the inputs of machines with the frames. Every
/// process drives the inputs of devices and of local extensions itself.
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

    /// A line is new when it was not connected in this form before: only a new line gives its destination a first
    /// value.
    void addSink(QvData::FieldBase* destination, QvData::FieldBase* modifier,
        TransferFunctionData* transferFunctionData, bool isNew = true);
    /// Lines that cannot be connected are left out and shown as errors of the mapping's extension. Observers keep the
    /// address of this object: do not move it after this call.
    void connect(QvExtension* mapping);
    /// Lets new lines give their destinations a first value, once all mappings are connected.
    void start();
    /// Ends all connections. The fields that connect() has made stay in the mapping's extension until the mapping
    /// removes them.
    void clear();

    QvData::FieldBase* getSource() const { return m_source.get(); }

    /// The output that feeds the destination; the invalid field when no line leads to that field.
    QvData::FieldBase* getSwitchOutput(QvData::FieldBase const* destination) const;
    /// Whether an operator holds the lever that feeds the output: the line is live, and its source has another value
    /// than at rest.
    bool isHeld(QvData::FieldBase const& output) const;

    bool _addConnection(QvData::FieldBase* source, QvData::FieldBase* destination, QvExtension* mapping);
    /// Writes the values of all outputs. Runs whenever the source or a modifier has a new value.
    void _onConnection();

private:
    /// A line that is connected.
    struct Line
    {
        SinkInfo const* sink;
        /// The input that has the modifier's value; null when the line has none.
        QvData::Reference<QvData::FieldBase> modifier;
        /// From the output to the destination.
        Qv::QvPointer<Qv::QvConnectionBase> connection;
        /// The value of a source that nobody touches.
        std::unique_ptr<QvData::FieldBase> restValue;
        /// Made from the sink's data, as the rest value is, and again when these have changed; empty when the value is
        /// only copied.
        std::function<double(double)> transferFunction;
    };

    bool connectSource(QvExtension& mapping);
    void connectSink(SinkInfo& sink, QvExtension& mapping);
    QvData::FieldBase* findOrMakeOutput(SinkInfo const& sink, QvData::Container& outputs) const;
    void observe(QvData::FieldBase const& field);
    void updateTransferFunctions();
    static void write(QvData::FieldBase const& value, Line const& line);
    /// Whether a modifier of any line is held.
    bool isShifted() const;
    static bool isLive(Line const& line, bool isShifted);
    bool mayDrive(Line const& line) const;
    /// Lets a line that has just been connected drive its destination, if the line is to do that.
    void start(Line const& line) const;
    static void drive(Line const& line);

    QvData::Reference<QvData::FieldBase> m_source;
    bool m_deviceIsSource;
    std::vector<SinkInfo> m_sinks;
    QvData::Reference<QvData::FieldBase> m_switchInput;
    std::vector<Line> m_lines;
    std::vector<QvData::DelegateConnection> m_observers;
    Qv::QvArray<Qv::QvPointer<Qv::QvConnectionBase>> m_connections;
    bool m_transferFunctionsChanged = false;
};

} // namespace QvSim
