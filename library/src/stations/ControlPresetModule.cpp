/*
 * Connects the control interfaces of machines with input devices by way of the device mappings in
 * control presets. Content that comes or goes changes the lists here and sets a request, and
 * onPreUpdate() answers all requests of a frame together: it looks up preferred presets by name,
 * then _mapPresets() picks a target for each mapping and connects the changed ones in a fixed
 * order. Preferred and former presets are kept by the event handler. The lists are changed under
 * m_mutex, because questions such as getControlPresets() may come from other threads.
 */
#include "stations/ControlPresetModule.h"

#include "ContentOrigins.h"
#include "MappingDirectory.h"
#include "Names.h"
#include "Qv/AllSteps.h"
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
#include <set>
#include <tuple>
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
    // A control interface Seat with the control ID main, below a parent Crane, gives
    // Crane.Seat("main").
    return describe(controlInterface) + "(\"" + controlInterface.getControlID() + "\")";
}

bool hasMappingFor(ControlPreset const& preset, std::string const& controlID)
{
    // Goes by the control ID alone: a disabled mapping counts, too.
    auto const& mappings = preset.getDeviceMappings();
    return std::any_of(mappings.begin(), mappings.end(),
        [&](auto const& mapping) { return mapping->m_controlID.getValue() == controlID; });
}

/// Answers whether the item is new in the list.
template <class List, class Item>
bool append(List& list, Item const& item)
{
    // Has to be asked before push_back(), or the item would find itself. The item is stored even
    // when it is not new: A added to [A] gives [A, A] and the answer false, and removeOnce() then
    // has to take out both places.
    bool const isNew = std::find(list.begin(), list.end(), item) == list.end();
    list.push_back(item);
    return isNew;
}

/// Removes one place of the item, and answers whether that was the last one.
template <class List, class Item>
bool removeOnce(List& list, Item const& item)
{
    auto const found = std::find(list.begin(), list.end(), item);
    if (found == list.end()) {
        // An item that is not in the list gives the same answer as one with places left, so
        // callers clean up nothing for it.
        return false;
    }
    // From [A, B, A] the first call leaves [B, A] and answers false, the second leaves [B] and
    // answers true.
    list.erase(found);
    return std::find(list.begin(), list.end(), item) == list.end();
}

/// The order in which mappings are connected. Of two lines that follow one lever, the line that was connected last
/// drives the machine: so the order has to be the same in every process, and after each edit. Default presets come
/// first.
auto orderOf(DeviceMapping const& mapping)
{
    QvExtension const* const extension = mapping.getProxy();
    QvObject const* const preset = extension->getOwner();
    std::size_t place = 0;
    // Counts up to the place of the mapping among the extensions of its preset. The loop ends at
    // the extension count if the preset does not list the mapping, and the place stays 0 without a
    // preset.
    while (preset && place < preset->getExtensionCount() && preset->getExtension(place) != extension) {
        ++place;
    }
    auto const id = preset ? preset->getContentID() : QvContentID();
    // Tuples compare from left to right, and false sorts before true. The third mapping of a
    // default preset gives (false, id, 2) and precedes the first one of a free preset, (true, id,
    // 0), whatever the two ids are. The place only decides between mappings of one preset.
    return std::tuple(!mapping.isDefault(), id.getRawIDAsWords(), place);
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
    // Calibration takes effect in this observer: the events in the handler merely set the field.
    // The flag is set first, so isDeviceCalibrationEnabled() already gives the new answer while
    // the devices are switched.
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
    // Switches calibration off while the observer still exists, so that
    // _onDeactivateAllDeviceCalibration() runs for the devices. With the observer destroyed first,
    // they would stay managed and enabled for transfer.
    if (m_eventHandler.m_calibration.getValue()) {
        m_eventHandler.m_calibration = false;
    }
    m_calibrationObserver.destroy();
    m_contentOrigins = nullptr;
    application->getContentDispatcher()->unregisterListener(m_directory.get());
    m_eventHandler.cleanup();
    // A request that is still open would otherwise be answered in the first frame after the module
    // is added to an application again.
    m_isMappingRequested = false;
}

// Content that comes

void ControlPresetModule::onExtensionAdded(QvExtension* extension)
{
    // Each test converts the extension to one kind and fails for the others. The first kind that
    // fits decides, so an extension is entered in one list only.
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
    {
        std::lock_guard const lock(m_mutex);
        // A further place of a known control interface changes no mapping, so only a new one
        // requests a run.
        if (append(m_controlInterfaces, controlInterface)) {
            m_isMappingRequested = true;
        }
    }
    // Called for each place, new or not. removeControlInterface() makes the opposite call just as
    // often, which keeps the two in balance.
    _addManagedExtension(controlInterface.getExtension());
}

