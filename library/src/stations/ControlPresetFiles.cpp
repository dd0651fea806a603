// The presets folder of the data store: an object file for each preset, and the table of preferred presets.
#include "ControlPresetRequests.h"
#include "Qv/ByteReader.h"
#include "Qv/ByteWriter.h"
#include "QvPlatform/Filesystem.h"
#include "QvPlatform/Log.h"
#include "application/AnnouncedProcess.h"
#include "application/QvApplication.h"
#include "archives/PathUtilities.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "events/EventManagerInternal.h"
#include "files/QvObjectSerializer.h"
#include "monitoring/QvProcessID.h"
#include "objects/ExtensionTree.h"
#include "stations/ControlPresetEvents.h"
#include "stations/ControlPresetModuleEventHandler.h"
#include "stations/ControlPresetsManager.h"
#include "stations/DeviceMapping.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <map>

namespace QvSim {

EventId const ControlPresetsManager::kSaveControlPresetResult =
    EventManagerInternal::createInternalEventId("ControlPresetsManager: Save Control Preset Result");

namespace {

constexpr char kPresetExtension[] = ".qvpreset";
constexpr char kTableName[] = "PreferredControlPresets";
constexpr std::uint32_t kTableVersion = 0;

// In place of a process that hears of a preference.
constexpr std::uint32_t kWhoKnowsNone = 0;
constexpr std::uint32_t kEverybody = ~0u;

// Seconds. Well above the time that an answer takes: a repeated request counts as the latest one.
constexpr double kPatience = 1;

void writeText(ByteWriter& table, std::string const& text)
{
    table.put(static_cast<std::uint64_t>(text.size()));
    table.write(text.data(), text.size());
}

std::string readText(ByteReader& table)
{
    std::string text;
    table.read(text, table.get<std::uint64_t>());
    return text;
}

/// Of a damaged table, the entries before the damage.
PreferredPresets readTable(std::vector<std::uint8_t> const& bytes)
{
    PreferredPresets presets;
    ByteReader table(bytes.data(), bytes.size());
    if (table.get<std::uint32_t>() != kTableVersion) {
        return presets;
    }
    auto const count = table.get<std::int32_t>();
    for (std::int32_t number = 0; number < count; ++number) {
        std::string const controlID = readText(table);
        std::string const parentName = readText(table);
        std::string const name = readText(table);
        if (table.hasFailed()) {
            break;
        }
        presets[{controlID, parentName}] = {name, {}};
    }
    return presets;
}

/// Tells the states of one preset apart.
QvContentID::Identifier digestOf(std::vector<std::uint8_t> const& payload)
{
    return QvContentID::Identifier::hash(payload.data(), payload.size());
}

/// What a process that joins tells of a preset that it has read from its file.
struct SavedPreset
{
    /// Reads what follows the id of the preset.
    explicit SavedPreset(EventData const& data)
    {
        std::uint32_t count = 0;
        data >> newcomer >> count;
        std::vector<QvContentID> ids;
        for (; count > 0 && data._getRemainingSize() > 0; --count) {
            data >> ids.emplace_back();
            mappings[ids.back().getRawIDAsWords()] = "";
        }
        if (data._getRemainingSize() == 0) {
            return; // The process has a former version, which tells no more.
        }
        data >> digest.first >> digest.second >> name;
        for (QvContentID const& id : ids) {
            data >> mappings[id.getRawIDAsWords()];
        }
    }

