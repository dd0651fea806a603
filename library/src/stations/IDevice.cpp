/*
 * Registers the field type for devices, builds their names, and adds or removes them on the
 * simulation thread. addDevice() and removeDevice() check their arguments at once and post the
 * rest through executeLater(). There, add() and remove() work on the application and on one shared
 * broadcaster, which belongs to the application that a device was added to last. A removal from
 * another application is not carried out.
 */
#include "stations/IDevice.h"

#include "Qv/QvWeakPtr.h"
#include "QvData/RegisterInterfaceFieldType.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "distribution/ExtensionBroadcaster.h"
#include "extensions/QvSmartInterface.h"

#include <memory>

namespace QvSim {

namespace {

// Has to stand above kFieldTypeId: statics of one source file are initialized in the order of
// their definitions.
QvData::Types::RegisterInterfaceFieldType<IDevice> const sDeviceType("QvSim::IDevice", "IDevice");

/// Brings devices to the other processes. For the simulation thread only.
struct DeviceBroadcast
{
    /// The application to which a device was added last.
    Qv::QvWeakPtr<QvApplication> application;
    std::unique_ptr<ExtensionBroadcaster> broadcaster;

    // False before the first add() and for any application but the last one.
    bool serves(QvApplication const& other) const { return broadcaster && application.get() == &other; }
};

DeviceBroadcast& deviceBroadcast()
{
    // Created on first use and never deleted, so the end of the program destroys no broadcaster.
    static auto& broadcast = *new DeviceBroadcast;
    return broadcast;
}

/// Runs the work on the simulation thread, unless the application has ended by then.
void executeLater(QvApplication& application, std::function<void(QvApplication&)> work)
{
    Qv::QvWeakPtr<QvApplication> const weak(&application);
    application.getApplicationContext().executeLater([weak, work = std::move(work)] {
        // The strong pointer keeps the application alive while the work runs. If it has ended, the
        // work is dropped without a message.
        if (Qv::QvSmartPtr<QvApplication> const held = weak.lock()) {
            work(*held);
        }
    });
}

void add(QvApplication& application, QvSmartInterface<IDevice> const& device)
{
    // A device that is already in an application is not added again, but it is still pushed to the
    // other processes.
    if (!device.getExtension()->getApplicationContext().isInApplication()) {
        application.add(device.getExtension());
    }
    DeviceBroadcast& broadcast = deviceBroadcast();
    if (!broadcast.serves(application)) {
        broadcast.application = &application;
        broadcast.broadcaster = std::make_unique<ExtensionBroadcaster>(&application);
    }
    broadcast.broadcaster->pushExtension(device.getExtension());
}

void remove(QvApplication& application, QvSmartInterface<IDevice> const& device)
{
    DeviceBroadcast& broadcast = deviceBroadcast();
    if (!broadcast.serves(application)) {
        // Warns only while the application of the last add() still exists. Before any add(), or
        // after its end, the call passes silently.
        if (broadcast.application) {
            Qv::LogWarn("IDevice::removeDevice called for an unknown application.");
        }
        return;
    }
    broadcast.broadcaster->popExtension(device.getExtension());
    application.remove(device.getExtension());
}

} // namespace

Qv::QvID const IDevice::kFieldTypeId = sDeviceType.getID();

IDevice::ID::ID(Qv::QvID const& id, QvData::Container* parent)
    : Container(id, parent)
    , m_type("Type", this)
    , m_name("Name", this)
    , m_identifier("Identifier", this)
    , m_seatId("SeatId", this)
{
    for (FieldBase* const field : getChildren()) {
        field->setReadOnlyHint(true);
    }
}

std::string IDevice::ID::getFullName() const
{
    // Type "Tracker", name "Head" and identifier "7" give "Tracker.Head.7", and with seat "Left"
    // "Tracker.Head.7.Left". Empty parts keep their dots, except for the seat.
    std::string const name = m_type.getValue() + "." + m_name.getValue() + "." + m_identifier.getValue();
    std::string const& seat = m_seatId.getValue();
    return seat.empty() ? name : name + "." + seat;
}

std::string IDevice::ID::getDisplayName() const
{
    std::string const name = m_name.getValue() + " " + m_identifier.getValue();
    std::string const& seat = m_seatId.getValue();
    return seat.empty() ? name : name + " " + seat;
}

IDevice::IDevice(QvExtension* proxy)
    : m_deviceID("Device ID", proxy->getParameterContainer())
{
}

IDevice::~IDevice() = default;

void IDevice::addDevice(QvApplication* application, QvSmartInterface<IDevice> device)
{
    if (!application) {
        Qv::LogWarn("IDevice::addDevice called with application null.");
    } else if (!device) {
        Qv::LogWarn("IDevice::addDevice called with an invalid device.");
    } else {
        executeLater(*application, [device](QvApplication& target) { add(target, device); });
    }
}

void IDevice::removeDevice(QvApplication* application, QvSmartInterface<IDevice> device)
{
    if (!application) {
        Qv::LogWarn("IDevice::removeDevice called with application null.");
    } else if (!device) {
        Qv::LogWarn("IDevice::removeDevice called with an invalid device.");
    } else {
        executeLater(*application, [device](QvApplication& target) { remove(target, device); });
    }
}

} // namespace QvSim