// Sets the dirty flag of the handler instead of m_isMappingRequested: onPreUpdate() then searches
// the names first and requests the mapping run itself.
void ControlPresetModule::addPreset(Preset const& preset)
{
    {
        std::lock_guard const lock(m_mutex);
        m_presets.push_back(preset);
    }
    m_eventHandler.m_dirty = true; // A control interface may wait for a preset of this name.
    _addManagedExtension(preset.getExtension());
}

void ControlPresetModule::addDevice(Device const& device)
{
    // Has to be looked up before the new device is in the list, or the device could be reported as
    // its own twin. The twin stands earlier in the list, so findDevice() goes on returning it
    // until it is removed.
    Device const twin = findDevice(device->m_deviceID);
    {
        std::lock_guard const lock(m_mutex);
        m_devices.push_back(device);
        m_isMappingRequested = true;
    }
    if (twin) {
        Qv::LogWarn("ControlPresets: extensions %s and %s have the same device id %s\n",
            device.getExtension()->getName().c_str(), twin.getExtension()->getName().c_str(),
            device->m_deviceID.getFullName().c_str());
    }
    // A device that comes during calibration has missed the loop over all devices.
    if (m_eventHandler.m_calibration.getValue()) {
        _onActivateDeviceCalibration(device);
    }
}

