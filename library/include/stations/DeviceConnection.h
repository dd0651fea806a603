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
/// none held, those without a modifier are live. A resting line has the value of a lever that nobody touches: 0, false
/// or an empty text.
///
/// The output of a line always has the value that is due to the line. Several lines, also of other mappings, may lead
/// to one destination: the one whose output changed last drives it, and the connections of the others are disabled. So
/// a destination does not move when connections are made. Only a line that is new gives it a first value, unless the
/// lever of another line is held.
///
/// Machines are driven by the master alone: the slaves get their inputs with the frames. Each process drives what is
/// local to it, and the inputs of devices.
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

    /// A line that was connected like this before is not new.
    void addSink(QvData::FieldBase* destination, QvData::FieldBase* modifier,
        TransferFunctionData* transferFunctionData, bool isNew = true);
    /// What cannot be connected is left out and shown as an error of the extension. The connection must stay in its
    /// place from here on.
    void connect(QvExtension* mapping);
    /// The fields stay, for the mapping to remove them.
    void clear();

    QvData::FieldBase* getSource() const { return m_source.get(); }

    /// The field that feeds the destination; the invalid field when this is no destination.
    QvData::FieldBase* getSwitchOutput(QvData::FieldBase const* destination) const;
    /// Whether the output belongs to a live line of this connection whose lever is not at rest.
    bool isHeld(QvData::FieldBase const& output) const;

    bool _addConnection(QvData::FieldBase* source, QvData::FieldBase* destination, QvExtension* mapping);
    /// Gives every output the value that is due to it.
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
        /// Made of the data, anew when they have changed; empty for a plain copy.
        std::function<double(double)> transferFunction;
    };

    bool connectSource(QvExtension& mapping);
    void connectSink(SinkInfo& sink, QvExtension& mapping);
    QvData::FieldBase* findOrMakeOutput(SinkInfo const& sink, QvData::Container& outputs) const;
    void observe(QvData::FieldBase const& field);
    void updateTransferFunctions();
    static void write(QvData::FieldBase const& value, Line const& line);
    /// A modifier of the source is held.
    bool isShifted() const;
    static bool isLive(Line const& line, bool isShifted);
    bool mayDrive(Line const& line) const;
    /// Decides whether a line that has just been connected drives its destination.
    void start(Line const& line) const;
    static void drive(Line const& line);

    QvData::Reference<QvData::FieldBase> m_source;
    bool m_deviceIsSource;
    std::vector<SinkInfo> m_sinks;
    QvData::Reference<QvData::FieldBase> m_switchInput;
    std::vector<Line> m_lines;
    std::vector<QvData::DelegateConnection> m_observers;
    Qv::QvArray<Qv::QvPointer<Qv::QvConnectionBase>> m_connections;
    /// There as long as the source is connected.
    std::unique_ptr<QvData::FieldBase> m_restValue;
    bool m_transferFunctionsChanged = false;
};

} // namespace QvSim
