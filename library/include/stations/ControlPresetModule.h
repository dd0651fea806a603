#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "QvData/DelegateConnection.h"
#include "QvPlatform/Mutex.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "stations/ControlInterfaceID.h"
#include "stations/ControlPresetModuleEventHandler.h"
#include "stations/ControlPresetsManager.h"
#include "stations/IAcceptRoleFeature.h"
#include "stations/IDevice.h"

#include <atomic>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace Qv {

class AllSteps;

} // namespace Qv

namespace QvSim {

class ContentOrigins;
class DeviceMappingImplementation;
class MappingDirectory;

/// Knows the control interfaces, devices and presets of the application and decides which presets drive which control
/// interface: the one that the operators prefer, or else the interface's default preset and all that are made for it.
/// The decision follows only from preferences, ids and enabled mappings, which are the same in all processes. It must
/// not depend on the order in which content or events have arrived, or the processes would drive a machine differently.
/// A new preference takes effect when an operator takes the control interface again, the end of a preference at once.
///
/// One of the application's own modules. Any thread may call the operations of ControlPresetsManager, which hand their
/// work to the simulation thread; all other operations belong to the simulation thread.
class ControlPresetModule : public ISimulatorModule,
                            public IApplicationInternal,
                            public IAcceptRoleFeature,
                            public ControlPresetsManager
{
public:
    static QvFactoryKey const kInternalFactoryKey;

    static QvSmartInterface<ControlPresetModule> create();

    explicit ControlPresetModule(QvSimulatorModule* proxy);
    ~ControlPresetModule() override;

    void onAddToApplication(QvApplication* application) override;
    void onPreUpdate(eApplicationMode mode) override;
    void onRemoveFromApplication(QvApplication* application) override;
    void onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;

    void loadControlPreset(std::string const& fileName) override;
    bool saveControlPresetToFile(Preset const& preset, std::string const& fileName) override;
    bool saveControlPresetToDataStore(Preset const& preset) override;
    void createControlPreset(std::string const& name) override;
    bool removeControlPreset(Preset const& preset, bool deleteFile) override;
    bool duplicateControlPreset(Preset const& preset, std::string const& name) override;
    bool addDeviceMapping(Preset const& preset, std::string const& name, Interface const& controlInterface,
        Device const& device, bool enabled) override;
    bool updateDeviceMapping(
        Mapping const& mapping, Interface const& controlInterface, Device const& device, bool map) override;
    bool removeDeviceMapping(Mapping const& mapping) override;
    bool duplicateDeviceMapping(Mapping const& mapping, std::string const& name, std::string const& controlId) override;
    bool renameDeviceMapping(Mapping const& mapping, std::string const& name) override;
    bool renameControlPreset(Preset const& preset, std::string const& name) override;
    bool map(Mapping const& mapping, Interface const& controlInterface, Device const& device) override;
    bool unmap(Mapping const& mapping) override;
    DeviceMappingRestorePoint getMappingDataRestorePoint(Mapping const& mapping) override;
    bool restoreMappingData(Mapping const& mapping, DeviceMappingRestorePoint const& restorePoint) override;
    bool addMappingData(Mapping const& mapping, QvData::FieldBase* source, QvData::FieldBase* destination,
        QvData::FieldBase* modifier, TransferFunctionData* transferFunction) override;
    bool updateMappingData(Mapping const& mapping, unsigned long index, QvData::FieldBase* source,
        QvData::FieldBase* destination, QvData::FieldBase* modifier, TransferFunctionData* transferFunction) override;
    bool removeMappingData(Mapping const& mapping, unsigned long index) override;
    std::vector<Preset> getControlPresets(Interface const& controlInterface) const override;
    bool setPreferredControlPreset(Interface const& controlInterface, Preset const& preset) override;
    bool canSetControlPresetAsPreferred(Interface const& controlInterface, Preset const& preset) const override;
    Preset getPreferredControlPreset(Interface const& controlInterface) const override;
    std::vector<Device> getAvailableDevices() const override;
    bool activateDeviceCalibration() override;
    bool deactivateDeviceCalibration() override;
    bool isDeviceCalibrationEnabled() const override;

    /// The folder of the data store that holds the presets.
    void setPreferredControlPresetPath(std::string const& folder);

    /// The callback hears the present value of a mapping's line at once, and then every value that the line passes on.
    /// Answers an empty handle when the line has no connection.
    QvData::DelegateConnection registerMappingDataValueListener(
        Mapping const& mapping, unsigned long index, std::function<void(QvData::FieldBase const&)> callback);

private:
    using Handler = ControlPresetModuleEventHandler;
    using MappingImplementation = QvSmartInterface<DeviceMappingImplementation>;

    bool sendEvent(EventId event, EventData const& data) const;
    void _rename(QvExtension* extension, std::string const& name);
    /// Has the simulation thread call the function with the event handler.
    bool queue(std::function<void(Handler&)> work) const;
    bool isOnSimulationThread() const;
    /// Both texts are empty for a control interface that is in no application, unless the simulation thread asks. The
    /// name of the parent is also empty when the control interface has no parent.
    ControlInterfaceID identify(Interface const& controlInterface) const;

    void addControlInterface(Interface const& controlInterface);
    void addPreset(Preset const& preset);
    void addDevice(Device const& device);
    void addMapping(MappingImplementation const& mapping);
    void removeControlInterface(Interface const& controlInterface);
    void removePreset(Preset const& preset);
    void removeDevice(Device const& device);
    void removeMapping(MappingImplementation const& mapping);

    /// A control interface with the only preset that drives it. The preset is empty when the default preset and all
    /// presets that are made for the control interface drive it.
    struct Target
    {
        Interface controlInterface;
        std::string controlID;
        Preset preset;
        /// No mapping has driven the control interface so far: the log tells which preset does so now.
        bool isNew;
    };

    void disconnectFrom(QvExtension const* partner);
    void findPreferredPresets();
    void _mapPresets();
    std::vector<Target> findTargets() const;
    Preset findPresetInUse(Interface const& controlInterface) const;
    static Target* findTarget(DeviceMapping const& mapping, std::vector<Target>& targets);
    void mapToTarget(DeviceMappingImplementation& mapping, std::vector<Target>& targets);
    static void connect(std::vector<MappingImplementation> mappings, Qv::AllSteps& calls);
    bool isInUse(ControlInterfaceID const& id) const;
    bool isMapped(Interface const& controlInterface) const;
    Device findDevice(IDevice::ID const& id) const;

    void _onActivateDeviceCalibration(Device const& device);
    void _onDeactivateDeviceCalibration(Device const& device);
    void _onActivateAllDeviceCalibration();
    void _onDeactivateAllDeviceCalibration();

    /// Guards the lists and the preferred presets, which only the simulation thread changes. No plug-in code is called
    /// under this mutex. Other threads may copy and compare the handles in the lists, but not read the content behind
    /// them, which may be changing: they ask the directory.
    mutable QvPlatform::Mutex m_mutex;
    Qv::QvSmartPtr<MappingDirectory> m_directory;
    // In the order of their arrival. An extension that was added twice stands here twice, until it is removed twice.
    Qv::QvArray<Interface> m_controlInterfaces;
    Qv::QvArray<Device> m_devices;
    Qv::QvArray<Preset> m_presets;
    std::vector<MappingImplementation> m_mappings;
    /// The control interfaces that an operator has: they were still here when a frame began.
    std::set<QvExtension const*> m_takenInterfaces;
    bool m_isMappingRequested = false;
    /// Whether levers could drive machines in the last frame.
    bool m_droveMachines = false;
    mutable Handler m_eventHandler{m_mutex, [this](ControlInterfaceID const& id) { return isInUse(id); }};
    std::unique_ptr<ContentOrigins> m_contentOrigins;
    QvData::DelegateConnection m_calibrationObserver;
    /// A copy of the handler's field m_calibration, which other threads may read.
    std::atomic<bool> m_isCalibrating = false;
};

} // namespace QvSim