void ControlPresetModule::addMapping(MappingImplementation const& mapping)
{
    {
        std::lock_guard const lock(m_mutex);
        if (append(m_mappings, mapping)) {
            // Makes connect() take the new mapping even if mapToTarget() finds its partners
            // already set and returns early.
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
    bool isLast = false;
    {
        std::lock_guard const lock(m_mutex);
        isLast = removeOnce(m_controlInterfaces, controlInterface);
    }
    _removeManagedExtension(controlInterface.getExtension());
    // The control interface still has another place in the list, so its connections and its former
    // preset stay as they are.
    if (!isLast) {
        return;
    }
    // A machine that comes is offered without an operator, until its roles take it back in the same frame.
    if (m_takenInterfaces.erase(controlInterface.getExtension()) > 0) {
        // The next operator gets the preset that is preferred by then.
        m_eventHandler.endFormerPreset(identify(controlInterface));
    }
    // Runs for a control interface that was never taken, too, since an operator may have mapped
    // something to it by hand.
    disconnectFrom(controlInterface.getExtension());
}

/// Ends the connections with a control interface or a device that has left the application. Clears the references, too:
/// otherwise the extension would not be mapped again if it came back.
void ControlPresetModule::disconnectFrom(QvExtension const* partner)
{
    // Works on a copy, as _mapPresets() does: the steps below can lead to changes in the list of
    // mappings.
    auto const mappings = m_mappings;
    Qv::AllSteps steps;
    for (MappingImplementation const& mapping : mappings) {
        // The partner is either a control interface or a device, so both references are compared
        // with it.
        for (auto* const field : {&mapping->m_controlInterfaceExtension, &mapping->m_mappedDeviceExtension}) {
            if (field->getValue() == partner) {
                // Clearing the reference and updating are separate steps, so the mapping is
                // updated even if the first one throws.
                steps.run([&] { *field = static_cast<QvExtension*>(nullptr); });
                steps.run([&] { mapping->update(); });
            }
        }
    }
    // Stands behind the loop, so a step that fails does not keep the remaining mappings connected
    // to the partner.
    steps.finish();
}

void ControlPresetModule::removePreset(Preset const& preset)
{
    {
        std::lock_guard const lock(m_mutex);
        // While the preset has another place in the list, it stays preferred and its mappings stay
        // in use.
        if (removeOnce(m_presets, preset)) {
            // Keeps the preference but turns it back into a bare name. When a preset of that name
            // comes, addPreset() sets the dirty flag and findPreferredPresets() fills in the
            // reference again. The name is the present one, which may differ from the name under
            // which the preset was once preferred.
            for (auto& [controlInterface, preferred] : m_eventHandler.getPreferredPresets()) {
                if (preferred.preset == preset) {
                    preferred = {preset->getName(), {}};
                }
            }
            m_isMappingRequested = true;
        }
    }
    _removeManagedExtension(preset.getExtension());
}

void ControlPresetModule::removeDevice(Device const& device)
{
    // Devices are managed only while calibration is on, so only then is there something to undo.
    if (m_eventHandler.m_calibration.getValue()) {
        _onDeactivateDeviceCalibration(device);
    }
    {
        std::lock_guard const lock(m_mutex);
        // Drops all places of the device at once. Control interfaces, presets and mappings are
        // counted instead, and leave with their last place.
        m_devices.eraseAll(device);
        // Another device with the same id may take its place.
        m_isMappingRequested = true;
    }
    disconnectFrom(device.getExtension());
}

void ControlPresetModule::removeMapping(MappingImplementation const& mapping)
{
    bool isLast = false;
    {
        std::lock_guard const lock(m_mutex);
        isLast = removeOnce(m_mappings, mapping);
    }
    // While the mapping has another place in the list, it keeps its control interface and its
    // device.
    if (isLast) {
        mapping->map({}, {});
        mapping->update({}, {});
    }
    _removeManagedExtension(mapping.getExtension());
}

// Every frame

void ControlPresetModule::onPreUpdate(eApplicationMode mode)
{
    if (m_contentOrigins) {
        m_contentOrigins->followLosses(m_devices);
    }
    m_eventHandler.repeatRequests();
    if (m_eventHandler.m_dirty.getValue()) {
        // Cleared before the search, so a change that sets the flag again in the meantime is
        // handled in the next frame.
        m_eventHandler.m_dirty = false;
        findPreferredPresets();
        // Requested even if no name was found, because a new preference or the loss of one can
        // change the targets as well.
        m_isMappingRequested = true;
    }
    // Lines drive something in the master alone, and not during playback, when the recorded values
    // count.
    bool const drivesMachines = getApplication()->isMaster() && mode != eApplicationMode::kPlayback;
    // exchange() stores the new answer and returns the former one. When a master goes over to
    // playback, it returns true, which differs from false, and all mappings become dirty once. In
    // the next frame both are false.
    if (std::exchange(m_droveMachines, drivesMachines) != drivesMachines) {
        // All mappings have to decide again which of their lines drive something.
        std::for_each(m_mappings.begin(), m_mappings.end(), [](auto const& mapping) { mapping->setDirty(); });
    }
    bool const isAnyDirty =
        std::any_of(m_mappings.begin(), m_mappings.end(), [](auto const& mapping) { return mapping->isDirty(); });
    // The exchange stands to the left of ||: on the right it would be skipped whenever a mapping
    // is dirty, and the request would cause a second run one frame later. As the flag is cleared
    // before the run, a request made during the run is kept.
    if (std::exchange(m_isMappingRequested, false) || isAnyDirty) {
        _mapPresets();
    }
}

void ControlPresetModule::findPreferredPresets()
{
    for (auto& [id, preferred] : m_eventHandler.getPreferredPresets()) {
        // A preset that was found stays preferred, also when another one has its name by now.
        if (preferred.preset) {
            continue;
        }
        // With a default preset named Standard on each of two cranes, an entry for the first crane
        // passes over the preset of the second one, whose parent has another ID. A preset that is
        // no default matches by its name alone.
        auto const preset = std::find_if(m_presets.begin(), m_presets.end(), [&, &id = id](Preset const& candidate) {
            // The default presets of many machines have one name, and each drives its own machine only.
            return candidate->getName() == preferred.name &&
                   (!candidate->isDefault() || identify(Interface(candidate->getParent())) == id);
        });
        if (preset != m_presets.end()) {
            // Only the write needs the lock: getPreferredControlPreset() reads the same entry
            // under it and may be called on another thread.
            std::lock_guard const lock(m_mutex);
            preferred.preset = *preset;
        }
    }
}

ControlPresetModule::Device ControlPresetModule::findDevice(IDevice::ID const& id) const
{
    // Of several devices with the same id the first one counts.
    auto const found = std::find_if(
        m_devices.begin(), m_devices.end(), [&](Device const& device) { return device->m_deviceID.isEqual(id); });
    // An empty result means that the device is absent. mapToTarget() still maps the control
    // interface then, and addDevice() requests a new run when the device comes.
    return found != m_devices.end() ? *found : Device();
}

void ControlPresetModule::_mapPresets()
{
    // A copy, as the calls reach plug-ins, which may add and remove mappings. When a call throws, the other mappings
    // are connected all the same.
    auto mappings = m_mappings;
    // Besides fixing the order, the sort brings the places of one mapping together, as they have
    // equal keys. unique() below removes neighbours only: [B, A, B] becomes [A, B, B] and then [A,
    // B].
    std::ranges::stable_sort(mappings, {}, [](auto const& mapping) { return orderOf(*mapping); });
    // A role on several seats brings its mappings once for each.
    mappings.erase(std::unique(mappings.begin(), mappings.end()), mappings.end());
    // Found before the first mapping is changed, so isNew tells whether the control interface was
    // mapped before this run.
    auto targets = findTargets();
    // Notes which control interfaces have taken part in a run. By this removeControlInterface()
    // tells one that was in use from one that came and went between two runs.
    for (Target const& target : targets) {
        m_takenInterfaces.insert(target.controlInterface.getExtension());
    }
    Qv::AllSteps calls;
    for (MappingImplementation const& mapping : mappings) {
        calls.run([&] { mapToTarget(*mapping, targets); });
    }
    // Waits until all mappings have their targets, since the choice of what to connect compares
    // all mappings of a control interface.
    connect(mappings, calls);
    calls.finish();
}

std::vector<ControlPresetModule::Target> ControlPresetModule::findTargets() const
{
    std::vector<Target> targets;
    for (Interface const& controlInterface : m_controlInterfaces) {
        // A target without a preset is open to each enabled mapping that matches it. A target with
        // one admits the mappings of that preset only.
        targets.push_back({controlInterface, controlInterface->getControlID(), findPresetInUse(controlInterface),
            !isMapped(controlInterface)});
    }
    return targets;
}

// A former preset takes precedence over the preferred one. The preferred one is used when there is
// no entry, or when the entry names a preset that is gone or has no owner. An entry that names
// none counts as well: the null preset then leaves the target open to all matching mappings.
ControlPresetModule::Preset ControlPresetModule::findPresetInUse(Interface const& controlInterface) const
{
    auto const& formerPresets = m_eventHandler.getFormerPresets();
    auto const former = formerPresets.find(identify(controlInterface));
    if (former == formerPresets.end()) {
        return getPreferredControlPreset(controlInterface);
    }
    Preset const preset(former->second.getExtension());
    if (former->second.isSet() && (!preset || !preset.getExtension()->getOwner())) {
        return getPreferredControlPreset(controlInterface);
    }
    Qv::LogDebug("ControlPresets: %s is already mapped, no preferred or default was applied\n",
        describeWithID(*controlInterface).c_str());
    return preset;
}

bool ControlPresetModule::isInUse(ControlInterfaceID const& id) const
{
    return std::any_of(m_controlInterfaces.begin(), m_controlInterfaces.end(),
        [&](Interface const& candidate) { return identify(candidate) == id && isMapped(candidate); });
}

// Looks at the control interface only, so a mapping whose device is absent counts, too.
bool ControlPresetModule::isMapped(Interface const& controlInterface) const
{
    return std::any_of(m_mappings.begin(), m_mappings.end(), [&](auto const& mapping) {
        return mapping->m_controlInterfaceExtension.getValue() == controlInterface.getExtension();
    });
}

/// Null when the mapping is to drive none of the targets.
ControlPresetModule::Target* ControlPresetModule::findTarget(DeviceMapping const& mapping, std::vector<Target>& targets)
{
    QvExtension const* const preset = mapping.getProxy()->getOwner();
    bool const isDefault = mapping.isDefault();
    // A mapping of a default preset goes by the owner of the preset, any other by its control ID.
    // The first match is final: if a mapping of preset P finds a target with its control ID that
    // is reserved for preset Q, the result is null, and no later target is tried.
    auto const target = std::find_if(targets.begin(), targets.end(), [&](Target const& candidate) {
        return isDefault ? candidate.controlInterface.getExtension() == preset->getOwner()
                         : candidate.controlID == mapping.m_controlID.getValue();
    });
    bool const isWanted = target != targets.end() && mapping.m_enabled.getValue() &&
                          (!target->preset || target->preset.getExtension() == preset);
    return isWanted ? &*target : nullptr;
}

void ControlPresetModule::mapToTarget(DeviceMappingImplementation& mapping, std::vector<Target>& targets)
{
    QvExtension const* const present = mapping.m_controlInterfaceExtension.getValue();
    Target* const target = findTarget(mapping, targets);
    if (!target) {
        // A control interface whose role nobody plays is no target. A mapping that an operator has mapped to it by hand
        // stays.
        if (std::any_of(targets.begin(), targets.end(),
                [&](Target const& other) { return other.controlInterface.getExtension() == present; })) {
            mapping.map({}, {});
        }
        return;
    }
    Device const device = findDevice(mapping.m_deviceID);
    // With both partners in place already, map() is not called again, so a run leaves settled
    // mappings alone.
    if (present == target->controlInterface.getExtension() &&
        mapping.m_mappedDeviceExtension.getValue() == device.getExtension()) {
        return;
    }
    mapping.map(target->controlInterface, device);
    // The exchange stands last, so isNew is used up only by a mapping that is really logged. That
    // gives one message for a target, however many of its mappings follow.
    if (device && (target->preset || mapping.isDefault()) && std::exchange(target->isNew, false)) {
        Qv::LogInfo("ControlPresets: %s mapped to %s ControlPreset %s\n", describe(*target->controlInterface).c_str(),
            target->preset ? "preferred" : "default", mapping.getProxy()->getOwner()->getName().c_str());
    }
}

// Takes the list by value, since it throws out the mappings that need no connection.
void ControlPresetModule::connect(std::vector<MappingImplementation> mappings, Qv::AllSteps& calls)
{
    std::set<QvExtension const*> changed;
    for (MappingImplementation const& mapping : mappings) {
        if (mapping->isDirty()) {
            changed.insert(mapping->m_controlInterfaceExtension.getValue());
        }
    }
    // Null stands for mappings without a control interface. Left in the set, one dirty mapping of
    // this kind would draw in all the others; it stays in the list itself because it is dirty.
    changed.erase(nullptr);
    // When one mapping of a control interface has changed, all of them are connected again: otherwise the changed one
    // would come last, which orderOf() forbids.
    std::erase_if(mappings, [&](MappingImplementation const& mapping) {
        // If only the second of three mappings of one control interface is dirty, all three stay,
        // in their order. The clean mappings of another control interface go.
        return !mapping->isDirty() && !changed.contains(mapping->m_controlInterfaceExtension.getValue());
    });
    for (MappingImplementation const& mapping : mappings) {
        calls.run([&] {
            mapping->connect(
                mapping->m_controlInterfaceExtension.getValue(), mapping->m_mappedDeviceExtension.getValue());
        });
    }
    // A second loop, so that no mapping starts before each of them has had its turn to connect.
    for (MappingImplementation const& mapping : mappings) {
        calls.run([&] { mapping->start(); });
    }
}

// Questions

bool ControlPresetModule::isOnSimulationThread() const
{
    return getApplicationContext().getSimulationThreadID() == Qv::QvThreadGetID();
}

// The directory is asked first. Only the simulation thread may read the control interface itself
// when the directory does not know it. Otherwise the ID is empty, and callers take an empty parent
// name for an unknown control interface.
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
        // An ID without a parent name must not match an entry, as it does not tell one machine
        // from another.
        if (id.parentName.empty() || found == preferred.end()) {
            return {};
        }
        // A preset can be preferred before it is in the application, and drives nothing until then.
        Preset const& preset = found->second.preset;
        if (preset && preset.getExtension()->getOwner()) {
            return preset;
        }
        // Copied, so that the warning can be written after the lock is released.
        missingName = found->second.name;
    }
    Qv::LogWarn("Preferred ControlPreset \"%s\" for ControlInterface \"%s.%s (%s)\" not found\n", missingName.c_str(),
        id.parentName.c_str(), controlInterface.getExtension()->getFieldsContainer()->_getNameOnAnyThread().c_str(),
        id.controlID.c_str());
    return {};
}

