/*
 * Keeps the device mappings that belong to one control preset, accepts nothing but device mappings
 * as compatible, and passes unmap() on to each of them.
 */
#include "stations/ControlPresetImplementation.h"

#include "stations/ControlInterface.h"
#include "stations/DeviceMapping.h"

namespace QvSim {

ControlPresetImplementation::ControlPresetImplementation(QvObject* proxy)
    : ControlPreset(proxy, 0)
{
}

ControlPresetImplementation::~ControlPresetImplementation() = default;

bool ControlPresetImplementation::isCompatible(QvExtension* extension) const
{
    return implementationAs<DeviceMapping>(extension);
}

bool ControlPresetImplementation::onExtensionAdded(QvExtension* extension)
{
    return m_deviceMappings.insert(extension);
}

void ControlPresetImplementation::onExtensionRemoved(QvExtension* extension)
{
    m_deviceMappings.remove(extension);
}

ControlPreset::Mappings const& ControlPresetImplementation::getDeviceMappings() const
{
    return m_deviceMappings.get();
}

bool ControlPresetImplementation::isDefault() const
{
    // Ownership decides: a preset owned by a control interface is the default of that machine. Its
    // mappings need no control ID to find their partner, which is why duplicatePreset() has to
    // write one into a copy.
    return implementationAs<QvContent::ControlInterface>(getProxy()->getOwner());
}

void ControlPresetImplementation::unmap()
{
    // Observers that hear of an unmapped mapping may remove mappings from the list.
    Mappings const mappings = m_deviceMappings.get();
    for (auto const& mapping : mappings) {
        mapping->unmap();
    }
}

} // namespace QvSim
