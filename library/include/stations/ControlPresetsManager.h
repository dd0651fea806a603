#pragma once

#include "events/EventId.h"
#include "extensions/QvSmartInterface.h"
#include "stations/DeviceMappingRestorePoint.h"

#include <string>
#include <vector>

namespace QvContent {

class ControlInterface;

} // namespace QvContent

namespace QvData {

class FieldBase;

} // namespace QvData

namespace QvSim {

class ControlPreset;
class DeviceMapping;
class IDevice;
class TransferFunctionData;

/// How devices drive control interfaces: presets and the device mappings in them. The application's context answers it.
///
/// Any thread may call. Operations that change something only send or queue a request, which the simulation thread
/// carries out later: true says that the request was sent, not that it succeeded.
class ControlPresetsManager
{
public:
    using Preset = QvSmartInterface<ControlPreset>;
    using Mapping = QvSmartInterface<DeviceMapping>;
    using Interface = QvSmartInterface<QvContent::ControlInterface>;
    using Device = QvSmartInterface<IDevice>;

    /// Tells all processes whether a preset was saved: its name, the file, and true or false.
    static EventId const kSaveControlPresetResult;

    virtual void loadControlPreset(std::string const& fileName) = 0;
    virtual bool saveControlPresetToFile(Preset const& preset, std::string const& fileName) = 0;
    virtual bool saveControlPresetToDataStore(Preset const& preset) = 0;
    virtual void createControlPreset(std::string const& name) = 0;
    /// A preset of the data store is removed only together with its file.
    virtual bool removeControlPreset(Preset const& preset, bool deleteFile) = 0;
    virtual bool duplicateControlPreset(Preset const& preset, std::string const& name) = 0;

    virtual bool addDeviceMapping(Preset const& preset, std::string const& name, Interface const& controlInterface,
        Device const& device, bool enabled) = 0;
    /// Says for which control interface and which device the mapping is made. With `map` the two are connected at once.
    virtual bool updateDeviceMapping(
        Mapping const& mapping, Interface const& controlInterface, Device const& device, bool map) = 0;
    virtual bool removeDeviceMapping(Mapping const& mapping) = 0;
    virtual bool duplicateDeviceMapping(
        Mapping const& mapping, std::string const& name, std::string const& controlId) = 0;
    virtual bool renameDeviceMapping(Mapping const& mapping, std::string const& name) = 0;
    virtual bool renameControlPreset(Preset const& preset, std::string const& name) = 0;
    /// A preferred preset drives its control interface alone: a mapping of another preset is unmapped in the next
    /// frame. Without a control interface and a device this is unmap().
    virtual bool map(Mapping const& mapping, Interface const& controlInterface, Device const& device) = 0;
    virtual bool unmap(Mapping const& mapping) = 0;

    virtual DeviceMappingRestorePoint getMappingDataRestorePoint(Mapping const& mapping) = 0;
    virtual bool restoreMappingData(Mapping const& mapping, DeviceMappingRestorePoint const& restorePoint) = 0;
    // The lines of a mapping. The transfer function is copied.
    virtual bool addMappingData(Mapping const& mapping, QvData::FieldBase* source, QvData::FieldBase* destination,
        QvData::FieldBase* modifier, TransferFunctionData* transferFunction) = 0;
    virtual bool updateMappingData(Mapping const& mapping, unsigned long index, QvData::FieldBase* source,
        QvData::FieldBase* destination, QvData::FieldBase* modifier, TransferFunctionData* transferFunction) = 0;
    virtual bool removeMappingData(Mapping const& mapping, unsigned long index) = 0;

    /// The presets that are made for the control interface; all presets when the handle is empty.
    virtual std::vector<Preset> getControlPresets(Interface const& controlInterface) const = 0;
    /// An operator who has the machine keeps the preset that he has: the new one drives the machine when somebody takes
    /// it again. An empty preset ends the preference, and that at once.
    virtual bool setPreferredControlPreset(Interface const& controlInterface, Preset const& preset) = 0;
    virtual bool canSetControlPresetAsPreferred(Interface const& controlInterface, Preset const& preset) const = 0;
    virtual Preset getPreferredControlPreset(Interface const& controlInterface) const = 0;
    virtual std::vector<Device> getAvailableDevices() const = 0;

    virtual bool activateDeviceCalibration() = 0;
    virtual bool deactivateDeviceCalibration() = 0;
    virtual bool isDeviceCalibrationEnabled() const = 0;

protected:
    ~ControlPresetsManager() = default;
};

} // namespace QvSim