    std::uint32_t newcomer = 0;
    QvContentID::Identifier digest;
    std::string name;
    /// The names of the mappings, by their raw ids.
    std::map<std::pair<std::uint64_t, std::uint64_t>, std::string> mappings;
};

/// Another preset in the application with the same id.
QvSmartInterface<ControlPreset> findTwin(QvSmartInterface<ControlPreset> const& preset)
{
    auto const id = preset ? preset.getExtension()->getContentID() : QvContentID();
    for (QvExtension* const extension : QvContentRegistry::getExtensionsFromRawID(id.getRawIDAsWords())) {
        if (extension != preset.getExtension() && extension->getApplicationContext().isInApplication()) {
            return QvSmartInterface<ControlPreset>(extension);
        }
    }
    return {};
}

/// Gives a preset from a copied file ids of its own. They follow from the file name, so that they are the same in every
/// process that loads the file.
void takeIDsOfFile(QvSmartInterface<ControlPreset> const& preset)
{
    std::string const file = preset.getObject()->getDefinitionFileName().c_str();
    visitExtensions(preset.getExtension(), [&](QvExtension* extension) {
        auto const [first, second] = extension->getContentID().getRawIDAsWords();
        auto const own = QvContentID::Identifier::createFromFile(file, {first, second});
        extension->_setContentID(QvContentID::createFromWords(own.first, own.second));
    });
}

bool isThisProcess(std::uint32_t process)
{
    return Monitoring::QvProcessID::currentProcessID().getProcessID() == static_cast<int>(process);
}

/// A copy has ids of its own: other processes could not tell the preset from one that is loaded from the file.
bool savePreset(QvExtension& preset, bool isCopy, std::string const& fileName)
{
    Qv::QvSmartPtr<QvExtension> const written = isCopy ? preset.clone() : Qv::QvSmartPtr<QvExtension>(&preset);
    return written && QvObjectSerializer(written->toObject()).save(fileName, 0);
}

/// Any file but the own one of the preset gets a copy: an object that is saved belongs to the new file from then on.
bool saveToFile(ControlPreset const& preset, std::string const& fileName)
{
    QvExtension& extension = *preset.getProxy();
    bool const isOwnFile = extension.toObject()->getDefinitionFileName() == Qv::QvString<512>(makeFullPath(fileName));
    return savePreset(extension, !isOwnFile, fileName);
}

} // namespace

QvPlatform::Directory ControlPresetModuleEventHandler::getPresetsFolder() const
{
    // Objects know their files by the full path without links, and are compared with this folder.
    return QvPlatform::Directory(m_presetsFolder.empty() ? "" : relativePathToAbsolute(m_presetsFolder, "."));
}

// Presets

void ControlPresetModuleEventHandler::onSetPreferredControlPresetPath(std::string const& folder)
{
    Qv::LogInfo("ControlPresets: Setting Preferred ControlPresets Path to %s \n", folder.c_str());
    bool const hadDataStore = !std::exchange(m_presetsFolder, folder).empty();
    if (!_isHandlingEvent()) {
        return;
    }
    if (hadDataStore) {
        endPreferences();
    }
    for (QvPlatform::File const& file : getPresetsFolder().files()) {
        if (file.getExtension() != kPresetExtension) {
            continue;
        }
        Qv::LogTrace("ControlPresets: Found preset file %s \n", file.toNativePath().c_str());
        Preset const preset = _loadPreset(file.toNativePath(), true);
        if (preset) {
            m_dataStorePresets[preset] = file.toNativePath();
        }
    }
    QvPlatform::File const table = getPresetsFolder().file(kTableName);
    if (table.exists()) {
        Qv::LogInfo("ControlPresets: Found preferred preset file %s \n", table.toNativePath().c_str());
        _readPreferredPresetFile(table.toNativePath());
    }
}

/// Another data store has preferences of its own.
void ControlPresetModuleEventHandler::endPreferences()
{
    PreferredPresets ended;
    {
        std::lock_guard const lock(m_mutex);
        ended.swap(m_preferredPresets);
    }
    m_formerPresets.clear();
    for (auto const& [controlInterface, preferred] : ended) {
        tellPreference(kEverybody, controlInterface);
    }
    m_dirty = true;
}

void ControlPresetModuleEventHandler::onLoadPreset(std::string const& fileName)
{
    _loadPreset(fileName, false);
}

ControlPresetModuleEventHandler::Preset ControlPresetModuleEventHandler::_loadPreset(
    std::string const& fileName, bool isFromDataStore)
{
    QvObjectSerializer file;
    if (!file.load(fileName, 0)) {
        return {};
    }
    Preset const preset(file.getObject());
    Preset twin = findTwin(preset);
    if (twin && !(twin.getObject()->getDefinitionFileName() == preset.getObject()->getDefinitionFileName())) {
        // The preset of another file has the same ids, so one file is a copy of the other. Each gets a preset of its
        // own.
        takeIDsOfFile(preset);
        twin = findTwin(preset);
    }
    if (twin) {
        // Another process has loaded the same file.
        return twin;
    }
    if (preset) {
        if (isFromDataStore) {
            preset->setName(QvPlatform::File(fileName).getBaseName());
        }
        m_application->add(preset.getExtension());
        // The other processes may have the preset in a newer state than the file of the data store: they keep theirs.
        if (isFromDataStore) {
            getBroadcaster().adoptExtension(preset.getExtension());
        } else {
            m_broadcaster->pushExtension(preset.getExtension());
        }
    }
    return preset;
}

void ControlPresetModuleEventHandler::onSavePresetToFile(Preset const& preset, std::string const& fileName)
{
    bool const isSaved = preset && !fileName.empty() && saveToFile(*preset, fileName);
    reportSaved(preset ? preset->getName() : std::string(), fileName, isSaved);
}

void ControlPresetModuleEventHandler::reportSaved(std::string const& name, std::string const& fileName, bool isSaved)
{
    if (isSaved) {
        Qv::LogTrace("ControlPresets: Saved Preset %s to File %s\n", name.c_str(), fileName.c_str());
    } else {
        Qv::LogWarn("ControlPresets: Unable to Save Preset %s to File %s\n", name.c_str(), fileName.c_str());
    }
    m_application->getApplicationContext().getEventManager()->sendEvent(
        ControlPresetsManager::kSaveControlPresetResult, EventData() << name << fileName << isSaved);
}

void ControlPresetModuleEventHandler::_onSavePresetToDataStore(EventData const& data)
{
    _createPreferredControlPresetsFolder();
    Preset const preset(readExtension(data));
    std::string const name = preset ? preset->getName() : std::string();
    QvPlatform::File target;
    if (!m_presetsFolder.empty() && QvPlatform::Filesystem::isPlainName(name)) {
        target = getPresetsFolder().file(name + kPresetExtension);
    }
    bool const isSaved = preset && !target.toNativePath().empty() && saveToDataStore(preset, target);
    reportSaved(name, target.toNativePath(), isSaved);
}

/// The file of the preset. Of a machine's default preset, which lies in the file of the machine, the data store has a
/// copy.
QvPlatform::File ControlPresetModuleEventHandler::findFile(Preset const& preset) const
{
    auto const stored = m_dataStorePresets.find(preset);
    bool const isCopy = preset->isDefault() && stored != m_dataStorePresets.end();
    return QvPlatform::File(isCopy ? stored->second : preset.getObject()->getDefinitionFileName().c_str());
}

bool ControlPresetModuleEventHandler::saveToDataStore(Preset const& preset, QvPlatform::File const& target)
{
    QvPlatform::File const previous = findFile(preset);
    bool const isSameFile = target == previous;
    if ((!isSameFile && target.exists()) ||
        !savePreset(*preset.getExtension(), preset->isDefault(), target.toNativePath())) {
        return false;
    }
    if (!isSameFile && QvPlatform::Directory(previous) == getPresetsFolder()) {
        QvPlatform::Filesystem::remove(previous);
    }
    m_dataStorePresets[preset] = target.toNativePath();
    if (std::any_of(m_preferredPresets.begin(), m_preferredPresets.end(),
            [&](auto const& entry) { return entry.second.preset == preset; })) {
        _updatePreferredPresetFile();
    }
    return true;
}

void ControlPresetModuleEventHandler::_createPreferredControlPresetsFolder()
{
    if (_isHandlingEvent() && !m_presetsFolder.empty() && !QvPlatform::Filesystem::create(getPresetsFolder())) {
        Qv::LogWarn("ControlPresetModule: Unable to create ControlPresets folder %s\n",
            getPresetsFolder().toNativePath().c_str());
    }
}

// Preferred presets

/// The next run finds a preset by the name of its file, and not by a new name that nobody has saved.
std::string ControlPresetModuleEventHandler::getStoredName(PreferredPreset const& preferred) const
{
    if (!preferred.preset) {
        return preferred.name;
    }
    QvPlatform::File const file = findFile(preferred.preset);
    return QvPlatform::Directory(file) == getPresetsFolder() ? file.getBaseName() : preferred.preset->getName();
}

void ControlPresetModuleEventHandler::_updatePreferredPresetFile()
{
    // Only the data-store node writes: other processes may not know the whole table yet.
    if (m_presetsFolder.empty() || !_isHandlingEvent()) {
        return;
    }
    _createPreferredControlPresetsFolder();
    QvPlatform::Filesystem::replace(getPresetsFolder().file(kTableName), [this](std::ostream& stream) {
        ByteWriter table(stream);
        table.put(kTableVersion);
        table.put(static_cast<std::uint32_t>(m_preferredPresets.size()));
        for (auto const& [controlInterface, preferred] : m_preferredPresets) {
            writeText(table, controlInterface.controlID);
            writeText(table, controlInterface.parentName);
            writeText(table, getStoredName(preferred));
        }
        return true;
    });
}

void ControlPresetModuleEventHandler::_readPreferredPresetFile(std::string const& path)
{
    std::ifstream stream(path, std::ios::binary);
    EventData data(std::vector<std::uint8_t>(std::istreambuf_iterator<char>(stream), {}));
    data << path;
    // This process takes the table over at once. If a preference were set before that, the file would be written
    // without the entries of the table.
    EventManagerInternal::sendEventLocallyImmediately(ControlPresetEvents::kPreferredControlPresetLoadedEvent, data);
    EventManagerInternal::sendEventRemotely(ControlPresetEvents::kPreferredControlPresetLoadedEvent, data);
}

void ControlPresetModuleEventHandler::_onPreferredControlPresetLoaded(EventData const& data)
{
    PreferredPresets const loaded = readTable(data.data());
    if (loaded.empty()) {
        return;
    }
    {
        std::lock_guard const lock(m_mutex);
        for (auto const& [controlInterface, preferred] : loaded) {
            PreferredPreset& known = m_preferredPresets[controlInterface];
            // The operators may have preferred another preset while no process had a data store.
            if (!known.preset) {
                known = preferred;
            }
        }
    }
    if (!m_dirty.getValue()) {
        m_dirty = true;
    }
}

void ControlPresetModuleEventHandler::_onSetPreferredControlPreset(EventData const& data)
{
    // Requests may cross, also with that of an operator who takes or leaves the control interface. So the master
    // decides alone, and the others follow.
    if (!m_application->isMaster()) {
        return;
    }
    ControlInterfaceID controlInterface;
    bool isGiven = false;
    data >> controlInterface.controlID >> controlInterface.parentName >> isGiven;
    Preset const preset(isGiven ? readExtension(data) : nullptr);
    // The preset may be on its way to a master that has just started: who wants it asks again.
    if (preset.isValid() != isGiven) {
        return;
    }
    m_openRequests.erase(controlInterface);
    if (setPreferredPreset(controlInterface, preset)) {
        _updatePreferredPresetFile();
        m_dirty = true;
    }
    tellDecision(controlInterface);
}

void ControlPresetModuleEventHandler::awaitPreference(ControlInterfaceID const& controlInterface, Preset const& preset)
{
    if (!m_application->isMaster()) {
        m_openRequests[controlInterface] = preset;
        m_lastRequest = {};
    }
}

void ControlPresetModuleEventHandler::repeatRequests()
{
    if (m_openRequests.empty() || Timer::Time() - m_lastRequest < kPatience) {
        return;
    }
    m_lastRequest = {};
    std::erase_if(m_openRequests, [](auto const& request) {
        return request.second && !request.second.getExtension()->getApplicationContext().isInApplication();
    });
    for (auto const& [controlInterface, preset] : m_openRequests) {
        m_application->getApplicationContext().getEventManager()->sendEvent(
            ControlPresetEvents::kSetPreferredControlPresetEvent, writePreference(controlInterface, preset));
    }
}

/// False when nothing changes.
bool ControlPresetModuleEventHandler::setPreferredPreset(
    ControlInterfaceID const& controlInterface, Preset const& preset)
{
    auto const known = m_preferredPresets.find(controlInterface);
    bool const isKnown = known != m_preferredPresets.end();
    if (isKnown ? known->second.preset == preset : !preset) {
        return false;
    }
    if (!preset) {
        m_formerPresets.erase(controlInterface);
    } else if (m_isInUse(controlInterface)) {
        m_formerPresets.emplace(controlInterface, isKnown ? known->second.preset.getExtension() : nullptr);
    }
    std::lock_guard const lock(m_mutex);
    if (preset) {
        m_preferredPresets[controlInterface] = {preset->getName(), preset};
    } else {
        m_preferredPresets.erase(known);
    }
    return true;
}

void ControlPresetModuleEventHandler::endFormerPreset(ControlInterfaceID const& controlInterface)
{
    if (m_formerPresets.count(controlInterface) > 0 && m_application->isMaster()) {
        m_formerPresets.erase(controlInterface);
        tellDecision(controlInterface);
    }
}

void ControlPresetModuleEventHandler::askForEdits(Preset const& preset, std::uint32_t newcomer) const
{
    EventData data;
    writeExtension(data, preset) << newcomer << static_cast<std::uint32_t>(preset->getDeviceMappings().size());
    for (Mapping const& mapping : preset->getDeviceMappings()) {
        writeExtension(data, mapping);
    }
    auto const [first, second] = digestOf(getBroadcaster()._getPushData(preset.getExtension()));
    data << first << second << preset->getName();
    for (Mapping const& mapping : preset->getDeviceMappings()) {
        data << mapping->getName();
    }
    EventManagerInternal::sendEventRemotely(ControlPresetEvents::kPresetReadEvent, data);
}

/// The newcomer has read the preset from its file. This process sends it what was edited since the file was saved.
void ControlPresetModuleEventHandler::onPresetRead(EventData const& data)
{
    Preset const preset(readExtension(data));
    SavedPreset const saved(data);
    if (!preset || !QvContentRegistry::isInApplication(preset.getExtension()->getContentID().getRawIDAsWords()) ||
        isThisProcess(saved.newcomer) ||
        saved.digest == digestOf(getBroadcaster()._getPushData(preset.getExtension()))) {
        return;
    }
    getBroadcaster().bringExtension(*preset.getExtension(), saved.newcomer);
    // This process may have got the preset from the newcomer. The saved names are no news then, and other processes may
    // know the present ones.
    if (preset->getName() != saved.name) {
        tellName(*preset.getExtension());
    }
    for (Mapping const& mapping : preset->getDeviceMappings()) {
        auto const name = saved.mappings.find(mapping.getExtension()->getContentID().getRawIDAsWords());
        if (name != saved.mappings.end() && name->second != mapping->getName()) {
            tellName(*mapping.getExtension());
        }
    }
    for (auto const& [mapping, name] : saved.mappings) {
        if (!QvContentRegistry::isInApplication(mapping)) {
            EventManagerInternal::sendEventRemotely(ControlPresetEvents::kRemovedEvent,
                EventData() << QvContentID::createFromWords(mapping.first, mapping.second));
        }
    }
}

/// Every process tells the newcomer, as the one with the data store may have ended. The process that brings a preset to
/// the newcomer does so before it tells of the preset.
void ControlPresetModuleEventHandler::tellPreferences(std::uint32_t newcomer) const
{
    for (auto const& [controlInterface, preferred] : m_preferredPresets) {
        tellPreference(newcomer, controlInterface);
    }
}

void ControlPresetModuleEventHandler::tellDecision(ControlInterfaceID const& controlInterface)
{
    m_decided.insert(controlInterface);
    tellPreference(kEverybody, controlInterface);
}

void ControlPresetModuleEventHandler::tellPreference(
    std::uint32_t receiver, ControlInterfaceID const& controlInterface) const
{
    auto const known = m_preferredPresets.find(controlInterface);
    PreferredPreset const preferred = known != m_preferredPresets.end() ? known->second : PreferredPreset();
    auto const former = m_formerPresets.find(controlInterface);
    EventData data;
    data << receiver << m_application->isMaster() << controlInterface.controlID << controlInterface.parentName
         << (preferred.preset ? preferred.preset->getName() : preferred.name);
    writeOptionalExtension(data, preferred.preset) << (former != m_formerPresets.end());
    if (former != m_formerPresets.end()) {
        data << former->second.getContentID();
    }
    EventManagerInternal::sendEventRemotely(ControlPresetEvents::kPreferenceEvent, data);
}

void ControlPresetModuleEventHandler::onPreference(EventData const& data)
{
    std::uint32_t receiver = 0;
    bool isFromMaster = false;
    ControlInterfaceID controlInterface;
    PreferredPreset preferred;
    data >> receiver >> isFromMaster >> controlInterface.controlID >> controlInterface.parentName >> preferred.name;
    preferred.preset = readOptionalExtension(data);
    if (receiver == kEverybody) {
        m_openRequests.erase(controlInterface);
        m_decided.insert(controlInterface);
    } else if (!isFromMaster && m_decided.contains(controlInterface)) {
        // A slave has greeted this process before it heard of the latest decision.
        return;
    }
    auto const known = m_preferredPresets.find(controlInterface);
    bool const isKnown = known != m_preferredPresets.end() && known->second.preset;
    bool const isForMe = receiver == kEverybody || (receiver == kWhoKnowsNone && !isKnown) ||
                         (isThisProcess(receiver) && (preferred.preset || !isKnown));
    if (!isForMe) {
        return;
    }
    bool isOtherInUse = false;
    data >> isOtherInUse;
    if (isOtherInUse) {
        m_formerPresets[controlInterface] = readReference(data);
    } else {
        m_formerPresets.erase(controlInterface);
    }
    {
        std::lock_guard const lock(m_mutex);
        if (preferred.preset || !preferred.name.empty()) {
            m_preferredPresets[controlInterface] = preferred;
        } else {
            m_preferredPresets.erase(controlInterface);
        }
    }
    m_dirty = true;
    _updatePreferredPresetFile();
}

/// For processes that have these presets and preferences, but have missed edits.
void ControlPresetModuleEventHandler::tellPresentState()
{
    for (QvExtension* const extension : m_application->findExtensionsByKey(ControlPreset::kFactoryKey, false)) {
        EventManagerInternal::sendEventRemotely(
            ControlPresetEvents::kMappingEditedEvent, EventData(getBroadcaster()._getPushData(extension)));
        tellName(*extension);
        for (Mapping const& mapping : Preset(extension)->getDeviceMappings()) {
            tellName(*mapping.getExtension());
        }
    }
    for (ControlInterfaceID const& controlInterface : m_decided) {
        tellPreference(kEverybody, controlInterface);
    }
}

void ControlPresetModuleEventHandler::_onNewNetworkApplicationAdded(EventData const& data)
{
    auto const [process, wasCutOff] = AnnouncedProcess::from(data);
    if (wasCutOff && m_application->isMaster()) {
        tellPresentState(); // Two processes may have changed the same meanwhile. The master's state counts.
    }
    tellPreferences(isThisProcess(process) ? kWhoKnowsNone : process);
    if (m_calibration.getValue()) {
        m_application->getApplicationContext().getEventManager()->sendEvent(getCalibrationEvent(), {});
    }
    Qv::LogTrace("ControlPresetModule:: processing New Application Event for process %d \n", static_cast<int>(process));
    if (isThisProcess(process)) {
        for (auto const& [preset, file] : m_dataStorePresets) {
            askForEdits(preset, process);
        }
    }
}

} // namespace QvSim
