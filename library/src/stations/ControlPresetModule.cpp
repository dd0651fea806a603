#include "stations/ControlPresetModule.h"

#include "ContentOrigins.h"
#include "MappingDirectory.h"
#include "Names.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvThread.h"
#include "application/ApplicationContext.h"
#include "application/ApplicationObject.h"
#include "application/CreateInternal.h"
#include "application/QvApplication.h"
#include "distribution/QvContentSerialization.h"
#include "extensions/QvInputOutputContainer.h"
#include "stations/ControlInterfaceImplementation.h"
#include "stations/DeviceMappingImplementation.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <utility>

namespace QvSim {

QvFactoryKey const ControlPresetModule::kInternalFactoryKey{
    QvUuid("28BBAC9E-F98E-4DB2-A3C4-740604F9B7C3"), "Application", "ControlPresetModule", ""};

namespace {

constexpr int kPreUpdatePriority = 49;
constexpr int kLatePriority = 10000;

std::string describe(QvContent::ControlInterface const& controlInterface)
{
    return parentNameOf(controlInterface, "No Parent!") + "." + controlInterface.getName();
}

std::string describeWithID(QvContent::ControlInterface const& controlInterface)
{
    return describe(controlInterface) + "(\"" + controlInterface.getControlID() + "\")";
}

/// Equal for a device and the mappings that are made for it.
std::string identityOf(IDevice::ID const& id)
{
    std::string identity;
    for (auto const* const field : {&id.m_type, &id.m_name, &id.m_identifier, &id.m_seatId}) {
        identity += field->getValue();
        identity += '\0';
    }
    return identity;
}

bool hasMappingFor(ControlPreset const& preset, std::string const& controlID)
{
    auto const& mappings = preset.getDeviceMappings();
    return std::any_of(mappings.begin(), mappings.end(),
        [&](auto const& mapping) { return mapping->m_controlID.getValue() == controlID; });
}

/// Answers whether the list did not have it yet.
template <class List, class Item>
bool append(List& list, Item const& item)
{
    bool const isNew = std::find(list.begin(), list.end(), item) == list.end();
    list.push_back(item);
    return isNew;
}

/// Takes it out once, and answers whether that was the last time.
template <class List, class Item>
bool removeOnce(List& list, Item const& item)
{
    auto const found = std::find(list.begin(), list.end(), item);
    if (found == list.end()) {
        return false;
    }
    list.erase(found);
    return std::find(list.begin(), list.end(), item) == list.end();
}

/// What has left the application may live on and come back: it is mapped anew then.
void forget(QvData::Field<QvExtension*>& partner)
{
    partner = static_cast<QvExtension*>(nullptr);
}

void forgetIfGone(QvData::Field<QvExtension*>& partner)
{
    QvExtension const* const extension = partner.getValue();
    if (extension && !extension->getApplicationContext().isInApplication()) {
        forget(partner);
    }
}

} // namespace

QvSmartInterface<ControlPresetModule> ControlPresetModule::create()
{
    return createInternal<ControlPresetModule>();
}

ControlPresetModule::ControlPresetModule(QvSimulatorModule* proxy)
    : ISimulatorModule(proxy, kPreUpdatePriority, kLatePriority, kLatePriority, 0)
    , m_directory(new MappingDirectory)
{
}

ControlPresetModule::~ControlPresetModule() = default;

void ControlPresetModule::onAddToApplication(QvApplication* application)
{
    m_eventHandler.init(application);
    application->getContentDispatcher()->registerListener(m_directory.get());
    m_contentOrigins = std::make_unique<ContentOrigins>(*application);
    m_calibrationObserver = m_eventHandler.m_calibration.addObserver([this](bool isEnabled) {
        m_isCalibrating = isEnabled;
        if (isEnabled) {
            _onActivateAllDeviceCalibration();
        } else {
            _onDeactivateAllDeviceCalibration();
        }
    });
}

void ControlPresetModule::onRemoveFromApplication(QvApplication* application)
{
    if (m_eventHandler.m_calibration.getValue()) {
        m_eventHandler.m_calibration = false;
    }
    m_calibrationObserver.destroy();
    m_contentOrigins = nullptr;
    application->getContentDispatcher()->unregisterListener(m_directory.get());
    m_eventHandler.cleanup();
    m_isMappingRequested = false;
}

// Content that comes

void ControlPresetModule::onExtensionAdded(QvExtension* extension)
{
    if (Interface const controlInterface{extension}) {
        addControlInterface(controlInterface);
    } else if (Preset const preset{extension}) {
        addPreset(preset);
    } else if (Device const device{extension}) {
        addDevice(device);
    } else if (MappingImplementation const mapping{extension}) {
        addMapping(mapping);
    }
}

void ControlPresetModule::addControlInterface(Interface const& controlInterface)
{
    QvExtension* const extension = controlInterface.getExtension();
    // Some of its mappings may have been edited meanwhile: it is mapped as a whole all the same.
    QvExtension const* const preferred = getPreferredControlPreset(controlInterface).getExtension();
    {
        std::lock_guard const lock(m_mutex);
        if (append(m_controlInterfaces, controlInterface)) {
            bool const isMappedOtherwise = std::any_of(m_mappings.begin(), m_mappings.end(), [&](auto const& mapping) {
                QvExtension const* const preset = mapping.getExtension()->getOwner();
                return mapping->m_controlInterfaceExtension.getValue() == extension &&
                       (!preferred || preset != preferred);
            });
            if (!isMappedOtherwise) {
                m_pendingInterfaces.insert(controlInterface);
            }
            m_isMappingRequested = true;
        }
    }
    _addManagedExtension(extension);
}

void ControlPresetModule::addPreset(Preset const& preset)
{
    {
        std::lock_guard const lock(m_mutex);
        if (append(m_presets, preset)) {
            m_defaultPresetCount += preset->isDefault() ? 1 : 0;
            for (auto& [controlInterface, preferred] : m_eventHandler.getPreferredPresets()) {
                if (preferred.name == preset->getName()) {
                    preferred.preset = preset;
                }
            }
            m_isMappingRequested = true;
        }
    }
    _addManagedExtension(preset.getExtension());
}

void ControlPresetModule::addDevice(Device const& device)
{
    std::string const identity = identityOf(device->m_deviceID);
    Device twin;
    {
        std::lock_guard const lock(m_mutex);
        auto const found = std::find_if(m_devices.begin(), m_devices.end(),
            [&](Device const& listed) { return identityOf(listed->m_deviceID) == identity; });
        if (found != m_devices.end()) {
            twin = *found;
        }
        m_devices.push_back(device);
        m_isMappingRequested = true;
        m_haveDevicesChanged = true;
    }
    if (twin) {
        Qv::LogWarn("ControlPresets: extensions %s and %s have the same device id %s\n",
            device.getExtension()->getName().c_str(), twin.getExtension()->getName().c_str(),
            device->m_deviceID.getFullName().c_str());
    }
    if (m_eventHandler.m_calibration.getValue()) {
        _onActivateDeviceCalibration(device);
    }
}

void ControlPresetModule::addMapping(MappingImplementation const& mapping)
{
    forgetIfGone(mapping->m_controlInterfaceExtension);
    forgetIfGone(mapping->m_mappedDeviceExtension);
    {
        std::lock_guard const lock(m_mutex);
        if (append(m_mappings, mapping)) {
            mapping->setDirty();
            m_isMappingRequested = true;
        }
    }
    _addManagedExtension(mapping.getExtension());
}

// Content that goes

void ControlPresetModule::onExtensionRemoved(QvExtension* extension)
{
    if (Interface const controlInterface{extension}) {
        removeControlInterface(controlInterface);
    } else if (Preset const preset{extension}) {
        removePreset(preset);
    } else if (Device const device{extension}) {
        removeDevice(device);
    } else if (MappingImplementation const mapping{extension}) {
        removeMapping(mapping);
    }
}

void ControlPresetModule::removeControlInterface(Interface const& controlInterface)
{
    QvExtension* const extension = controlInterface.getExtension();
    bool isLast = false;
    {
        std::lock_guard const lock(m_mutex);
        isLast = removeOnce(m_controlInterfaces, controlInterface);
        if (isLast) {
            m_pendingInterfaces.erase(controlInterface);
        }
    }
    _removeManagedExtension(extension);
    auto const mappings = isLast ? m_mappings : decltype(m_mappings)();
    Qv::AllSteps steps;
    for (MappingImplementation const& mapping : mappings) {
        if (mapping->m_controlInterfaceExtension.getValue() == extension) {
            steps.run([&] { forget(mapping->m_controlInterfaceExtension); });
            steps.run([&] { mapping->update({}, Device(mapping->m_mappedDeviceExtension.getValue())); });
        }
    }
    // Its machine may go on without a role: each process may have seen another last position of the levers.
    if (auto const* const machine = implementationAs<QvContent::ControlInterfaceImplementation>(extension);
        machine && isLast) {
        steps.run([&] { machine->sendFreeInputs(); });
    }
    steps.finish();
}

void ControlPresetModule::removePreset(Preset const& preset)
{
    {
        std::lock_guard const lock(m_mutex);
        if (removeOnce(m_presets, preset)) {
            m_defaultPresetCount -= preset->isDefault() ? 1 : 0;
            for (auto& [controlInterface, preferred] : m_eventHandler.getPreferredPresets()) {
                if (preferred.name == preset->getName()) {
                    preferred.preset = {};
                }
            }
        }
    }
    _removeManagedExtension(preset.getExtension());
}

void ControlPresetModule::removeDevice(Device const& device)
{
    if (m_eventHandler.m_calibration.getValue()) {
        _onDeactivateDeviceCalibration(device);
    }
    {
        std::lock_guard const lock(m_mutex);
        m_devices.eraseAll(device);
        // Another one may be like it.
        m_isMappingRequested = true;
        m_haveDevicesChanged = true;
    }
    if (!m_devicesByIdentity.empty()) {
        indexDevices();
    }
    auto const mappings = m_mappings;
    Qv::AllSteps steps;
    for (MappingImplementation const& mapping : mappings) {
        if (mapping->m_mappedDeviceExtension.getValue() == device.getExtension()) {
            steps.run([&] { forget(mapping->m_mappedDeviceExtension); });
            steps.run([&] { mapping->update(Interface(mapping->m_controlInterfaceExtension.getValue()), {}); });
        }
    }
    steps.finish();
}

void ControlPresetModule::removeMapping(MappingImplementation const& mapping)
{
    bool isLast = false;
    {
        std::lock_guard const lock(m_mutex);
        isLast = removeOnce(m_mappings, mapping);
    }
    if (isLast) {
        mapping->update({}, {});
    }
    _removeManagedExtension(mapping.getExtension());
}

// Every frame

template <class Call>
void ControlPresetModule::forEachDirtyMapping(Call const& call)
{
    // The calls reach plug-ins, which may add and remove mappings.
    for (std::size_t i = 0; i < m_mappings.size(); ++i) {
        if (m_mappings[i]->isDirty()) {
            MappingImplementation const mapping = m_mappings[i];
            m_calls.run([&] { call(*mapping); });
        }
    }
}

void ControlPresetModule::onPreUpdate(eApplicationMode)
{
    if (m_contentOrigins) {
        m_contentOrigins->followLosses(m_devices);
    }
    forEachDirtyMapping([](DeviceMappingImplementation& mapping) { mapping.cleanup(); });
    if (m_eventHandler.m_dirty.getValue()) {
        m_eventHandler.m_dirty = false;
        findPreferredPresets();
        m_isMappingRequested = true;
    }
    if (m_isMappingRequested) {
        indexDevices();
        if (std::exchange(m_haveDevicesChanged, false)) {
            _updatePreferredPresetDevices();
        }
        m_isMappingRequested = false;
        _mapPresets();
        for (MappingImplementation const& mapping : m_mappings) {
            std::lock_guard const lock(m_mutex);
            m_pendingInterfaces.erase(Interface(mapping->m_controlInterfaceExtension.getValue()));
        }
        _mapDefaultPresets();
        m_devicesByIdentity.clear();
    }
    forEachDirtyMapping([](DeviceMappingImplementation& mapping) { mapping.update(); });
    std::exchange(m_calls, {}).finish();
}

void ControlPresetModule::findPreferredPresets()
{
    std::lock_guard const lock(m_mutex);
    for (auto& [controlInterface, preferred] : m_eventHandler.getPreferredPresets()) {
        auto const preset = std::find_if(m_presets.begin(), m_presets.end(),
            [&](Preset const& candidate) { return candidate->getName() == preferred.name; });
        if (preset != m_presets.end()) {
            preferred.preset = *preset;
        }
    }
}

void ControlPresetModule::indexDevices()
{
    m_devicesByIdentity.clear();
    for (Device const& device : m_devices) {
        // Of devices with one identity the first is taken.
        m_devicesByIdentity.emplace(identityOf(device->m_deviceID), device);
    }
}

ControlPresetModule::Device ControlPresetModule::findDevice(IDevice::ID const& id) const
{
    auto const found = m_devicesByIdentity.find(identityOf(id));
    return found != m_devicesByIdentity.end() ? found->second : Device();
}

void ControlPresetModule::_mapPresets()
{
    if (m_mappings.empty() || m_devices.empty()) {
        return;
    }
    auto const controlInterfaces = m_controlInterfaces;
    for (Interface const& controlInterface : controlInterfaces) {
        Preset const preferred = getPreferredControlPreset(controlInterface);
        if (!preferred) {
            _mapToPreset(controlInterface, controlInterface->getDefaultControlPreset());
            auto const presets = m_presets;
            for (Preset const& preset : presets) {
                _mapToPreset(controlInterface, preset);
            }
        } else if (m_pendingInterfaces.count(controlInterface) == 0) {
            Qv::LogDebug("ControlPresets: %s is already mapped, no preferred or default was applied\n",
                describeWithID(*controlInterface).c_str());
        } else if (_mapToPreset(controlInterface, preferred)) {
            Qv::LogInfo("ControlPresets: %s mapped to preferred ControlPreset %s\n",
                describe(*controlInterface).c_str(), preferred->getName().c_str());
            _unmapDefaultPreset(controlInterface);
        }
    }
}

void ControlPresetModule::_mapDefaultPresets()
{
    auto const pending = m_pendingInterfaces;
    for (Interface const& controlInterface : pending) {
        Preset const preset = controlInterface->getDefaultControlPreset();
        if (_mapToPreset(controlInterface, preset)) {
            Qv::LogInfo("ControlPresets: %s mapped to default ControlPreset %s\n", describe(*controlInterface).c_str(),
                preset->getName().c_str());
            std::lock_guard const lock(m_mutex);
            m_pendingInterfaces.erase(controlInterface);
        }
    }
}

bool ControlPresetModule::_mapToPreset(Interface const& controlInterface, Preset const& preset)
{
    if (!preset) {
        return false;
    }
    QvExtension* const extension = controlInterface.getExtension();
    extension->clearErrors();
    bool const isItsDefault = controlInterface->getDefaultControlPreset() == preset;
    std::string const controlID = controlInterface->getControlID();
    bool isConnected = false;
    auto const mappings = preset->getDeviceMappings();
    for (Mapping const& mapping : mappings) {
        if (!mapping->m_enabled.getValue() || (!isItsDefault && mapping->m_controlID.getValue() != controlID)) {
            continue;
        }
        Device const device = findDevice(mapping->m_deviceID);
        if (mapping->m_mappedDeviceExtension.getValue() != device.getExtension() ||
            mapping->m_controlInterfaceExtension.getValue() != extension) {
            mapTo(mapping, controlInterface, device);
        }
        isConnected = mapping->m_connected.getValue();
    }
    return isConnected;
}

void ControlPresetModule::mapTo(Mapping const& mapping, Interface const& controlInterface, Device const& device)
{
    m_calls.run([&] { mapping->map(controlInterface, device); });
    if (auto* const implementation = implementationAs<DeviceMappingImplementation>(mapping.getExtension())) {
        m_calls.run([&] { implementation->update(); });
    }
}

void ControlPresetModule::_unmapDefaultPreset(Interface const& controlInterface)
{
    Preset const preset = controlInterface->getDefaultControlPreset();
    auto const mappings = preset ? preset->getDeviceMappings() : ControlPreset::Mappings();
    for (MappingImplementation const mapping : mappings) {
        if (mapping && mapping->m_controlInterfaceExtension.getValue() == controlInterface.getExtension()) {
            m_calls.run([&] { mapping->unmap(); });
            m_calls.run([&] { mapping->update(); });
        }
    }
}

void ControlPresetModule::_updatePreferredPresetDevices()
{
    if (m_eventHandler.getPreferredPresets().empty() && m_defaultPresetCount < 1) {
        return;
    }
    auto const controlInterfaces = m_controlInterfaces;
    for (Interface const& controlInterface : controlInterfaces) {
        _updateMappingsMissingDevices(getPreferredControlPreset(controlInterface));
        _updateMappingsMissingDevices(controlInterface->getDefaultControlPreset());
    }
}

void ControlPresetModule::_updateMappingsMissingDevices(Preset const& preset)
{
    auto const mappings = preset ? preset->getDeviceMappings() : ControlPreset::Mappings();
    for (Mapping const& mapping : mappings) {
        Interface const controlInterface(mapping->m_controlInterfaceExtension.getValue());
        if (!controlInterface || mapping->m_mappedDeviceExtension.getValue()) {
            continue;
        }
        Device const device = findDevice(mapping->m_deviceID);
        if (device) {
            mapTo(mapping, controlInterface, device);
        }
    }
}

// Questions

bool ControlPresetModule::isOnSimulationThread() const
{
    return getApplicationContext().getSimulationThreadID() == Qv::QvThreadGetID();
}

ControlInterfaceID ControlPresetModule::identify(Interface const& controlInterface) const
{
    if (auto const known = m_directory->identify(controlInterface.get())) {
        return *known;
    }
    return controlInterface && isOnSimulationThread()
               ? ControlInterfaceID{controlInterface->getControlID(), parentNameOf(*controlInterface, "")}
               : ControlInterfaceID();
}

ControlPresetModule::Preset ControlPresetModule::getPreferredControlPreset(Interface const& controlInterface) const
{
    ControlInterfaceID const id = identify(controlInterface);
    std::string missingName;
    {
        std::lock_guard const lock(m_mutex);
        auto const& preferred = m_eventHandler.getPreferredPresets();
        auto const found = preferred.find(id);
        if (id.parentName.empty() || found == preferred.end()) {
            return {};
        }
        // One with a new name is still held when it has been removed.
        Preset const& preset = found->second.preset;
        if (preset && preset.getExtension()->getOwner()) {
            return preset;
        }
        missingName = found->second.name;
    }
    Qv::LogWarn("Preferred ControlPreset \"%s\" for ControlInterface \"%s.%s (%s)\" not found\n", missingName.c_str(),
        id.parentName.c_str(), controlInterface.getExtension()->getFieldsContainer()->_getNameOnAnyThread().c_str(),
        id.controlID.c_str());
    return {};
}

bool ControlPresetModule::canSetControlPresetAsPreferred(Interface const& controlInterface, Preset const& preset) const
{
    ControlInterfaceID const id = identify(controlInterface);
    if (id.parentName.empty()) {
        return false;
    }
    // The directory knows no preset that is in no application.
    return !preset || m_directory->findPresetsFor(id.controlID).contains(preset.getExtension()) ||
           (isOnSimulationThread() && hasMappingFor(*preset, id.controlID));
}

std::vector<ControlPresetModule::Preset> ControlPresetModule::getControlPresets(Interface const& controlInterface) const
{
    auto const madeForIt = m_directory->findPresetsFor(identify(controlInterface).controlID);
    std::vector<Preset> presets;
    std::lock_guard const lock(m_mutex);
    std::copy_if(m_presets.begin(), m_presets.end(), std::back_inserter(presets), [&](Preset const& preset) {
        QvExtension const* const extension = preset.getExtension();
        return !controlInterface || extension->getOwner() == controlInterface.getExtension() ||
               madeForIt.contains(extension);
    });
    return presets;
}

std::vector<ControlPresetModule::Device> ControlPresetModule::getAvailableDevices() const
{
    std::lock_guard const lock(m_mutex);
    return {m_devices.begin(), m_devices.end()};
}

// Calibration

void ControlPresetModule::_onActivateDeviceCalibration(Device const& device)
{
    if (auto const serialization = getApplication()->getApplicationObject()->getContentSerialization()) {
        serialization->enableDeviceTransfer(device);
    }
    _addManagedExtension(device.getExtension());
}

void ControlPresetModule::_onDeactivateDeviceCalibration(Device const& device)
{
    _removeManagedExtension(device.getExtension());
    if (auto const serialization = getApplication()->getApplicationObject()->getContentSerialization()) {
        serialization->disableDeviceTransfer(device);
    }
}

void ControlPresetModule::_onActivateAllDeviceCalibration()
{
    for (Device const& device : getAvailableDevices()) {
        _onActivateDeviceCalibration(device);
    }
}

void ControlPresetModule::_onDeactivateAllDeviceCalibration()
{
    for (Device const& device : getAvailableDevices()) {
        _onDeactivateDeviceCalibration(device);
    }
}

bool ControlPresetModule::isDeviceCalibrationEnabled() const
{
    return m_isCalibrating;
}

} // namespace QvSim
