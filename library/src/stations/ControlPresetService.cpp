// The operations of the control-preset service: each checks its arguments and hands the work over.
#include "ControlPresetRequests.h"
#include "QvData/Reference.h"
#include "application/ApplicationContext.h"
#include "events/EventManager.h"
#include "extensions/QvWeakInterface.h"
#include "stations/ControlInterface.h"
#include "stations/ControlPresetEvents.h"
#include "stations/ControlPresetModule.h"
#include "stations/DeviceMappingImplementation.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <memory>
#include <utility>

namespace QvSim {

namespace {

using QvData::FieldBase;

/// A field that a queued request names. It may have died when the request is carried out.
class QueuedField
{
public:
    // The pointer alone could not tell later whether a null field was never given or has died, so
    // the flag records it now. A null field counts as not given and is no obstacle for the
    // request.
    explicit QueuedField(FieldBase* field)
        : m_field(field)
        , m_isGiven(field != nullptr)
    {
    }

    FieldBase* get() const { return m_field.get(); }

    // Given field still alive: false. Given field that died: true. Null from the start: false,
    // because the flag was never set.
    bool isGone() const { return m_isGiven && !m_field.get(); }

private:
    QvData::Reference<FieldBase> m_field;
    bool m_isGiven;
};

/// Holds the lines that a mapping had when the restore point was made.
class DeviceMappingData : public Qv::QvRefCount
{
public:
    explicit DeviceMappingData(ControlPresetsManager::Mapping const& mapping)
        : m_mapping(mapping.getExtension())
        , m_implementation(mapping.get())
    {
    }

    /// True for the first call with the mapping of this restore point: it can be restored once.
    bool claimFor(ControlPresetsManager::Mapping const& mapping)
    {
        // The exchange stands last so that a failed call does not use up the claim: a call with
        // another mapping returns false, the next with the right one true, a further one false.
        // The weak pointer is checked because a later mapping could have the address of one that
        // is gone.
        return m_mapping.valid() && mapping && mapping.get() == m_implementation && !m_isClaimed.exchange(true);
    }

    // For the simulation thread only.

    void copyLines()
    {
        // The copy has no parent, so this object owns it and deletes it with the last reference to
        // the restore point.
        m_lines.reset(static_cast<QvData::FieldArrayBase*>(m_implementation->m_data.clone("RestorePoint", nullptr)));
    }

