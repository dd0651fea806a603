#pragma once

#include "Qv/QvArray.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"

namespace QvSim {

class DeviceMapping;

/// Device mappings that belong together, as the children of one object: the default preset of a control interface, or
/// top-level content that is stored on its own. Belongs to the simulation thread.
class ControlPreset : public IObject
{
public:
    using Mappings = Qv::QvArray<QvSmartInterface<DeviceMapping>>;

    static QvFactoryKey const kFactoryKey;

    ControlPreset(QvObject* proxy, int version);
    ~ControlPreset() override = 0;

    /// In the order of the children. The list changes when a mapping comes or goes: copy it before a call that may do
    /// that.
    virtual Mappings const& getDeviceMappings() const = 0;
    /// A control interface owns the preset.
    virtual bool isDefault() const = 0;
    virtual void unmap() = 0;
};

} // namespace QvSim
