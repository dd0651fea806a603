#include "stations/IDevice.h"

#include "QvData/RegisterInterfaceFieldType.h"
#include "extensions/QvExtension.h"

namespace QvSim {

namespace {

QvData::Types::RegisterInterfaceFieldType<IDevice> const sFieldType("QvSim::IDevice", "IDevice");

} // namespace

Qv::QvID const IDevice::kFieldTypeId = sFieldType.getID();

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

IDevice::IDevice(QvExtension* proxy)
    : m_deviceID("Device ID", proxy->getParameterContainer())
{
}

IDevice::~IDevice() = default;

} // namespace QvSim
