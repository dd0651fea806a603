/*
 * Holds the data of a mapping between a control interface and a device: the two IDs it expects,
 * and a list of lines that name their fields by path. m_enabled is an input and m_connected an
 * output, so both can have the ID "Enabled" in containers of their own.
 */
#include "stations/DeviceMapping.h"

#include "QvData/FieldArray.inl"
#include "QvData/FieldInternal.h"
#include "extensions/QvExtension.h"
#include "extensions/TypeUuids.h"
#include "objects/QvObject.h"
#include "stations/ControlPreset.h"

// The templates are defined in FieldArray.inl, so this instantiation emits their code for the
// array of lines here.
template class QvData::FieldArray<QvSim::DeviceMapping::Data>;

namespace QvSim {

Qv::QvID const DeviceMapping::Data::kSourceID("Source");
Qv::QvID const DeviceMapping::Data::kDestinationID("Destination");
Qv::QvID const DeviceMapping::Data::kModifierID("Modifier");
Qv::QvID const DeviceMapping::Data::kDeviceIsSourceID("Device is source");
Qv::QvID const DeviceMapping::Data::kTransferFunctionDataID("TransferFunctionData");

QvFactoryKey const DeviceMapping::kFactoryKey{
    QvUuid(TypeUuids::kDeviceMapping), "Application", "DeviceMapping", "QvFoundationPlugin"};

// A new line leads from a device to a control interface until m_deviceIsSource is set to false.
DeviceMapping::Data::Data(Qv::QvID const& id, QvData::Container* parent)
    : Container(id, parent)
    , m_source(kSourceID, this)
    , m_destination(kDestinationID, this)
    , m_modifier(kModifierID, this)
    , m_deviceIsSource(kDeviceIsSourceID, true, this)
    , m_transferFunctionData(kTransferFunctionDataID, this)
{
}

DeviceMapping::Data::~Data() = default;

DeviceMapping::DeviceMapping(QvExtension* proxy, int version)
    : IExtension(proxy, version)
    , m_enabled("Enabled", true, proxy->getInputContainer())
    , m_connected("Enabled", false, proxy->getOutputContainer())
    , m_controlID("Control ID", proxy->getParameterContainer())
    , m_deviceID("Device ID", proxy->getParameterContainer())
    , m_data("Data", proxy->getParameterContainer())
    , m_controlInterfaceExtension("Control Interface Extension", nullptr)
    , m_mappedDeviceExtension("Mapped Device Extension", nullptr)
{
    // Each process has its own connections.
    m_connected.getInternal()->markTemporary();
}

DeviceMapping::~DeviceMapping() = default;

bool DeviceMapping::isDefault() const
{
    // An owner of any other type gives null here, and the mapping then counts as not default.
    auto const* const preset = implementationAs<ControlPreset>(getProxy()->getOwner());
    return preset && preset->isDefault();
}

} // namespace QvSim
