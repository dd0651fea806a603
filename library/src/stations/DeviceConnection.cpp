#include "stations/DeviceConnection.h"

#include "EndObservers.h"
#include "Qv/FlagGuard.h"
#include "Qv/QvConnectionFactory.h"
#include "QvData/Container.h"
#include "QvData/FieldInternal.h"
#include "QvData/FieldProducers.h"
#include "QvData/NotificationScope.h"
#include "QvData/Proxy.h"
#include "QvData/TransferFunction.h"
#include "application/ApplicationContext.h"
#include "connections/TransferFunctionCreator.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionFactory.h"

#include <algorithm>
#include <string>
#include <utility>

namespace QvSim {

using QvData::FieldBase;

namespace {

// Before the path of the field with which a field of the mapping is connected.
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

/// An axis that is also a modifier has two fields: a number and a boolean. Null when none of the type can be made.
FieldBase* getOrCreate(QvData::Container& fields, Qv::QvID const& id, QvData::Types::DataTypeEnum type)
{
    FieldBase& existing = fields[id];
    if (existing.isValid() && existing.getType() == type) {
        return &existing;
    }
    FieldBase* const field = fields.addField(fields.getUniqueFieldId(id), type);
    if (field) {
        field->getInternal()->markTemporary();
    }
    return field;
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

void DeviceConnection::addSink(FieldBase* destination, FieldBase* modifier, TransferFunctionData* transferFunctionData)
{
    m_sinks.push_back({destination, modifier, nullptr, transferFunctionData});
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
}

bool DeviceConnection::connectSource(QvExtension& mapping)
{
    std::string const name = (isProxy(*m_source) ? kFromControlInterface : kFromDevice) + m_source->getPath();
    m_switchInput = getOrCreate(*mapping.getInputContainer(), name, valueTypeOf(*m_source));
    if (!m_switchInput || !_addConnection(m_source.get(), m_switchInput.get(), &mapping) || !m_switchInput) {
        return false;
    }
    makeRestValue();
    observe(*m_switchInput);
    return true;
}

void DeviceConnection::makeRestValue()
{
    m_restValue.reset(m_switchInput->clone("Rest Value", nullptr));
    QvExtension const* const device = m_source->getOwnerExtension();
    bool const hasModifiers =
        std::any_of(m_sinks.begin(), m_sinks.end(), [](SinkInfo const& sink) { return bool(sink.modifier); });
    if (!hasModifiers || !device || !device->getApplicationContext().isInApplication()) {
        return;
    }
    // Somebody may hold the lever at this moment.
    auto const newDevice = QvExtensionFactory::create(device->getCreationKey());
    if (FieldBase const* const untouched = newDevice ? newDevice->findFieldFromPath(m_source->getPath()) : nullptr) {
        m_restValue->copyValue(*untouched);
    }
}

void DeviceConnection::connectSink(SinkInfo& sink, QvExtension& mapping)
{
    if (!sink.destination) {
        return;
    }
    FieldBase& destination = *sink.destination;
    std::string name = (isProxy(destination) ? kToControlInterface : kToDevice) + destination.getPath();
    if (sink.modifier) {
        name += "_" + sink.modifier->getPath();
    }
    sink.output = getOrCreate(*mapping.getOutputContainer(), name, valueTypeOf(destination));
    if (!sink.output) {
        return;
    }
    sink.output->copyValue(destination);
    if (!_addConnection(sink.output.get(), &destination, &mapping)) {
        return;
    }
    FieldBase* modifierInput = nullptr;
    if (sink.modifier) {
        modifierInput = getOrCreate(
            *mapping.getInputContainer(), kFromDevice + sink.modifier->getPath(), QvData::Types::kBooleanType);
        if (!modifierInput || !_addConnection(sink.modifier.get(), modifierInput, &mapping)) {
            return;
        }
        observe(*modifierInput);
    }
    auto& outputs = modifierInput ? m_modifiedOutputs : m_plainOutputs;
    outputs.push_back({sink.output, modifierInput, sink.transferFunctionData, {}});
    if (sink.transferFunctionData) {
        m_observers.push_back(
            sink.transferFunctionData->addObserver([this](FieldBase const&) { m_transferFunctionsChanged = true; }));
    }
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
    // Whoever heard of the first value may have removed either.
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
    // The end of one may end others.
    auto const connections = std::exchange(m_connections, {});
    for (auto const& connection : connections) {
        delete connection.get();
    }
    m_modifiedOutputs.clear();
    m_plainOutputs.clear();
    m_restValue.reset();
}

// Values

void DeviceConnection::_onConnection()
{
    if (!m_switchInput || !m_restValue || m_isAdopting) {
        return;
    }
    if (std::exchange(m_transferFunctionsChanged, false)) {
        updateTransferFunctions();
    }
    // Whoever hears of a new value may end this connection or make it anew: the rest value goes then.
    FieldBase const& restValue = *m_restValue;
    QvData::NotificationScope const scope(&restValue);
    bool isShifted = false;
    for (std::size_t i = 0; scope.goesOn() && i < m_modifiedOutputs.size(); ++i) {
        Switch const& output = m_modifiedOutputs[i];
        bool const isLive = output.modifier && output.modifier->toBoolean();
        isShifted |= isLive;
        write(isLive ? *m_switchInput : restValue, output);
    }
    for (std::size_t i = 0; scope.goesOn() && i < m_plainOutputs.size(); ++i) {
        write(isShifted ? restValue : *m_switchInput, m_plainOutputs[i]);
    }
}

void DeviceConnection::_adoptValues()
{
    QvExtension const* const mapping = m_switchInput ? m_switchInput->getOwnerExtension() : nullptr;
    Qv::FlagGuard const adopting(m_isAdopting);
    auto const connections = m_connections;
    for (auto const& connection : connections) {
        FieldBase* const source = connection ? connection->getSource() : nullptr;
        FieldBase* const sink = connection ? connection->getSink() : nullptr;
        if (source && sink) {
            bool const isOutgoing = source->getOwnerExtension() == mapping;
            (isOutgoing ? source : sink)->copyValue(isOutgoing ? *sink : *source);
        }
    }
}

void DeviceConnection::updateTransferFunctions()
{
    for (auto* const outputs : {&m_modifiedOutputs, &m_plainOutputs}) {
        for (Switch& output : *outputs) {
            output.transferFunction = output.transferFunctionData
                                          ? TransferFunctionCreator::create(*output.transferFunctionData)
                                          : TransferFunctionCreator::Function();
        }
    }
}

/// Data that contradict themselves make no function, and a function takes numbers only: the value passes as it is then.
void DeviceConnection::write(FieldBase const& value, Switch const& destination)
{
    FieldBase* const output = destination.output.get();
    if (!output) {
        return;
    }
    bool const isShaped = destination.transferFunction && destination.transferFunctionData &&
                          QvData::ApplyTransferFunction(value, *output, destination.transferFunction);
    if (!isShaped) {
        output->copyValue(value);
    }
}

} // namespace QvSim
