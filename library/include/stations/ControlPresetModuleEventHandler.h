#pragma once

#include "QvData/Field.h"
#include "QvPlatform/Directory.h"
#include "QvPlatform/Mutex.h"
#include "QvPlatform/Timer.h"
#include "distribution/ExtensionBroadcaster.h"
#include "events/EventData.h"
#include "events/EventId.h"
#include "events/EventListenerList.h"
#include "extensions/QvSmartInterface.h"
#include "objects/QvContentReference.h"
#include "stations/ControlPreset.h"
#include "stations/PreferredPreset.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

namespace QvContent {

class ControlInterface;

} // namespace QvContent

namespace QvData {

class Container;
class FieldArrayBase;

} // namespace QvData

namespace QvSim {

class CrossedRequests;
class DeviceMapping;
class ExtensionBroadcasterImplementation;
class IDevice;
class QvApplication;

/// Carries out what the control-preset module is asked for: edits presets and mappings, and keeps the presets folder of
/// the data store with the table of preferred presets.
///
/// Requests that arrive as events are carried out by one process, the data-store node, when they create, save or delete
/// content: the other processes get copies from it. The master decides which preset is preferred. All other requests
/// are carried out by the process that was asked, which tells the others.
///
/// A member of the module. Belongs to the simulation thread.
class ControlPresetModuleEventHandler
{
public:
    using Preset = QvSmartInterface<ControlPreset>;
    using Mapping = QvSmartInterface<DeviceMapping>;
    using Interface = QvSmartInterface<QvContent::ControlInterface>;
    using Device = QvSmartInterface<IDevice>;
    using FormerPresets = std::map<ControlInterfaceID, QvContentReference>;

    /// The mutex guards the preferred presets, which other threads read. The function tells whether a mapping drives
    /// the control interface.
    ControlPresetModuleEventHandler(QvPlatform::Mutex& mutex, std::function<bool(ControlInterfaceID const&)> isInUse);
    ~ControlPresetModuleEventHandler();

    void init(QvApplication* application);
    void cleanup();

    /// Whether this process is the data-store node.
    bool _isHandlingEvent() const;

    // Editing. Null and empty arguments are allowed everywhere.
    void onRename(QvExtension* extension, std::string const& name);
    void onDuplicate(QvExtension* extension, std::string name, std::string controlId);
    void onAddDeviceMapping(
        Preset preset, std::string const& name, Interface const& controlInterface, Device const& device, bool enabled);
    void onUpdateDeviceMapping(Mapping mapping, Interface const& controlInterface, Device const& device, bool map);
    void _updateDeviceMapping(
        Mapping const& mapping, Interface const& controlInterface, Device const& device, bool map);
    /// Changes or removes the line at the index. An index behind the last line appends a line.
    void onUpdateMappingData(Mapping const& mapping, unsigned long index, bool const& remove, QvData::FieldBase* source,
        QvData::FieldBase* destination, QvData::FieldBase* modifier, QvData::Container* transferFunction);
    void onRestoreMappingData(Mapping mapping, QvData::FieldArrayBase* data);

    // Files
    void onSetPreferredControlPresetPath(std::string const& folder);
    void onLoadPreset(std::string const& fileName);
    void onSavePresetToFile(Preset const& preset, std::string const& fileName);
    /// A preset of the data store is named after its file, and processes that have the preset keep theirs.
    Preset _loadPreset(std::string const& fileName, bool isFromDataStore);
    void _createPreferredControlPresetsFolder();
    void _updatePreferredPresetFile();
    void _readPreferredPresetFile(std::string const& path);

    PreferredPresets& getPreferredPresets() { return m_preferredPresets; }

    /// The operators of these control interfaces go on with the preset that was preferred when they took them, although
    /// another one is preferred by now. A reference that is not set stands for no preference.
    FormerPresets const& getFormerPresets() const { return m_formerPresets; }

    void endFormerPreset(ControlInterfaceID const& controlInterface);