    // Null until copyLines() has run.
    QvData::FieldArrayBase* getLines() const { return m_lines.get(); }

private:
    Qv::QvWeakPtr<QvExtension> m_mapping;
    // Serves as an identity in claimFor(); copyLines() is the place where it is dereferenced.
    DeviceMapping const* m_implementation;
    // Atomic because claims are made on the calling thread, which need not be the simulation
    // thread.
    std::atomic<bool> m_isClaimed = false;
    std::unique_ptr<QvData::FieldArrayBase> m_lines;
};

} // namespace

// The result means that the event was handed over, not that it had an effect. Being true in every
// case, it can end the && chains of the operations below.
bool ControlPresetModule::sendEvent(EventId event, EventData const& data) const
{
    getApplicationContext().getEventManager()->sendEvent(event, data);
    return true;
}

bool ControlPresetModule::queue(std::function<void(Handler&)> work) const
{
    // The work may run after the module is gone. It is then dropped silently, as it is when the
    // module no longer has an application, although the caller has already got true.
    QvWeakInterface<ControlPresetModule> const self(getProxy());
    getApplicationContext().executeLater([self, work = std::move(work)] {
        if (self && self->getApplication()) {
            work(self->m_eventHandler);
        }
    });
    return true;
}

void ControlPresetModule::setPreferredControlPresetPath(std::string const& folder)
{
    queue([folder](Handler& handler) { handler.onSetPreferredControlPresetPath(folder); });
}

// Presets

void ControlPresetModule::loadControlPreset(std::string const& fileName)
{
    if (!fileName.empty()) {
        queue([fileName](Handler& handler) { handler.onLoadPreset(fileName); });
    }
}

bool ControlPresetModule::saveControlPresetToFile(Preset const& preset, std::string const& fileName)
{
    return preset && !fileName.empty() &&
           queue([preset, fileName](Handler& handler) { handler.onSavePresetToFile(preset, fileName); });
}

bool ControlPresetModule::saveControlPresetToDataStore(Preset const& preset)
{
    EventData data;
    // The null check must come first, since writeExtension() dereferences the extension. The same
    // holds for the other requests built this way.
    return preset && sendEvent(ControlPresetEvents::kSavePresetToDataStoreEvent, writeExtension(data, preset));
}

void ControlPresetModule::createControlPreset(std::string const& name)
{
    sendEvent(ControlPresetEvents::kCreatePresetEvent, EventData() << name);
}

bool ControlPresetModule::removeControlPreset(Preset const& preset, bool deleteFile)
{
    EventData data;
    // The flag follows the content ID. removeDeviceMapping() sends the same event and has to keep
    // this layout.
    return preset && sendEvent(ControlPresetEvents::kRemoveEvent, writeExtension(data, preset) << deleteFile);
}

bool ControlPresetModule::duplicateControlPreset(Preset const& preset, std::string const& name)
{
    EventData data;
    return preset && sendEvent(ControlPresetEvents::kDuplicateControlPresetEvent, writeExtension(data, preset) << name);
}

bool ControlPresetModule::renameControlPreset(Preset const& preset, std::string const& name)
{
    if (preset) {
        _rename(preset.getExtension(), name);
    }
    // Tells whether there was a preset to rename; the renaming itself is still waiting in the
    // queue.
    return preset.isValid();
}

void ControlPresetModule::_rename(QvExtension* extension, std::string const& name)
{
    // A queued rename does not keep the extension alive. If it dies first, lock() yields null and
    // the handler is called with null.
    Qv::QvWeakPtr<QvExtension> const renamed(extension);
    queue([renamed, name](Handler& handler) {
        Qv::QvSmartPtr<QvExtension> const held = renamed.lock();
        handler.onRename(held.get(), name);
    });
}

bool ControlPresetModule::setPreferredControlPreset(Interface const& controlInterface, Preset const& preset)
{
    if (!canSetControlPresetAsPreferred(controlInterface, preset)) {
        return false;
    }
    ControlInterfaceID const id = identify(controlInterface);
    // Queued ahead of the event, so that work which the event queues in turn finds the handler
    // already waiting for this preference. Both use the same identification of the control
    // interface.
    queue([id, preset](Handler& handler) { handler.awaitPreference(id, preset); });
    return sendEvent(ControlPresetEvents::kSetPreferredControlPresetEvent, writePreference(id, preset));
}

// Device mappings

bool ControlPresetModule::addDeviceMapping(Preset const& preset, std::string const& name,
    Interface const& controlInterface, Device const& device, bool enabled)
{
    if (!preset) {
        return false;
    }
    EventData data;
    // The order is the format of the event: preset, name, optional interface, optional device,
    // enabled. With neither interface nor device, the data is ID, name, false, false, enabled.
    writeExtension(data, preset) << name;
    writeOptionalExtension(data, controlInterface);
    writeOptionalExtension(data, device) << enabled;
    return sendEvent(ControlPresetEvents::kCreateDeviceMappingEvent, data);
}

bool ControlPresetModule::updateDeviceMapping(
    Mapping const& mapping, Interface const& controlInterface, Device const& device, bool map)
{
    return mapping &&
           queue([=](Handler& handler) { handler.onUpdateDeviceMapping(mapping, controlInterface, device, map); });
}

bool ControlPresetModule::removeDeviceMapping(Mapping const& mapping)
{
    EventData data;
    // There is no file to delete with a mapping, but the event has the flag in its layout.
    return mapping && sendEvent(ControlPresetEvents::kRemoveEvent, writeExtension(data, mapping) << false);
}

bool ControlPresetModule::duplicateDeviceMapping(
    Mapping const& mapping, std::string const& name, std::string const& controlId)
{
    return mapping && queue([=](Handler& handler) { handler.onDuplicate(mapping.getExtension(), name, controlId); });
}

bool ControlPresetModule::renameDeviceMapping(Mapping const& mapping, std::string const& name)
{
    if (mapping) {
        _rename(mapping.getExtension(), name);
    }
    return mapping.isValid();
}

bool ControlPresetModule::map(Mapping const& mapping, Interface const& controlInterface, Device const& device)
{
    if (!controlInterface && !device) {
        // A mapping that stays enabled would get back in the next frame what it is made for.
        return unmap(mapping);
    }
    return mapping &&
           sendEvent(ControlPresetEvents::kMapObjectsEvent, writeMapRequest(mapping, controlInterface, device));
}

bool ControlPresetModule::unmap(Mapping const& mapping)
{
    EventData data;
    return mapping && sendEvent(ControlPresetEvents::kUnmapObjectsEvent, writeExtension(data, mapping));
}

// Their lines

DeviceMappingRestorePoint ControlPresetModule::getMappingDataRestorePoint(Mapping const& mapping)
{
    Qv::QvSmartPtr<DeviceMappingData> const data(new DeviceMappingData(mapping));
    // On the simulation thread the lines are copied at once, so the caller may change them right
    // after this call. Without a mapping nothing is copied, and claimFor() later refuses the
    // restore point.
    if (mapping && isOnSimulationThread()) {
        data->copyLines();
    } else if (mapping) {
        // The queue keeps its order: the lines are copied before later requests of the caller change them.
        queue([mapping, data](Handler&) { data->copyLines(); });
    }
    return DeviceMappingRestorePoint(Qv::QvSmartPtr<Qv::QvRefCount>(data.get()));
}

bool ControlPresetModule::restoreMappingData(Mapping const& mapping, DeviceMappingRestorePoint const& restorePoint)
{
    // The restore point carries its data as a plain reference-counted object. The cast gives null
    // for an empty one or one with other data, and the call returns false.
    Qv::QvSmartPtr<DeviceMappingData> const data(dynamic_cast<DeviceMappingData*>(restorePoint._getData().get()));
    // The claim is made before queueing, so of two calls in quick succession just one queues a
    // restore. getLines() is evaluated inside the queued work, after a copy that was queued
    // earlier.
    return data && data->claimFor(mapping) &&
           queue([mapping, data](Handler& handler) { handler.onRestoreMappingData(mapping, data->getLines()); });
}

bool ControlPresetModule::addMappingData(Mapping const& mapping, FieldBase* source, FieldBase* destination,
    FieldBase* modifier, TransferFunctionData* transferFunction)
{
    // The largest unsigned long takes the place of an index, as a new line has none yet.
    return updateMappingData(
        mapping, std::numeric_limits<unsigned long>::max(), source, destination, modifier, transferFunction);
}

bool ControlPresetModule::updateMappingData(Mapping const& mapping, unsigned long index, FieldBase* source,
    FieldBase* destination, FieldBase* modifier, TransferFunctionData* transferFunction)
{
    if (!mapping) {
        return false;
    }
    QueuedField const queuedSource(source);
    QueuedField const queuedDestination(destination);
    QueuedField const queuedModifier(modifier);
    // Cloned during the call, so later changes to the caller's transfer function do not reach the
    // request. The pointer is shared because std::function needs work that can be copied.
    std::shared_ptr<FieldBase> const function(transferFunction ? transferFunction->clone("TFD", nullptr) : nullptr);
    return queue([=](Handler& handler) {
        // One dead field drops the whole request; otherwise its null would look to the handler
        // like a field that was not given.
        if (!queuedSource.isGone() && !queuedDestination.isGone() && !queuedModifier.isGone()) {
            handler.onUpdateMappingData(mapping, index, false, queuedSource.get(), queuedDestination.get(),
                queuedModifier.get(), static_cast<QvData::Container*>(function.get()));
        }
    });
}

bool ControlPresetModule::removeMappingData(Mapping const& mapping, unsigned long index)
{
    return mapping && queue([mapping, index](Handler& handler) {
        handler.onUpdateMappingData(mapping, index, true, nullptr, nullptr, nullptr, nullptr);
    });
}

// Works directly on the mapping instead of queueing. It returns an empty connection, without
// calling back, when the line, its fields or a valid output is missing.
QvData::DelegateConnection ControlPresetModule::registerMappingDataValueListener(
    Mapping const& mapping, unsigned long index, std::function<void(FieldBase const&)> callback)
{
    auto* const implementation =
        mapping ? implementationAs<DeviceMappingImplementation>(mapping.getExtension()) : nullptr;
    // With three lines, indexes 0 to 2 pass and 3 is refused; a mapping without lines refuses all.
    if (!implementation || index >= implementation->m_data.size()) {
        return {};
    }
    auto const [source, destination] = implementation->getFields(implementation->m_data[index]);
    if (!source || !destination) {
        return {};
    }
    auto const& connections = implementation->getDeviceConnections();
    auto const connection = std::find_if(connections.begin(), connections.end(),
        [source = source](DeviceConnection const& candidate) { return candidate.getSource() == source; });
    // Held by a reference that notices the field's death, because the callback below may run code
    // that removes it.
    QvData::Reference<FieldBase> const output(
        connection != connections.end() ? connection->getSwitchOutput(destination) : nullptr);
    if (!output.get() || !output->isValid()) {
        return {};
    }
    // Reports the current value first, so the listener need not wait for a change.
    callback(*output.get());
    // Checked again after the callback, which may have ended the output. The callback is moved
    // only here, after its last direct use.
    return output.get() ? output->addObserver(std::move(callback)) : QvData::DelegateConnection();
}

// Calibration

bool ControlPresetModule::activateDeviceCalibration()
{
    // Already enabled counts as success and sends no event.
    return isDeviceCalibrationEnabled() || sendEvent(ControlPresetEvents::kActivateDeviceCalibrationEvent, {});
}

bool ControlPresetModule::deactivateDeviceCalibration()
{
    return !isDeviceCalibrationEnabled() || sendEvent(ControlPresetEvents::kDeactivateDeviceCalibrationEvent, {});
}

} // namespace QvSim
