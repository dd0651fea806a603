#pragma once

#include "Qv/QvID.h"
#include "QvData/Container.h"
#include "QvData/Field.h"

#include <string>

namespace QvSim {

class QvApplication;
class QvExtension;
template <class T>
class QvSmartInterface;

/// What a plug-in implements, beside IExtension, for a piece of hardware with which an operator works. The inputs and
/// outputs of its extension are those of the hardware. Belongs to the simulation thread.
///
/// A new device shows the values that the hardware has while nobody touches it. Its constructor must not open the
/// hardware: the library also makes devices in other processes, as copies.
class IDevice
{
public:
    /// Tells devices apart. Two ids that are equal field by field name the same device: a mapping to a device that a
    /// seat lists has to name the seat as well.
    class ID : public QvData::Container
    {
    public:
        ID(Qv::QvID const& id, QvData::Container* parent);

        /// "type.name.identifier", and ".seat" when a seat lists the device.
        std::string getFullName() const;
        /// For people: "name identifier", and the seat.
        std::string getDisplayName() const;

        QvData::Field<std::string> m_type;
        QvData::Field<std::string> m_name;
        /// Tells apart devices that have the same type and name.
        QvData::Field<std::string> m_identifier;
        /// The name of the seat that lists the device; empty when none does.
        QvData::Field<std::string> m_seatId;
    };

    static Qv::QvID const kFieldTypeId;

    explicit IDevice(QvExtension* proxy);
    IDevice(IDevice const&) = delete;
    IDevice& operator=(IDevice const&) = delete;
    virtual ~IDevice() = 0;

    // Bring a device into the simulation, in all its processes, and take it out again. Any thread may call; the
    // simulation thread does the work. What an operator does at a slave's device reaches the other processes while a
    // module of the slave manages the device.
    static void addDevice(QvApplication* application, QvSmartInterface<IDevice> device);
    static void removeDevice(QvApplication* application, QvSmartInterface<IDevice> device);

    ID m_deviceID;
};

} // namespace QvSim