    /// Keeps what this process has asked of the master, until the master answers.
    void awaitPreference(ControlInterfaceID const& controlInterface, Preset const& preset);
    /// Asks again for preferences when nobody has answered for a while. Call it every frame.
    void repeatRequests();

    /// Set when preferences or presets have come or ended: the module then finds the presets by their names, and maps
    /// all again.
    QvData::Field<bool> m_dirty;
    /// Device values are replicated while this is true.
    QvData::Field<bool> m_calibration;

private:
    /// Whether this process carries out the request that is being delivered, one of those for the data-store node.
    bool carriesOutRequest() const;
    void _onMapObjects(EventData const& data);
    void _onUnmapObjects(EventData const& data);
    void _onSavePresetToDataStore(EventData const& data);
    void _onCreatePreset(EventData const& data);
    void _onAddDeviceMapping(EventData const& data);
    void onRenamed(EventData const& data);
    void onRemoved(EventData const& data);
    void onMappingEdited(EventData const& data);
    void _onDuplicate(EventData const& data);
    void _onRemove(EventData const& data);
    void _onSetPreferredControlPreset(EventData const& data);
    void _onPreferredControlPresetLoaded(EventData const& data);
    void tellPresentState();
    void askForEdits(Preset const& preset, std::uint32_t newcomer) const;
    void onPresetRead(EventData const& data);
    void onPreference(EventData const& data);
    void _onNewNetworkApplicationAdded(EventData const& data);
    void tellPreferences(std::uint32_t newcomer) const;
    /// What the master has decided.
    void tellDecision(ControlInterfaceID const& controlInterface);
    /// Also tells that there is none.
    void tellPreference(std::uint32_t receiver, ControlInterfaceID const& controlInterface) const;
    void endPreferences();
    void answerCrossedRequests();
    /// The broadcaster behind m_broadcaster, which offers more operations.
    ExtensionBroadcasterImplementation& getBroadcaster() const;
    EventId getCalibrationEvent() const;

    void _onRemoveImplementation(QvExtension* extension, bool deleteFile);
    void removePreset(Preset const& preset, bool deleteFile);
    /// Removes a preset or a mapping from all processes. False when another process had sent it to this one.
    bool removeEverywhere(QvExtension& extension);
    void removeHere(QvExtension& extension);
    void tellName(QvExtension const& extension) const;
    void tellEdit(QvExtension& mapping) const;
    void duplicatePreset(ControlPreset const& preset, std::string const& name);
    void duplicateMapping(DeviceMapping const& mapping, std::string const& name, std::string const& controlId);
    QvPlatform::File findFile(Preset const& preset) const;
    bool saveToDataStore(Preset const& preset, QvPlatform::File const& target);
    std::string getStoredName(PreferredPreset const& preferred) const;
    void reportSaved(std::string const& name, std::string const& fileName, bool isSaved);
    bool setPreferredPreset(ControlInterfaceID const& controlInterface, Preset const& preset);
    QvPlatform::Directory getPresetsFolder() const;

    PreferredPresets m_preferredPresets;
    FormerPresets m_formerPresets;
    /// Preferences that this process has asked for. There may be no master yet, or the last one may have ended.
    std::map<ControlInterfaceID, Preset> m_openRequests;
    Timer::Time m_lastRequest;
    /// For these control interfaces all processes were told which preset is preferred, since this one has joined.
    std::set<ControlInterfaceID> m_decided;
    std::unique_ptr<ExtensionBroadcaster> m_broadcaster;
    QvApplication* m_application = nullptr;
    std::string m_presetsFolder;
    /// The presets that the data store has, with their files there.
    std::map<Preset, std::string> m_dataStorePresets;
    EventListenerList m_listeners;
    std::unique_ptr<CrossedRequests> m_crossedRequests;
    QvPlatform::Mutex& m_mutex;
    std::function<bool(ControlInterfaceID const&)> m_isInUse;
};

} // namespace QvSim
