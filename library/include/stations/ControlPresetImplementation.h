#pragma once

#include "objects/TypedChildren.h"
#include "stations/ControlPreset.h"

namespace QvSim {

/// The control preset that its factory key makes. It takes device mappings only.
class ControlPresetImplementation : public ControlPreset
{
public:
    explicit ControlPresetImplementation(QvObject* proxy);
    ~ControlPresetImplementation() override;

    bool isCompatible(QvExtension* extension) const override;
    bool onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;

    Mappings const& getDeviceMappings() const override;
    bool isDefault() const override;
    void unmap() override;

private:
    TypedChildren<DeviceMapping, Mappings> m_deviceMappings;
};

} // namespace QvSim
