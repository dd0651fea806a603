/*
 * Adds and removes the lines of a mapping, and turns them into connections between the fields of
 * one control interface and one device. Lines store field paths; map and unmap set the wanted
 * pair, and the observers from onActive mark the mapping dirty. update then ends the old
 * connections, looks up the paths on the pair, groups the lines by source into DeviceConnection
 * objects and starts these. While m_isConnecting is set, m_deviceConnections is being walked, so
 * connect, start and _cleanup leave it alone.
 */
#include "stations/DeviceMappingImplementation.h"

#include "EndObservers.h"
#include "Names.h"
#include "Qv/FlagGuard.h"
#include "Qv/HoldIfOwned.h"
#include "QvData/TransferValueConverter.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "objects/QvContentPath.h"
#include "stations/ControlInterface.h"

#include <algorithm>
#include <initializer_list>
#include <memory>

namespace QvSim {

using QvContent::ControlInterface;
using QvData::FieldBase;

namespace {

std::string fullNameOf(ControlInterface const& controlInterface)
{
    return parentNameOf(controlInterface, "No Parent") + "." + controlInterface.getName();
}

/// Lines lead from outputs to inputs: callers may name them the other way around.
void putInOrder(FieldBase*& source, FieldBase*& destination)
{
    // A pair is swapped only when both ends are reversed. With an input at each end the order
    // stays, and add refuses the pair through checkRoles.
    if (source->getFieldType() == QvData::Types::kInput && destination->getFieldType() == QvData::Types::kOutput) {
        std::swap(source, destination);
    }
}

/// Something that may be wrong with a field.
struct Objection
{
    bool holds;
    /// The format of the warning, with a place for the path of the field.
    char const* text;
    FieldBase const* field;
};

/// Logs the first objection that holds, and answers false. True when none holds.
bool isAccepted(std::initializer_list<Objection> objections)
{
    for (Objection const& objection : objections) {
        if (objection.holds) {
            Qv::LogWarn(objection.text, pathOf(objection.field).c_str());
            return false;
        }
    }
    return true;
}

bool canBeMapped(QvExtension const* extension)
{
    return implementationAs<ControlInterface>(extension) || implementationAs<IDevice>(extension);
}

bool checkRoles(FieldBase const& source, FieldBase const& destination)
{
    using namespace QvData::Types;
    // The whole list is built before isAccepted reads it, so every condition is evaluated even
    // when an earlier one holds. The order decides only which warning is logged.
    return isAccepted({
        {!source.getOwnerExtension(), "DeviceMapping::add: The source field %s is not an extension field.\n", &source},
        {!destination.getOwnerExtension(), "DeviceMapping::add: The destination field %s is not an extension field.\n",
            &destination},
        {source.getFieldType() != kOutput,
            "DeviceMapping::add: The source field %s must be an extension output field.\n", &source},
        {destination.getFieldType() != kInput,
            "DeviceMapping::add: The destination field %s must be an extension input field.\n", &destination},
        {source.getType() == kContainerType,
            "DeviceMapping::add: The source field %s is a container, this type is not supported.\n", &source},
        {destination.getType() == kContainerType,
            "DeviceMapping::add: The destination field %s is a container, this type is not supported.\n", &destination},
    });
}

bool checkTypes(FieldBase const& source, FieldBase const& destination)
{
    if (!source.canConvertTo(destination)) {
        Qv::LogWarn("DeviceMapping::add: The source %s:%s and destination %s:%s are not of compatible types.\n",
            QvContentPath(source.getOwnerExtension(), nullptr).getPath().c_str(), source.getPath().c_str(),
            QvContentPath(destination.getOwnerExtension(), nullptr).getPath().c_str(), destination.getPath().c_str());
        return false;
    }
    return isAccepted({
        {!canBeMapped(source.getOwnerExtension()),
            "DeviceMapping::add: Source field %s is from an invalid extension type.\n", &source},
        {!canBeMapped(destination.getOwnerExtension()),
            "DeviceMapping::add: Destination field %s is from an invalid extension type.\n", &destination},
    });
}

/// One end has to be a device and the other a control interface.
bool checkDirection(FieldBase const& source, FieldBase const& destination, bool deviceIsSource)
{
    // After checkTypes each end belongs to a device or a control interface. A source that is no
    // device is therefore a control interface, and a device as destination completes the pair.
    if (!deviceIsSource && implementationAs<IDevice>(destination.getOwnerExtension())) {
        return true;
    }
    // Two control interfaces come with deviceIsSource false and get the first text; two devices
    // come with it true and get the second. Null is left for a device that leads to a control
    // interface.
    char const* const format =
        !deviceIsSource
            ? "DeviceMapping::add: Source %s and destination %s are both control interfaces, this is not supported.\n"
        : !implementationAs<ControlInterface>(destination.getOwnerExtension())
            ? "DeviceMapping::add: Source %s and destination %s are both devices, this is not supported.\n"
            : nullptr;
    if (format) {
        Qv::LogWarn(format, source.getPath().c_str(), destination.getPath().c_str());
    }
    return !format;
}

bool checkModifier(FieldBase const& modifier, bool deviceIsSource)
{
    // connectLines uses a modifier only when the device is the source, so one for the other
    // direction is refused instead of being stored without effect.
    return isAccepted({
        {!deviceIsSource, "DeviceMapping::add: Modifier field %s is not on a device\n", &modifier},
        {!QvData::CanConvert(modifier, QvData::Types::kBooleanType),
            "DeviceMapping::add: Modifier field %s is not convertible to boolean\n", &modifier},
    });
}

/// Erases the fields that device connections have made: all others are not deletable.
void eraseDeletableFields(QvData::Container& fields)
{
    // Going down keeps the indices still to come valid: with 5 fields, erasing index 3 moves only
    // index 4. The size is read again in case one erasure takes further fields away.
    for (std::size_t i = fields.size(); i-- > 0;) {
        if (i < fields.size() && fields[i].isDeletable()) {
            fields.erase(fields.begin() + static_cast<std::ptrdiff_t>(i));
        }
    }
}

} // namespace

DeviceMappingImplementation::DeviceMappingImplementation(QvExtension* proxy)
    : DeviceMapping(proxy, 0)
{
}

DeviceMappingImplementation::~DeviceMappingImplementation()
{
    // Destructors are noexcept by default, so an exception that left this one would end the
    // program.
    try {
        _cleanup();
    } catch (...) {
        Qv::LogErrorNoThrow("DeviceMapping: an observer failed when '%s' ended.\n", getName().c_str());
    }
}

void DeviceMappingImplementation::onActive()
{
    // Without this, a second activation would add another set of observers, and each change would
    // call setDirty twice.
    onInactive();
    // The observers only mark the mapping. Several changes, such as the two extension fields in
    // map, thus lead to one new connect.
    auto const observe = [this](FieldBase const& field) {
        m_observers.push_back(field.addObserver([this](FieldBase const&) { setDirty(); }));
    };
    observe(m_controlInterfaceExtension);
    observe(m_mappedDeviceExtension);
    observe(m_enabled);
    observe(m_controlID);
    observe(m_deviceID);
    observe(m_data);
}

void DeviceMappingImplementation::onInactive()
{
    endObservers(m_observers);
}

void DeviceMappingImplementation::onSynchronized(IExtension const&)
{
    // The IDs and the lines stay. With both extensions empty, the next connect ends the
    // connections without an error, as reportMissing is called only when exactly one end is
    // missing.
    m_mappedDeviceExtension = static_cast<QvExtension*>(nullptr);
    m_controlInterfaceExtension = static_cast<QvExtension*>(nullptr);
}

// Lines

int DeviceMappingImplementation::add(FieldBase* source, FieldBase* destination, FieldBase* modifier)
{
    if (!source || !source->isValid()) {
        Qv::LogWarn("DeviceMapping::add: The source field is not valid.\n");
        return -1;
    }
    if (!destination || !destination->isValid()) {
        Qv::LogWarn("DeviceMapping::add: The destination field is not valid.\n");
        return -1;
    }
    putInOrder(source, destination);
    bool const deviceIsSource = implementationAs<IDevice>(source->getOwnerExtension());
    // The order counts. checkTypes reads the owners that checkRoles has found, and after
    // checkDirection one end is a device and the other a control interface, which expect needs
    // because it does not test its casts.
    if (!checkRoles(*source, *destination) || !checkTypes(*source, *destination) ||
        !checkDirection(*source, *destination, deviceIsSource) ||
        (modifier && !checkModifier(*modifier, deviceIsSource))) {
        return -1;
    }
    expect(*(deviceIsSource ? destination : source)->getOwnerExtension(),
        *(deviceIsSource ? source : destination)->getOwnerExtension());

    auto line = std::make_unique<Data>(Qv::QvID(), nullptr);
    line->m_deviceIsSource = deviceIsSource;
    line->m_source = source->getPath();
    line->m_destination = destination->getPath();
    line->m_modifier = pathOf(modifier);
    Data* const given = line.release();
    // give takes over the line only when it answers true. Otherwise the line still belongs to this
    // method and is deleted here.
    if (!m_data.give(given, m_data.size())) {
        delete given;
        return -1;
    }
    return static_cast<int>(m_data.size()) - 1;
}

void DeviceMappingImplementation::expect(QvExtension const& controlInterface, QvExtension const& device)
{
    // The first line decides what the mapping expects, as an empty ID is filled from its fields. A
    // later mismatch is only logged: with "A" expected, a line from "B" is still added, and its
    // paths are looked up on the mapped pair.
    std::string const controlID = implementationAs<ControlInterface>(&controlInterface)->getControlID();
    if (m_controlID.getValue().empty()) {
        m_controlID = controlID;
    } else if (m_controlID.getValue() != controlID) {
        Qv::LogWarn("DeviceMapping::add: Not using the expected control interface : '%s' instead of '%s'.\n",
            controlID.c_str(), m_controlID.getValue().c_str());
    }
    IDevice::ID const& deviceID = implementationAs<IDevice>(&device)->m_deviceID;
    if (m_deviceID.m_identifier.getValue().empty()) {
        m_deviceID = deviceID;
    } else if (!m_deviceID.isEqual(deviceID)) {
        Qv::LogWarn("DeviceMapping::add: Not using the expected device : '%s' instead of '%s'.\n",
            deviceID.getDisplayName().c_str(), m_deviceID.getDisplayName().c_str());
    }
}

bool DeviceMappingImplementation::remove(unsigned long index)
{
    if (index >= m_data.size()) {
        return false;
    }
    m_data.erase(index);
    return true;
}

bool DeviceMappingImplementation::remove(FieldBase* source, FieldBase* destination, FieldBase* modifier)
{
    if (!source || !destination) {
        return false;
    }
    putInOrder(source, destination);
    auto const& lines = m_data.items();
    // The stored paths are compared, and the first match is taken. An equal line behind it stays.
    auto const line = std::find_if(lines.begin(), lines.end(),
        [sourcePath = source->getPath(), destinationPath = destination->getPath(), modifierPath = pathOf(modifier)](
            Data const* data) {
            return data->m_source.getValue() == sourcePath && data->m_destination.getValue() == destinationPath &&
                   data->m_modifier.getValue() == modifierPath;
        });
    // Without a match the index equals the size, for example 4 with 4 lines, and the other remove
    // answers false.
    return remove(static_cast<unsigned long>(line - lines.begin()));
}

// The control interface and the device

void DeviceMappingImplementation::map(
    QvSmartInterface<ControlInterface> controlInterface, QvSmartInterface<IDevice> device)
{
    QvData::WholeWork work;
    m_controlInterfaceExtension = controlInterface.getExtension();
    m_mappedDeviceExtension = device.getExtension();
    // With one end missing, m_enabled keeps its value; unmap is what switches it off.
    if (controlInterface && device) {
        m_enabled = true;
    }
    work.finish();
    if (Qv::LogGetLevel() < Qv::eLogDebug) {
        return;
    }
    std::string const interfaceName =
        controlInterface ? fullNameOf(*controlInterface) + " (" + controlInterface->getControlID() + ")" : "";
    std::string const deviceName = device ? device->m_deviceID.getFullName() : "";
    if (controlInterface && device) {
        Qv::LogDebug("DeviceMapping::Map(): Mapping ControlInterface %s to IDevice %s\n", interfaceName.c_str(),
            deviceName.c_str());
    } else if (controlInterface) {
        Qv::LogDebug("DeviceMapping::Map(): Mapping ControlInterface %s to Invalid IDevice\n", interfaceName.c_str());
    } else if (device) {
        Qv::LogDebug("DeviceMapping::Map(): Mapping Invalid ControlInterface to IDevice %s\n", deviceName.c_str());
    } else {
        Qv::LogDebug("DeviceMapping::Map(): Unmapping n");
    }
}

void DeviceMappingImplementation::unmap()
{
    QvData::WholeWork work;
    m_controlInterfaceExtension = static_cast<QvExtension*>(nullptr);
    m_mappedDeviceExtension = static_cast<QvExtension*>(nullptr);
    // With these empty, the next connect takes even the same pair for another one, so that all its
    // lines are new. The device connections themselves last until that connect.
    m_mappedControlInterface = {};
    m_mappedDevice = {};
    m_enabled = false;
    work.finish();
}

QvSmartInterface<ControlInterface> const& DeviceMappingImplementation::getMappedControlInterface() const
{
    // This is the pair of the latest connect. After map it lags behind the extension fields until
    // update has run.
    return m_mappedControlInterface;
}

QvSmartInterface<IDevice> const& DeviceMappingImplementation::getMappedDevice() const
{
    return m_mappedDevice;
}

// Connections

void DeviceMappingImplementation::update()
{
    if (m_dirty) {
        update(m_controlInterfaceExtension.getValue(), m_mappedDeviceExtension.getValue());
    }
}

void DeviceMappingImplementation::update(
    QvSmartInterface<ControlInterface> controlInterface, QvSmartInterface<IDevice> device)
{
    QvData::WholeWork work;
    // connect fills the outputs with the present values while the lines are disabled; start then
    // decides which lines drive their destinations.
    connect(controlInterface, device);
    start();
    work.finish();
}

void DeviceMappingImplementation::connect(
    QvSmartInterface<ControlInterface> controlInterface, QvSmartInterface<IDevice> device)
{
    if (m_isConnecting) {
        // An observer of the first values asks for new connections. The present ones must not end while they are made:
        // the request waits for the next frame.
        setDirty();
        return;
    }
    // Observers that run during the work may release the proxy. As the first local variable, this
    // one is destroyed last, after the work.
    auto const held = Qv::holdIfOwned(getProxy());
    QvData::WholeWork work;
    // Cleared before the work, so that a change made meanwhile marks the mapping again and is not
    // lost.
    m_dirty = false;
    _cleanup();
    getProxy()->clearErrors();
    auto const formerInterface = std::exchange(m_mappedControlInterface, controlInterface);
    auto const formerDevice = std::exchange(m_mappedDevice, device);
    bool const isOtherPair = !(controlInterface == formerInterface) || !(device == formerDevice);
    if (isOtherPair) {
        // Without remembered lines isNew answers true for every line, as it should for a pair that
        // was not connected before.
        m_connectedLines = nullptr;
    }

    if (!controlInterface || !device) {
        m_connected = false;
        if (controlInterface || device) {
            reportMissing();
        } else if (formerInterface && formerDevice) {
            Qv::LogInfo("ControlInterface %s is no longer mapped to Device %s\n", fullNameOf(*formerInterface).c_str(),
                formerDevice->m_deviceID.getFullName().c_str());
        }
        work.finish();
        return;
    }
    connectLines();
    // Tells that both ends are there. A line whose fields were not found is skipped and does not
    // change this.
    m_connected = true;
    if (isOtherPair) {
        Qv::LogInfo("ControlInterface %s is mapped to Device %s\n", fullNameOf(*controlInterface).c_str(),
            device->m_deviceID.getFullName().c_str());
    }
    work.finish();
}

void DeviceMappingImplementation::start()
{
    if (m_isConnecting) {
        return;
    }
    auto const held = Qv::holdIfOwned(getProxy());
    // An observer of a driven destination may ask for new connections. The flag puts that off, as
    // _cleanup would clear the list under this loop.
    Qv::FlagGuard const connecting(m_isConnecting);
    QvData::WholeWork work;
    for (DeviceConnection& connection : m_deviceConnections) {
        connection.start();
    }
    work.finish();
}

void DeviceMappingImplementation::reportMissing()
{
    std::string error;
    // connect has already stored the pair and calls this with exactly one end empty, so the other
    // branch means that the device is missing.
    if (!m_mappedControlInterface) {
        error = "Cannot find a control interface with Id = " + m_controlID.getValue();
    } else {
        error = "Cannot find a compatible device for the specified device type = " + m_deviceID.m_type.getValue() +
                ", name = " + m_deviceID.m_name.getValue() + ", id = " + m_deviceID.m_identifier.getValue();
        std::string const& seat = m_deviceID.m_seatId.getValue();
        error += seat.empty() ? "" : ", seatId = " + seat;
    }
    getProxy()->addError(error + "\n", true);
}

void DeviceMappingImplementation::connectLines()
{
    // Lines of one source share a DeviceConnection, because their modifiers act together: a line
    // without one is live only while no modifier of that source is on. Lines X to P, X to Q and Y
    // to P give two connections, with two sinks and one.
    for (Data* const line : m_data.items()) {
        auto const [source, destination] = getFields(*line);
        if (!source || !destination) {
            continue;
        }
        bool const deviceIsSource = line->m_deviceIsSource.getValue();
        // A lambda in C++17 cannot capture a structured binding by name, so the source is copied
        // into field.
        auto connection = std::find_if(m_deviceConnections.begin(), m_deviceConnections.end(),
            [field = source](DeviceConnection const& other) { return other.getSource() == field; });
        if (connection == m_deviceConnections.end()) {
            m_deviceConnections.emplace_back(source, deviceIsSource);
            connection = m_deviceConnections.end() - 1;
        }
        std::string const& modifier = line->m_modifier.getValue();
        // isNew compares with the lines of the last connect, so it has to be asked before
        // m_connectedLines is replaced below.
        connection->addSink(destination,
            deviceIsSource && !modifier.empty() ? m_mappedDevice.getExtension()->findFieldFromPath(modifier) : nullptr,
            &line->m_transferFunctionData, isNew(*line));
    }
    // After a playback all lines are new: the machines follow the levers again, wherever these are by then.
    bool const isPlayback = getProxy()->getApplicationContext().getApplicationMode() == eApplicationMode::kPlayback;
    m_connectedLines.reset(isPlayback ? nullptr : m_data.clone("Connected Lines", nullptr));
    Qv::FlagGuard const connecting(m_isConnecting);
    // All sinks have to be in place by now. A connected DeviceConnection keeps pointers to its
    // sinks, and its observers keep its own address, so neither list may grow from here on.
    for (DeviceConnection& connection : m_deviceConnections) {
        connection.connect(getProxy());
    }
}

bool DeviceMappingImplementation::isNew(Data const& line) const
{
    // With A and B connected before and A and C present now, only C is new. start may let C take
    // over its destination, while A goes on only if the destination still equals its output.
    auto const* const lines = static_cast<QvData::FieldArray<Data> const*>(m_connectedLines.get());
    return !lines || std::none_of(lines->items().begin(), lines->items().end(),
                         [&](Data const* connected) { return connected->isEqual(line); });
}

bool DeviceMappingImplementation::isHeld(FieldBase const& output) const
{
    // Other mappings ask this too, before a new line of theirs takes over a destination. An output
    // is held while its line is live and the input is away from its rest value, such as 0.4 with a
    // rest value of 0.
    return std::any_of(m_deviceConnections.begin(), m_deviceConnections.end(),
        [&](DeviceConnection const& connection) { return connection.isHeld(output); });
}

std::pair<FieldBase*, FieldBase*> DeviceMappingImplementation::getFields(Data const& line)
{
    if (!m_mappedDevice || !m_mappedControlInterface) {
        return {};
    }
    QvExtension const* sourceExtension = m_mappedDevice.getExtension();
    QvExtension const* destinationExtension = m_mappedControlInterface.getExtension();
    if (!line.m_deviceIsSource.getValue()) {
        std::swap(sourceExtension, destinationExtension);
    }
    std::string const& sourcePath = line.m_source.getValue();
    std::string const& destinationPath = line.m_destination.getValue();
    FieldBase* const source = sourceExtension->findFieldFromPath(sourcePath);
    FieldBase* const destination = destinationExtension->findFieldFromPath(destinationPath);
    // An end without a path is no error by itself, and connectLines just skips the line. It is
    // named only when the path of the other end was not found.
    if ((!source && !sourcePath.empty()) || (!destination && !destinationPath.empty())) {
        reportMissingFields(line, source, destination);
    }
    return {source, destination};
}

void DeviceMappingImplementation::reportMissingFields(
    Data const& line, FieldBase const* source, FieldBase const* destination)
{
    std::string const& sourcePath = line.m_source.getValue();
    std::string const& destinationPath = line.m_destination.getValue();
    auto const field = [](std::string const& path) { return " field \"" + path + "\" "; };
    // For a source path "X" this gives: Source field "X" not found. For an empty destination path
    // it gives: Destination field not set.
    auto const reason = [](char const* end, std::string const& path) {
        return std::string(" ") + end +
               (path.empty() ? std::string(" field not set.") : " field \"" + path + "\" not found.");
    };
    std::string const& interfaceName = m_mappedControlInterface->getName();
    IDevice::ID const& device = m_mappedDevice->m_deviceID;
    std::string error;
    if (line.m_deviceIsSource.getValue()) {
        error = "Mapping between Device(" + device.m_type.getValue() + "." + device.m_name.getValue() + "." +
                device.m_identifier.getValue() + ")" + field(sourcePath) + " and Control Interface " + interfaceName +
                field(destinationPath) + ": ";
    } else {
        error = "Mapping between Control Interface " + interfaceName + field(sourcePath) + " and Device(" +
                device.getFullName() + ")" + field(destinationPath) + ":";
    }
    error += source ? "" : reason("Source", sourcePath);
    error += destination ? "" : reason("Destination", destinationPath);
    getProxy()->addError(error, true);
}

void DeviceMappingImplementation::_cleanup()
{
    // Clearing the list now would destroy the connection that is being connected or started.
    if (m_isConnecting) {
        setDirty();
        return;
    }
    QvData::WholeWork work;
    // The connections end before the fields they lead to and from are erased. m_connectedLines is
    // kept, as the next connect needs it to tell new lines from known ones.
    m_deviceConnections.clear();
    eraseDeletableFields(*getProxy()->getInputContainer());
    eraseDeletableFields(*getProxy()->getOutputContainer());
    work.finish();
}

} // namespace QvSim
