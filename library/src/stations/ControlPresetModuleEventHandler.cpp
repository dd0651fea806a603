/*
 * Carries out the requests about control presets and device mappings that arrive as events or
 * direct calls, and tells other processes of the results. Requests to create, copy, save or remove
 * content are left to the data store node, while renaming, mapping and preferences are handled
 * wherever the event arrives. A typical handler reads its extensions from the event data, changes
 * the content here, and then pushes it or sends an event. init() has to come first, as it sets the
 * application and the broadcaster that the handlers use; cleanup() ends this. The preferred
 * presets are shared with ControlPresetModule under the mutex given to the constructor.
 */
#include "stations/ControlPresetModuleEventHandler.h"

#include "ControlPresetRequests.h"
#include "Names.h"
#include "QvPlatform/Filesystem.h"
#include "QvPlatform/Log.h"
#include "application/CrossedRequests.h"
#include "application/QvApplication.h"
#include "application/SimulatorMonitor.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "events/EventManagerInternal.h"
#include "events/QvEventDispatcher.h"
#include "extensions/QvExtensionFactory.h"
#include "stations/ControlInterface.h"
#include "stations/ControlPresetEvents.h"
#include "stations/ControlPresetsManager.h"
#include "stations/DeviceMapping.h"

#include <utility>

