#include "stations/DeviceConnection.h"

#include "EndObservers.h"
#include "Qv/QvConnectionFactory.h"
#include "QvData/Container.h"
#include "QvData/FieldInternal.h"
#include "QvData/FieldProducers.h"
#include "QvData/NotificationScope.h"
#include "QvData/Proxy.h"
#include "QvData/TransferFunction.h"
#include "application/ApplicationContext.h"
#include "application/SimulatorMonitor.h"
#include "connections/TransferFunctionCreator.h"
#include "extensions/ILocalExtension.h"
#include "extensions/QvExtension.h"
#include "stations/DeviceMappingImplementation.h"

#include <algorithm>
#include <string>
#include <utility>

namespace QvSim {

using QvData::FieldBase;

namespace {

// The name of a field that is made in the mapping: one of these, and the path of the field that it is connected with.
constexpr char kFromDevice[] = "FromDevice.";
constexpr char kFromControlInterface[] = "FromCI.";
constexpr char kToDevice[] = "ToDevice.";
constexpr char kToControlInterface[] = "ToCI.";

/// The fields of control interfaces are proxies, those of devices are none.
bool isProxy(FieldBase const& field)
{
    return field.getType() == QvData::Types::kProxyType;
}

QvData::Types::DataTypeEnum valueTypeOf(FieldBase const& field)
{
    return isProxy(field) ? static_cast<QvData::Proxy const&>(field).getProxyDataType() : field.getType();
}

/// Null when fields of the type cannot be made.
FieldBase* addTemporaryField(QvData::Container& fields, Qv::QvID const& id, QvData::Types::DataTypeEnum type)
{
    FieldBase* const field = fields.addField(fields.getUniqueFieldId(id), type);
    if (field) {
        field->getInternal()->markTemporary();
    }
    return field;
}

/// An axis that is also a modifier gets two fields, a number and a boolean. Null when fields of the type cannot be
/// made.
FieldBase* getOrCreate(QvData::Container& fields, Qv::QvID const& id, QvData::Types::DataTypeEnum type)
{
    FieldBase& existing = fields[id];
    return existing.isValid() && existing.getType() == type ? &existing : addTemporaryField(fields, id, type);
}

/// The fields that a proxy links; for any other field the field itself.
std::vector<FieldBase const*> fieldsBehind(FieldBase const& field)
{
    if (!isProxy(field)) {
        return {&field};
    }
    std::vector<FieldBase const*> fields;
    for (QvData::Link const& link : static_cast<QvData::Proxy const&>(field).getLinks()) {
        if (FieldBase const* const linked = link.getField()) {
            fields.push_back(linked);
        }
    }
    return fields;
}

bool isLocal(FieldBase const& destination)
{
    auto const fields = fieldsBehind(destination);
    return !fields.empty() && std::all_of(fields.begin(), fields.end(), [](FieldBase const* field) {
        return implementationAs<ILocalExtension>(field->getOwnerExtension());
    });
}

/// Whether an operator holds a lever that leads to the destination, in any mapping.
bool isHeldByAnyLine(FieldBase const& destination)
{
    for (FieldBase const* const field : fieldsBehind(destination)) {
        for (Qv::QvConnectionBase const* const connection : field->_getIncomingConnections()) {
            auto const* const mapping = implementationAs<DeviceMappingImplementation>(connection->getSourceNode());
            if (mapping && mapping->isHeld(*connection->getSource())) {
                return true;
            }
        }
    }
    return false;
}

/// Only the transfer function may know that the source rests at another value than 0, as a pedal does.
void setRestValue(FieldBase& restValue, TransferFunctionData const* data)
{
    restValue.reset();
    auto const type = data ? data->functionType.getValue() : TransferFunctionData::None;
    if (type == TransferFunctionData::PiecewiseLinear) {
        restValue.setValue(data->piecewiseLinearData.sourceRestValue.getValue());
    } else if (type == TransferFunctionData::ToBool) {
        restValue.setValue(data->conversionToBoolData.sourceRestValue.getValue());
    }
}

} // namespace

DeviceConnection::DeviceConnection(FieldBase* source, bool deviceIsSource)
    : m_source(source)
    , m_deviceIsSource(deviceIsSource)
{
}

DeviceConnection::DeviceConnection(DeviceConnection const& other)
    : m_source(other.m_source)
    , m_deviceIsSource(other.m_deviceIsSource)
    , m_sinks(other.m_sinks)
{
}

DeviceConnection::~DeviceConnection()
{
    clear();
}

void DeviceConnection::addSink(
    FieldBase* destination, FieldBase* modifier, TransferFunctionData* transferFunctionData, bool isNew)
{
    m_sinks.push_back({destination, modifier, nullptr, transferFunctionData, isNew});
}

FieldBase* DeviceConnection::getSwitchOutput(FieldBase const* destination) const
{
    for (SinkInfo const& sink : m_sinks) {
        if (destination && sink.destination.get() == destination) {
            return sink.output.get();
        }
    }
    return &FieldBase::getInvalidField();
}

// Connecting

void DeviceConnection::connect(QvExtension* mapping)
{
    clear();
    if (!m_source || !m_source->isValid() || !mapping || m_sinks.empty() || !connectSource(*mapping)) {
        return;
    }
    for (SinkInfo& sink : m_sinks) {
        connectSink(sink, *mapping);
    }
    m_transferFunctionsChanged = true;
    _onConnection();
    // The outputs have the present values by now. From here on they change only when an operator moves a lever, and the
    // line of that lever takes over the destination.
    for (Line const& line : m_lines) {
        m_observers.push_back(line.sink->output->addObserver([this, &line](FieldBase const&) {
            if (mayDrive(line)) {
                drive(line);
            }
        }));
    }
}

void DeviceConnection::start()
{
    for (Line const& line : m_lines) {
        if (mayDrive(line)) {
            start(line);
        }
    }
}

bool DeviceConnection::connectSource(QvExtension& mapping)
{
    std::string const name = (isProxy(*m_source) ? kFromControlInterface : kFromDevice) + m_source->getPath();
    m_switchInput = getOrCreate(*mapping.getInputContainer(), name, valueTypeOf(*m_source));
    if (!m_switchInput) {
        return false;
    }
    // An enumeration can only be connected with one of its own type. The new field has no type before its first value.
    m_switchInput->copyValue(*m_source);
    if (!_addConnection(m_source.get(), m_switchInput.get(), &mapping) || !m_switchInput) {
        return false;
    }
    observe(*m_switchInput);
    return true;
}

void DeviceConnection::connectSink(SinkInfo& sink, QvExtension& mapping)
{
    if (!sink.destination) {
        return;
    }
    FieldBase& destination = *sink.destination;
    sink.output = findOrMakeOutput(sink, *mapping.getOutputContainer());
    if (!sink.output) {
        return;
    }
    // A new connection writes its source into the destination at once: with this value the machine does not move.
    sink.output->copyValue(destination);
    if (!_addConnection(sink.output.get(), &destination, &mapping)) {
        return;
    }
    Qv::QvPointer<Qv::QvConnectionBase> const connection = m_connections.back();
    connection->disable(false);
    FieldBase* modifierInput = nullptr;
    if (sink.modifier) {
        modifierInput = getOrCreate(
            *mapping.getInputContainer(), kFromDevice + sink.modifier->getPath(), QvData::Types::kBooleanType);
        if (!modifierInput || !_addConnection(sink.modifier.get(), modifierInput, &mapping)) {
            return;
        }
        observe(*modifierInput);
    }
    std::unique_ptr<FieldBase> restValue(m_switchInput->clone("Rest Value", nullptr));
    m_lines.push_back({&sink, modifierInput, connection, std::move(restValue), {}});
    if (sink.transferFunctionData) {
        m_observers.push_back(
            sink.transferFunctionData->addObserver([this](FieldBase const&) { m_transferFunctionsChanged = true; }));
    }
}

/// Lines of one source share an output when they have the same destination and modifier. Two sources never do: each
/// would overwrite the value that is due to the line of the other.
FieldBase* DeviceConnection::findOrMakeOutput(SinkInfo const& sink, QvData::Container& outputs) const
{
    auto const similar = std::find_if(m_sinks.begin(), m_sinks.end(), [&](SinkInfo const& other) {
        return other.output && other.destination == sink.destination && other.modifier == sink.modifier;
    });
    if (similar != m_sinks.end()) {
        return similar->output.get();
    }
    FieldBase const& destination = *sink.destination;
    std::string name = (isProxy(destination) ? kToControlInterface : kToDevice) + destination.getPath();
    if (sink.modifier) {
        name += "_" + sink.modifier->getPath();
    }
    return addTemporaryField(outputs, name, valueTypeOf(destination));
}

bool DeviceConnection::_addConnection(FieldBase* source, FieldBase* destination, QvExtension* mapping)
{
    QvData::Reference<FieldBase> const sourceReference(source);
    QvData::Reference<FieldBase> const destinationReference(destination);
    if (m_source && m_source->canConvertTo(*destination)) {
        if (auto* const connection = Qv::QvConnectionFactory::_create(source, destination, !m_deviceIsSource)) {
            m_connections.emplace_back(connection);
            return true;
        }
    }
    // An observer of the first value may have removed the source or the destination: then there is nothing to report.
    if (sourceReference && destinationReference) {
        mapping->addError("Cannot connect source field " + source->getPath() + " to destination field " +
                              destination->getPath() + ", they are not compatible.",
            true);
    }
    return false;
}

void DeviceConnection::observe(FieldBase const& field)
{
    m_observers.push_back(field.addObserver([this](FieldBase const&) { _onConnection(); }));
}

void DeviceConnection::clear()
{
    endObservers(m_observers);
    // Observers may end further connections when one ends.
    auto const connections = std::exchange(m_connections, {});
    for (auto const& connection : connections) {
        delete connection.get();
    }
    m_lines.clear();
}

// Values

void DeviceConnection::_onConnection()
{
    if (!m_switchInput || m_lines.empty()) {
        return;
    }
    if (std::exchange(m_transferFunctionsChanged, false)) {
        updateTransferFunctions();
    }
    // An observer of a new value may destroy this object or connect it again. Both destroy the lines with their rest
    // values, so the scope that watches one of these tells whether the loops may go on.
    QvData::NotificationScope const scope(m_lines.front().restValue.get());
    bool const isShifted = this->isShifted();
    // Two of the lines may lead to one destination. The live ones are written last, as the last one to change drives
    // it.
    for (bool const isLiveNow : {false, true}) {
        for (std::size_t i = 0; scope.goesOn() && i < m_lines.size(); ++i) {
            if (isLive(m_lines[i], isShifted) == isLiveNow) {
                write(isLiveNow ? *m_switchInput : *m_lines[i].restValue, m_lines[i]);
            }
        }
    }
}

bool DeviceConnection::isShifted() const
{
    return std::any_of(
        m_lines.begin(), m_lines.end(), [](Line const& line) { return line.modifier && line.modifier->toBoolean(); });
}

bool DeviceConnection::isLive(Line const& line, bool isShifted)
{
    return line.modifier ? line.modifier->toBoolean() : !isShifted;
}

bool DeviceConnection::isHeld(FieldBase const& output) const
{
    auto const line = std::find_if(
        m_lines.begin(), m_lines.end(), [&](Line const& other) { return other.sink->output.get() == &output; });
    return line != m_lines.end() && isLive(*line, isShifted()) && !m_switchInput->isEqual(*line->restValue);
}

void DeviceConnection::updateTransferFunctions()
{
    for (Line& line : m_lines) {
        auto const& data = line.sink->transferFunctionData;
        line.transferFunction = data ? TransferFunctionCreator::create(*data) : TransferFunctionCreator::Function();
        setRestValue(*line.restValue, data.get());
    }
}

/// The value passes unchanged when it is no number, or when the data make no sense as a transfer function.
void DeviceConnection::write(FieldBase const& value, Line const& line)
{
    FieldBase* const output = line.sink->output.get();
    if (!output) {
        return;
    }
    bool const isShaped = line.transferFunction && line.sink->transferFunctionData &&
                          QvData::ApplyTransferFunction(value, *output, line.transferFunction);
    if (!isShaped) {
        output->copyValue(value);
    }
}

// Destinations

bool DeviceConnection::mayDrive(Line const& line) const
{
    FieldBase const* const destination = line.sink->destination.get();
    if (!destination || !line.sink->output || !line.connection || !m_switchInput) {
        return false;
    }
    ApplicationContext const context = m_switchInput->getOwnerExtension()->getApplicationContext();
    return !m_deviceIsSource || !context.isInApplication() || isLocal(*destination) ||
           (context.getSimulatorMonitor()->isMaster() && context.getApplicationMode() != eApplicationMode::kPlayback);
}

void DeviceConnection::start(Line const& line) const
{
    FieldBase const& destination = *line.sink->destination;
    FieldBase const& output = *line.sink->output;
    if (line.sink->isNew && (isHeld(output) || !isHeldByAnyLine(destination))) {
        drive(line);
    } else if (destination.isEqual(output)) {
        // The line may have driven the destination before it was connected again: its lever goes on driving it.
        line.connection->enable(false);
    }
}

/// Disables the connections of all other lines to the destination: an enabled connection also writes its value when an
/// extension becomes active, and would move the machine then.
void DeviceConnection::drive(Line const& line)
{
    Qv::QvConnectionBase* const driving = line.connection.get();
    for (Qv::QvConnectionBase* const other : line.sink->destination->_getIncomingConnections()) {
        if (other != driving && other->isEnabled() && implementationAs<DeviceMapping>(other->getSourceNode())) {
            other->disable(false);
        }
    }
    if (!driving->isEnabled()) {
        driving->enable(true);
    }
}

} // namespace QvSim