// A null preset is accepted for each control interface that can be identified. The order of the
// tests matters: the thread is checked before hasMappingFor(), which reads the mappings of the
// preset directly.
bool ControlPresetModule::canSetControlPresetAsPreferred(Interface const& controlInterface, Preset const& preset) const
{
    ControlInterfaceID const id = identify(controlInterface);
    if (id.parentName.empty()) {
        return false;
    }
    // The directory does not know presets outside of the application. Only the simulation thread may look into these.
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
        // Without a control interface all presets are returned. With one, the result holds the
        // presets it owns and those that the directory lists for its control ID.
        return !controlInterface || extension->getOwner() == controlInterface.getExtension() ||
               madeForIt.contains(extension);
    });
    return presets;
}

std::vector<ControlPresetModule::Device> ControlPresetModule::getAvailableDevices() const
{
    std::lock_guard const lock(m_mutex);
    // Returns a copy made under the lock, so the calibration loops can go through it without
    // holding the mutex.
    return {m_devices.begin(), m_devices.end()};
}

// Calibration

void ControlPresetModule::_onActivateDeviceCalibration(Device const& device)
{
    if (auto const serialization = getApplication()->getApplicationObject()->updateContentSerialization()) {
        serialization->enableDeviceTransfer(device);
    }
    _addManagedExtension(device.getExtension());
}

void ControlPresetModule::_onDeactivateDeviceCalibration(Device const& device)
{
    // Undoes the steps of _onActivateDeviceCalibration() in reverse order. The serialization may
    // be null in both, and then the managed extension is the only thing that changes.
    _removeManagedExtension(device.getExtension());
    if (auto const serialization = getApplication()->getApplicationObject()->updateContentSerialization()) {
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