namespace QvSim {

EventId const ControlPresetEvents::kMapObjectsEvent = EventManagerInternal::createInternalEventId("ControlPreset: Map");
EventId const ControlPresetEvents::kUnmapObjectsEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Unmap");
EventId const ControlPresetEvents::kSetPreferredControlPresetEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Set Preferred");
EventId const ControlPresetEvents::kPreferredControlPresetLoadedEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Preferred Preset Loaded");
EventId const ControlPresetEvents::kSavePresetToDataStoreEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Save Preset to Data Store");
EventId const ControlPresetEvents::kCreatePresetEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Create Preset");
EventId const ControlPresetEvents::kCreateDeviceMappingEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Create Device Mapping");
EventId const ControlPresetEvents::kDuplicateControlPresetEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Duplicate Preset");
EventId const ControlPresetEvents::kRemoveEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Remove Preset");
EventId const ControlPresetEvents::kActivateDeviceCalibrationEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Activate Device Calibration");
EventId const ControlPresetEvents::kDeactivateDeviceCalibrationEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Deactivate Device Calibration");
EventId const ControlPresetEvents::kRenamedEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Renamed");
EventId const ControlPresetEvents::kRemovedEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Removed");
EventId const ControlPresetEvents::kMappingEditedEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Mapping Edited");
EventId const ControlPresetEvents::kPresetReadEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Read from File");
EventId const ControlPresetEvents::kPreferenceEvent =
    EventManagerInternal::createInternalEventId("ControlPreset: Preference");

namespace {

using QvData::FieldBase;

// A missing field fits each type, so writeLine() can decide by the one field that it was given.
bool isNullOr(FieldBase const* field, QvData::Types::FieldTypeEnum type)
{
    return !field || field->getFieldType() == type;
}

/// Sets the value only if it is another one: the mapping's observers would take the same value for an edit.
template <class T, class Value>
void update(QvData::Field<T>& field, Value const& value)
{
    // Needs nothing but operator== between the two types, so values of another type than the
    // field's can be compared, too.
    if (!(field.getValue() == value)) {
        field.setValue(value);
    }
}

void writeLine(
    DeviceMapping::Data& line, FieldBase const* source, FieldBase const* destination, FieldBase const* modifier)
{
    // Values flow from outputs to inputs. Callers may name the two fields the other way around.
    if (isNullOr(source, QvData::Types::kInput) && isNullOr(destination, QvData::Types::kOutput)) {
        // An input given as the source and an output as the destination trade places. An input
        // given alone as the source becomes the destination, and an output given alone as the
        // destination becomes the source. A source that is an output stays where it is.
        std::swap(source, destination);
    }
    // Comes after the swap, as it depends on the true source. Without a source the flag keeps its
    // former value.
    if (source) {
        update(line.m_deviceIsSource, implementationAs<IDevice>(source->getOwnerExtension()) != nullptr);
    }
    update(line.m_source, pathOf(source));
    update(line.m_destination, pathOf(destination));
    update(line.m_modifier, pathOf(modifier));
}

EventData describeName(QvExtension const& extension)
{
    // The ID goes first and the name second, the order in which onRenamed() reads them.
    return EventData() << extension.getContentID() << extension.getName();
}

/// Notes for which control interface and which device the mapping is made. Either may be empty.
void writeIDs(DeviceMapping& mapping, ControlPresetModuleEventHandler::Interface const& controlInterface,
    ControlPresetModuleEventHandler::Device const& device)
{
    // Without a control interface the control ID becomes empty, so an ID from an earlier partner
    // does not stay behind.
    update(mapping.m_controlID, controlInterface ? controlInterface->getControlID() : std::string());
    IDevice::ID& id = mapping.m_deviceID;
    if (device) {
        id = device->m_deviceID;
    } else {
        // Emptied part by part, so parts that are empty already cause no notification.
        update(id.m_type, std::string());
        update(id.m_name, std::string());
        update(id.m_identifier, std::string());
    }
}

} // namespace

// The mutex belongs to the caller and has to outlive the handler, which keeps no mutex of its own
// for the preferred presets.
ControlPresetModuleEventHandler::ControlPresetModuleEventHandler(
    QvPlatform::Mutex& mutex, std::function<bool(ControlInterfaceID const&)> isInUse)
    : m_dirty("Dirty", false, nullptr)
    , m_calibration("Device Calibration Enabled", false, nullptr)
    , m_mutex(mutex)
    , m_isInUse(std::move(isInUse))
{
}

ControlPresetModuleEventHandler::~ControlPresetModuleEventHandler() = default;

void ControlPresetModuleEventHandler::init(QvApplication* application)
{
    using Handler = ControlPresetModuleEventHandler;
    using Events = ControlPresetEvents;
    m_application = application;
    m_broadcaster = std::make_unique<ExtensionBroadcaster>(application);
    EventManager* const events = application->getApplicationContext().getEventManager();
    // For events that are handled in each process that receives them.
    auto const listen = [&](EventId event, void (Handler::*handle)(EventData const&)) {
        m_listeners << events->registerListener(event, this, handle);
    };
    // For requests that one process carries out for all. The check runs at each event and not at
    // registration, because the data store node and the origin of the event can differ from one
    // event to the next.
    auto const listenAsNode = [&](EventId event, void (Handler::*handle)(EventData const&)) {
        m_listeners << events->registerListener(event, [this, handle](EventData const& data) {
            if (carriesOutRequest()) {
                (this->*handle)(data);
            }
        });
    };
    listenAsNode(Events::kSavePresetToDataStoreEvent, &Handler::_onSavePresetToDataStore);
    listenAsNode(Events::kCreatePresetEvent, &Handler::_onCreatePreset);
    listenAsNode(Events::kCreateDeviceMappingEvent, &Handler::_onAddDeviceMapping);
    listenAsNode(Events::kDuplicateControlPresetEvent, &Handler::_onDuplicate);
    listenAsNode(Events::kRemoveEvent, &Handler::_onRemove);
    listen(Events::kMapObjectsEvent, &Handler::_onMapObjects);
    listen(Events::kUnmapObjectsEvent, &Handler::_onUnmapObjects);
    listen(Events::kRenamedEvent, &Handler::onRenamed);
    listen(Events::kRemovedEvent, &Handler::onRemoved);
    listen(Events::kMappingEditedEvent, &Handler::onMappingEdited);
    listen(Events::kSetPreferredControlPresetEvent, &Handler::_onSetPreferredControlPreset);
    listen(Events::kPreferredControlPresetLoadedEvent, &Handler::_onPreferredControlPresetLoaded);
    listen(Events::kPresetReadEvent, &Handler::onPresetRead);
    listen(Events::kPreferenceEvent, &Handler::onPreference);
    listen(QvApplication::kNewNetworkApplicationAddedEvent, &Handler::_onNewNetworkApplicationAdded);
    // A repeated event changes nothing: update() writes only a new value, so the observer in
    // ControlPresetModule does not switch the devices a second time.
    m_listeners << events->registerListener(Events::kActivateDeviceCalibrationEvent,
                       [this](EventData const&) { update(m_calibration, true); })
                << events->registerListener(Events::kDeactivateDeviceCalibrationEvent,
                       [this](EventData const&) { update(m_calibration, false); });
    answerCrossedRequests();
}

// Sets up what this process replies when its own state and a request of another process cross. A
// reply states what holds here now, and does not repeat the request: the present name, the
// removal, the whole mapping or the calibration switch. An empty list means that there is nothing
// to state.
void ControlPresetModuleEventHandler::answerCrossedRequests()
{
    using Events = ControlPresetEvents;
    using Statements = std::vector<CrossedRequests::Statement>;
    m_crossedRequests = std::make_unique<CrossedRequests>(m_application->getApplicationContext());
    // One process may rename a preset or a mapping while another one removes it.
    for (EventId const event : {Events::kRenamedEvent, Events::kRemovedEvent}) {
        m_crossedRequests->answer(event, [this](EventData const& request) {
            QvContentID id;
            request >> id;
            if (!QvContentRegistry::isInApplication(id.getRawIDAsWords())) {
                // A master that has just started lacks what the others are still bringing.
                return getBroadcaster().wasPopped(id.getRawIDAsWords())
                           ? Statements{{Events::kRemovedEvent, EventData() << id}}
                           : Statements();
            }
            // Content that is still here is answered with its present name, even if the request
            // was to remove it.
            QvExtension const* const extension = findExtension(id);
            return extension ? Statements{{Events::kRenamedEvent, describeName(*extension)}} : Statements();
        });
    }
    // Sends the mapping in the same form as tellEdit() does, so that onMappingEdited() can take it
    // in on the other side.
    auto const describeMapping = [this](QvExtension* mapping) {
        return mapping ? Statements{{Events::kMappingEditedEvent, EventData(getBroadcaster()._getPushData(mapping))}}
                       : Statements();
    };
    m_crossedRequests->answer(Events::kMappingEditedEvent, [describeMapping](EventData const& request) {
        return describeMapping(findExtension(ExtensionBroadcasterImplementation::getPushedID(request.data())));
    });
    // Both kinds of request begin with the mapping, so reading one extension is enough here. The
    // partners that follow it are not needed, as the reply describes the whole mapping.
    for (EventId const event : {Events::kMapObjectsEvent, Events::kUnmapObjectsEvent}) {
        m_crossedRequests->answer(
            event, [describeMapping](EventData const& request) { return describeMapping(readExtension(request)); });
    }
    for (EventId const event : {Events::kActivateDeviceCalibrationEvent, Events::kDeactivateDeviceCalibrationEvent}) {
        // The content of the request does not matter: there is one switch for all devices, and
        // getCalibrationEvent() names its present position.
        m_crossedRequests->answer(event, [this](EventData const&) { return Statements{{getCalibrationEvent(), {}}}; });
    }
}

EventId ControlPresetModuleEventHandler::getCalibrationEvent() const
{
    return m_calibration.getValue() ? ControlPresetEvents::kActivateDeviceCalibrationEvent
                                    : ControlPresetEvents::kDeactivateDeviceCalibrationEvent;
}

void ControlPresetModuleEventHandler::cleanup()
{
    // Goes first, so that no event reaches a handler while the members below are being emptied.
    m_listeners.unregister();
    m_crossedRequests = nullptr;
    m_presetsFolder.clear();
    {
        // Of the members emptied here, ControlPresetModule reads the preferred presets under this
        // mutex, possibly on another thread.
        std::lock_guard const lock(m_mutex);
        m_preferredPresets.clear();
    }
    m_formerPresets.clear();
    m_openRequests.clear();
    m_decided.clear();
    m_dataStorePresets.clear();
    m_broadcaster = nullptr;
    // From here on _isHandlingEvent() answers false, until init() sets an application again.
    m_application = nullptr;
}

bool ControlPresetModuleEventHandler::_isHandlingEvent() const
{
    // The application is tested first, so the question can also be asked before init() and after
    // cleanup().
    return m_application && m_application->getApplicationContext().getSimulatorMonitor()->isDataStoreNode();
}

// On the data store node, while a node is known, both local and remote requests pass. While none
// is known, a request to create a preset passes if it was made in this process, but not if it came
// from another one; otherwise two processes could each create the preset.
bool ControlPresetModuleEventHandler::carriesOutRequest() const
{
    // While this process knows of no node, another one may be it: that one carries out the requests of the others.
    bool const isNodeKnown = !m_application->getApplicationContext().getSimulatorMonitor()->getDataStoreNode().empty();
    return _isHandlingEvent() && (isNodeKnown || !QvEventDispatcher::isCurrentEventRemote());
}

ExtensionBroadcasterImplementation& ControlPresetModuleEventHandler::getBroadcaster() const
{
    return *m_application->getApplicationContext().getData()->m_extensionBroadcaster;
}

// Presets

void ControlPresetModuleEventHandler::_onCreatePreset(EventData const& data)
{
    std::string name;
    data >> name;
    // If the factory yields no preset, the request ends without any effect.
    Preset const preset(QvExtensionFactory::create(ControlPreset::kFactoryKey));
    if (preset) {
        preset->setName(name.empty() ? "New Preset" : name);
        m_application->add(preset.getExtension());
        m_broadcaster->pushExtension(preset.getExtension());
    }
}

void ControlPresetModuleEventHandler::onRename(QvExtension* extension, std::string const& name)
{
    // An empty name is ignored, so a preset or mapping cannot lose its name this way.
    if (extension && !name.empty()) {
        extension->setName(name.c_str());
        // Another process may be removing the extension at this moment, and a push would bring it back. So only content
        // that the others lack is pushed.
        if (!m_broadcaster->isShared(extension)) {
            m_broadcaster->pushExtension(extension);
        }
        // Sent whether or not there was a push: processes that had the extension already learn the
        // name from this event alone.
        tellName(*extension);
    }
}

void ControlPresetModuleEventHandler::tellName(QvExtension const& extension) const
{
    EventManagerInternal::sendEventRemotely(ControlPresetEvents::kRenamedEvent, describeName(extension));
}

void ControlPresetModuleEventHandler::onRenamed(EventData const& data)
{
    // The extension has to be read before the name, even if it turns out to be unknown here,
    // because the name follows it in the data.
    QvExtension* const extension = readExtension(data);
    std::string name;
    data >> name;
    // Only presets and mappings are renamed by this event. The name is set without telling anyone,
    // or processes would go on sending the same rename to each other.
    if (implementationAs<ControlPreset>(extension) || implementationAs<DeviceMapping>(extension)) {
        extension->setName(name.c_str());
    }
}

void ControlPresetModuleEventHandler::_onDuplicate(EventData const& data)
{
    QvExtension* const extension = readExtension(data);
    std::string name;
    data >> name;
    // The event copies presets only. Mappings are copied through a direct call of onDuplicate(),
    // which can also give the copy another control ID.
    if (implementationAs<ControlPreset>(extension)) {
        onDuplicate(extension, name, {});
    }
}

void ControlPresetModuleEventHandler::onDuplicate(QvExtension* extension, std::string name, std::string controlId)
{
    // The control ID matters for a mapping alone; for a preset it is ignored.
    if (auto const* const preset = implementationAs<ControlPreset>(extension)) {
        duplicatePreset(*preset, name);
    } else if (auto const* const mapping = implementationAs<DeviceMapping>(extension)) {
        duplicateMapping(*mapping, name, controlId);
    }
}

void ControlPresetModuleEventHandler::duplicatePreset(ControlPreset const& preset, std::string const& name)
{
    Preset const copy(preset.getProxy()->clone());
    if (!copy) {
        return;
    }
    if (!name.empty()) {
        copy->setName(name);
    }
    if (preset.isDefault()) {
        // The copy has no control interface as its owner. Its mappings find the control interface by the id instead.
        std::string const controlID = Interface(preset.getParent())->getControlID();
        for (Mapping const& mapping : copy->getDeviceMappings()) {
            update(mapping->m_controlID, controlID);
        }
    }
    // The names and control IDs are written before this, so the copy is complete when the module
    // first sees it and when it is pushed.
    m_application->add(copy.getExtension());
    m_broadcaster->pushExtension(copy.getExtension());
}

void ControlPresetModuleEventHandler::duplicateMapping(
    DeviceMapping const& mapping, std::string const& name, std::string const& controlId)
{
    Mapping const copy(mapping.getProxy()->clone());
    QvSmartInterface<IObject> const owner = mapping.getParent();
    // A mapping needs a parent to take up the copy. Without one the copy is dropped.
    if (!copy || !owner) {
        return;
    }
    if (!name.empty()) {
        copy->setName(name);
    }
    // With an empty ID the copy keeps the control ID of the original, and so serves the same
    // control interface.
    if (!controlId.empty()) {
        update(copy->m_controlID, controlId);
    }
    owner->add(copy);
    m_broadcaster->pushExtension(copy.getExtension());
}

void ControlPresetModuleEventHandler::_onRemove(EventData const& data)
{
    QvExtension* const extension = readExtension(data);
    bool deleteFile = false;
    data >> deleteFile;
    _onRemoveImplementation(extension, deleteFile);
}

void ControlPresetModuleEventHandler::_onRemoveImplementation(QvExtension* extension, bool deleteFile)
{
    // A mapping is removed only if a preset owns it. Any other extension is left alone.
    if (implementationAs<ControlPreset>(extension)) {
        removePreset(Preset(extension), deleteFile);
    } else if (implementationAs<DeviceMapping>(extension) && implementationAs<ControlPreset>(extension->getOwner())) {
        // Keeps the mapping alive until removeEverywhere() is done, as its preset gives it up on
        // the way.
        Mapping const held(extension);
        removeEverywhere(*extension);
    }
}

bool ControlPresetModuleEventHandler::removeEverywhere(QvExtension& extension)
{
    // Asked before the extension is popped and removed, while the broadcaster still has its record
    // of it. removePreset() needs the answer to decide about the file.
    bool const isFromHere = !getBroadcaster()._isReplicated(&extension);
    // popExtension() works only in the process that has pushed or adopted the extension. The others are asked by an
    // event.
    if (!m_broadcaster->popExtension(&extension)) {
        EventData data;
        data << extension.getContentID();
        EventManagerInternal::sendEventRemotely(ControlPresetEvents::kRemovedEvent, data);
    }
    // Done in either case: both the pop and the event are for the other processes.
    removeHere(extension);
    return isFromHere;
}

void ControlPresetModuleEventHandler::removeHere(QvExtension& extension)
{
    // The note outlives the extension. With it, answerCrossedRequests() can reply later that the
    // content was removed, rather than that it is unknown here.
    getBroadcaster().notePopped(extension.getContentID().getRawIDAsWords());
    // A mapping is taken out of the preset that owns it. An extension without a preset as its
    // owner is taken out of the application.
    if (Preset const preset{extension.getOwner()}) {
        preset->remove(Mapping(&extension));
    } else {
        m_application->remove(&extension);
    }
}

void ControlPresetModuleEventHandler::onRemoved(EventData const& data)
{
    // Holds the extension through the removal, since this event may take away the last other
    // reference.
    Qv::QvSmartPtr<QvExtension> const extension(readExtension(data));
    if (implementationAs<ControlPreset>(extension.get()) || implementationAs<DeviceMapping>(extension.get())) {
        // Has an effect only if this process has pushed or adopted the extension. The result is
        // not needed: the process that sent the event has told the others already.
        m_broadcaster->popExtension(extension.get());
        removeHere(*extension);
    }
}

void ControlPresetModuleEventHandler::removePreset(Preset const& preset, bool deleteFile)
{
    // The next run would load the preset again from its file.
    if (!deleteFile && m_dataStorePresets.count(preset) > 0) {
        return;
    }
    // Looked up first, while the preset is still in the application.
    QvPlatform::File const file = findFile(preset);
    bool const isFromHere = removeEverywhere(*preset.getExtension());
    // Without a file to delete the work ends here. Presets from the data store do not get this far
    // without the flag, so no entry is left behind in m_dataStorePresets.
    if (!deleteFile) {
        return;
    }
    // A preset that another process has sent names a file of that process. Here a file of that name may be another one,
    // unless it lies in the presets folder.
    if (isFromHere || QvPlatform::Directory(file) == getPresetsFolder()) {
        QvPlatform::Filesystem::remove(file);
    }
    // Forgotten even when the file was left in place, as the preset itself is gone.
    m_dataStorePresets.erase(preset);
}

// Device mappings

/// Another process may be removing the mapping at this moment, and a push would bring it back. So processes that have
/// the mapping already are only told of its new form, which they ignore when it is gone. They also have the mappings of
/// a machine's default preset, which cannot be pushed.
void ControlPresetModuleEventHandler::tellEdit(QvExtension& mapping) const
{
    ExtensionBroadcasterImplementation& broadcaster = getBroadcaster();
    bool const isKnown = broadcaster.isShared(&mapping) || broadcaster._isReplicated(&mapping);
    // A mapping that was just created is not known elsewhere, so it is pushed, and no event
    // follows if that succeeds. A known mapping skips the push, and one that cannot be pushed goes
    // out as an event instead.
    if (isKnown || !broadcaster.pushExtension(&mapping)) {
        EventManagerInternal::sendEventRemotely(
            ControlPresetEvents::kMappingEditedEvent, EventData(broadcaster._getPushData(&mapping)));
    }
}

void ControlPresetModuleEventHandler::onMappingEdited(EventData const& data)
{
    // The ID is checked before the data is taken in, because _onPushExtension() would bring back a
    // mapping that has been removed here.
    if (QvContentRegistry::isInApplication(
            ExtensionBroadcasterImplementation::getPushedID(data.data()).getRawIDAsWords())) {
        getBroadcaster()._onPushExtension(data);
    }
}

void ControlPresetModuleEventHandler::_onMapObjects(EventData const& data)
{
    // All three extensions are read before the first test, in the order in which the request holds
    // them. Either partner may be missing, the mapping may not.
    Mapping const mapping(readExtension(data));
    Interface const controlInterface(readOptionalExtension(data));
    Device const device(readOptionalExtension(data));
    if (!mapping) {
        return;
    }
    // All processes map by these ids from now on. A device that was unplugged at this moment keeps its id there.
    if (controlInterface && device) {
        // Written only when both partners are present: writeIDs() would empty the ID of a missing
        // one, and the mapping could not find it again when it comes back.
        writeIDs(*mapping, controlInterface, device);
    }
    mapping->map(controlInterface, device);
}

void ControlPresetModuleEventHandler::_onUnmapObjects(EventData const& data)
{
    Mapping const mapping(readExtension(data));
    if (mapping) {
        mapping->unmap();
    }
}

void ControlPresetModuleEventHandler::_onAddDeviceMapping(EventData const& data)
{
    // Preset, name, control interface, device and flag have to be read in just this order, the one
    // in which the sender has written them.
    Preset const preset(readExtension(data));
    std::string name;
    data >> name;
    Interface const controlInterface(readOptionalExtension(data));
    Device const device(readOptionalExtension(data));
    bool enabled = false;
    data >> enabled;
    onAddDeviceMapping(preset, name, controlInterface, device, enabled);
}

void ControlPresetModuleEventHandler::onAddDeviceMapping(
    Preset preset, std::string const& name, Interface const& controlInterface, Device const& device, bool enabled)
{
    // Without a preset no mapping is created, as it would have no owner.
    Mapping const mapping(preset ? QvExtensionFactory::create(DeviceMapping::kFactoryKey) : nullptr);
    if (mapping) {
        preset->add(mapping);
        mapping->setName(name.empty() ? "New Mapping" : name);
        mapping->m_enabled = enabled;
        // The flag serves twice: it enables the mapping and also asks for it to be mapped at once.
        // No push is needed here, because tellEdit() pushes a mapping that no other process has.
        _updateDeviceMapping(mapping, controlInterface, device, enabled);
    }
}

void ControlPresetModuleEventHandler::onUpdateDeviceMapping(
    Mapping mapping, Interface const& controlInterface, Device const& device, bool map)
{
    if (mapping) {
        _updateDeviceMapping(mapping, controlInterface, device, map);
    }
}

void ControlPresetModuleEventHandler::_updateDeviceMapping(
    Mapping const& mapping, Interface const& controlInterface, Device const& device, bool map)
{
    writeIDs(*mapping, controlInterface, device);
    // Goes out before the request to map, so the other processes have the mapping and its IDs when
    // that request refers to it.
    tellEdit(*mapping.getExtension());
    // Without the flag only the IDs are written and told. The next mapping run then picks the
    // partners by them.
    if (map) {
        // Maps here at once: the other processes also hear of this before they hear of the next edit.
        EventData const request = writeMapRequest(mapping, controlInterface, device);
        // Takes the same way through _onMapObjects() as in the other processes, so that all of
        // them write the same IDs.
        EventManagerInternal::sendEventLocallyImmediately(ControlPresetEvents::kMapObjectsEvent, request);
        EventManagerInternal::sendEventRemotely(ControlPresetEvents::kMapObjectsEvent, request);
    }
}

void ControlPresetModuleEventHandler::onUpdateMappingData(Mapping const& mapping, unsigned long index,
    bool const& remove, FieldBase* source, FieldBase* destination, FieldBase* modifier,
    QvData::Container* transferFunction)
{
    if (!mapping) {
        return;
    }
    auto& lines = mapping->m_data;
    if (remove) {
        // An index behind the last line removes nothing and is only logged.
        if (index >= lines.size()) {
            Qv::LogWarn("ControlPreset:_updateMappingData: unable to remove the parameter data at index %lu of %zu in "
                        "the mapping %s",
                index, lines.size(), mapping->getName().c_str());
        } else {
            lines.remove(index);
        }
    } else {
        // An index within the list rewrites that line, any other one appends a line. With three
        // lines, index 1 changes the second line, while index 7 adds a fourth one.
        if (index < lines.size()) {
            writeLine(lines[index], source, destination, modifier);
        } else {
            int const added = mapping->add(source, destination, modifier);
            // The new line may stand elsewhere than the caller's index, so the place that add()
            // returns is used from here on. If add() fails with a negative number, the index
            // becomes the size of the list, and the test below skips the transfer function.
            index = added < 0 ? lines.size() : static_cast<unsigned long>(added);
        }
        if (index < lines.size()) {
            TransferFunctionData& function = lines[index].m_transferFunctionData;
            if (transferFunction) {
                function.copyValue(*transferFunction);
            } else {
                // Without this a rewritten line would keep the transfer function that it had
                // before.
                function.functionType = TransferFunctionData::None;
            }
        }
    }
    // Sent once, after the line and its transfer function are both written, so that the others do
    // not receive a half-finished line.
    tellEdit(*mapping.getExtension());
}

void ControlPresetModuleEventHandler::onRestoreMappingData(Mapping mapping, QvData::FieldArrayBase* data)
{
    if (!mapping || !data) {
        return;
    }
    // Replaces all lines by the given ones; lines that were added in the meantime are lost.
    mapping->m_data.copyValue(*data);
    // The partners stay the same. Mapping to them again applies the restored lines here, before
    // the other processes are told.
    mapping->map(mapping->getMappedControlInterface(), mapping->getMappedDevice());
    tellEdit(*mapping.getExtension());
}

} // namespace QvSim
