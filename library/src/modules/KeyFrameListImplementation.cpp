/*
 * Holds the key frames of one list with their simulation states and, if the list is persisted,
 * mirrors them in a folder with one state file for each key frame and an index. A change is made
 * in m_items first; _saveIndex() then writes the state files that are missing and after them the
 * index, which leaves out items still without a file. Such items are marked with lacksFile and
 * tried again at the next save. States are loaded from their files when they are asked for, and
 * clearCache() gives up those that can be loaded again.
 */
#include "modules/KeyFrameListImplementation.h"

#include "Qv/ByteReader.h"
#include "Qv/ByteWriter.h"
#include "QvPlatform/Filesystem.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "archives/PathUtilities.h"
#include "events/EventManager.h"
#include "modules/KeyFrameEvents.h"
#include "modules/KeyFrameModule.h"
#include "state/QvSimulationStateSerializer.h"

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <map>
#include <utility>

namespace QvContent {

namespace Filesystem = QvPlatform::Filesystem;

namespace {

// Has to change whenever the layout in write() and read() does: _loadIndex() takes no items from
// an index with another number.
constexpr std::uint32_t kIndexVersion = 20170816;
/// The ending for an index that could not be read.
constexpr char kDamagedIndex[] = ".bak";
/// The ending of a file that was being written when the process ended.
constexpr char kUnfinishedFile[] = ".temp";

// The index holds ids and numbers as they stand in memory.

void write(QvSim::ByteWriter& index, KeyFrameListImplementation::IndexItem const& item)
{
    index.put(item.keyFrame.getUuid());
    index.put(item.keyFrame.getFrame());
    index.put(item.keyFrame.getTime());
    index.put(static_cast<std::uint32_t>(item.contentPaths.size()));
    for (std::string const& path : item.contentPaths) {
        index.put(static_cast<std::uint64_t>(path.size()));
        index.write(path.data(), path.size());
    }
}

// Takes the fields in the order in which write() puts them. The list name is not in the index and
// comes from the caller, and the content root stays empty. The item is usable only if the reader
// has not failed afterwards.
KeyFrameListImplementation::IndexItem read(QvSim::ByteReader& index, std::string const& listName)
{
    KeyFrameListImplementation::IndexItem item;
    auto const uuid = index.get<QvSim::QvUuid>();
    auto const frame = index.get<std::uint32_t>();
    auto const time = index.get<double>();
    item.keyFrame = KeyFrame(uuid, listName, frame, time);
    auto const count = index.get<std::uint32_t>();
    // Stops at the first failure, so that a damaged count does not add millions of empty paths.
    for (std::uint32_t number = 0; number < count && !index.hasFailed(); ++number) {
        index.read(item.contentPaths.emplace_back(), index.get<std::uint64_t>());
    }
    return item;
}

} // namespace

std::string KeyFrameListImplementation::getIndexFileName()
{
    return "index";
}

KeyFrameListImplementation::KeyFrameListImplementation(KeyFrameModule* module, std::string const& name, bool persisted)
    : m_module(module)
    , m_name(name)
    , m_persisted(persisted)
{
    std::string const globalPath = m_module->getGlobalPath();
    // The name may come from another process. As a path it could lead out of the global path.
    if (globalPath.empty() || !Filesystem::isPlainName(name)) {
        // Without a folder the list still works in memory. That is an error only if it was meant
        // to be persisted.
        m_status = persisted ? KeyFrameList::kInvalidFolder : KeyFrameList::kValid;
        _notifyListCreation(name, persisted, globalPath);
        return;
    }
    m_folder = QvPlatform::Directory(globalPath).directory(name);
    m_indexFile = m_folder.file(getIndexFileName());
    // A folder that exists makes the list persisted, whatever the caller asked for. No creation is
    // announced, because the list was there before.
    if (m_folder.exists()) {
        m_persisted = true;
        _loadIndex();
        return;
    }
    // The empty index is written at once, which shows right away whether the folder can be used. A
    // list that is not persisted leaves the disk alone.
    if (persisted && (!Filesystem::create(m_folder) || !_saveIndex())) {
        m_status = KeyFrameList::kInvalidFolder;
    }
    _notifyListCreation(name, persisted, globalPath);
}

void KeyFrameListImplementation::_notifyListCreation(
    std::string const& name, bool persisted, std::string const& globalPath)
{
    KeyFrameModuleEventData notice;
    notice.type = kModuleListCreated;
    notice.path = globalPath;
    notice.listName = name;
    notice.persisted = persisted;
    m_module->getApplicationContext().getEventManager()->sendEvent(KeyFrameModuleEvent, toEventData(notice));
}

// Key frames

KeyFrameListImplementation::IndexItem const* KeyFrameListImplementation::find(KeyFrame const& keyFrame) const
{
    // The result points into m_items, so it is valid only until an item is added or removed.
    auto const item = std::find_if(
        m_items.begin(), m_items.end(), [&](IndexItem const& candidate) { return candidate.keyFrame == keyFrame; });
    return item != m_items.end() ? &*item : nullptr;
}

KeyFrame KeyFrameListImplementation::getKeyFrame(QvSim::QvUuid const& uuid) const
{
    IndexItem const* const item = find(KeyFrame(uuid));
    return item ? item->keyFrame : KeyFrame();
}

KeyFrameListImplementation::eErrorCode KeyFrameListImplementation::save(KeyFrame const& keyFrame, State const& state)
{
    if (!state) {
        return KeyFrameManager::kNoState;
    }
    // In a persisted list the item starts out as lacking its file, which makes _saveIndex() write
    // the state.
    IndexItem item{keyFrame, state, {}, {}, m_persisted};
    if (auto const root = m_module->getContentRootDirectory()) {
        item.contentRoot = root->toNativePath();
        for (QvPlatform::File const& file : m_module->getContentFiles()) {
            item.contentPaths.push_back(QvSim::absolutePathToRelative(file.toNativePath(), item.contentRoot));
        }
    }
    m_items.push_back(std::move(item));
    // The index can be written although this state could not, so both are checked. In either case
    // the item stays in the list and can be restored from memory, and a later save tries again.
    bool const isStored = _saveIndex() && !m_items.back().lacksFile;
    return isStored ? KeyFrameManager::kNoError : KeyFrameManager::kInvalidListFolder;
}

KeyFrameListImplementation::eErrorCode KeyFrameListImplementation::remove(KeyFrame const& keyFrame)
{
    IndexItem const* const item = find(keyFrame);
    // Removing an unknown key frame counts as success, so a repeated removal does no harm.
    if (!item) {
        return KeyFrameManager::kNoError;
    }
    QvPlatform::File const stateFile = getStateFile(keyFrame);
    m_items.erase(m_items.begin() + (item - m_items.data()));
    return saveIndexWithout([&] { Filesystem::remove(stateFile); }) ? KeyFrameManager::kNoError
                                                                    : KeyFrameManager::kInvalidListFolder;
}

/// Writes the index before the states are removed, so that it never names a missing one. On a full disk this may fail:
/// then it is written again when the states have made room.
template <class Remove>
bool KeyFrameListImplementation::saveIndexWithout(Remove const& removeStates) const
{
    bool const isSaved = _saveIndex();
    if (m_persisted && _pathValid()) {
        removeStates();
    }
    // The index may have been saved while a state did not fit on the disk. If the newest state
    // lacks its file and an old one has just been removed, the second _saveIndex() can use the
    // room for it.
    bool const isWhole = std::ranges::none_of(m_items, &IndexItem::lacksFile);
    return (isSaved && isWhole) || _saveIndex();
}

KeyFrameListImplementation::State KeyFrameListImplementation::getState(
    KeyFrame const& keyFrame, bool isCacheOutdated) const
{
    IndexItem const* const item = find(keyFrame);
    if (!item) {
        return nullptr;
    }
    // Without a file the state in memory is returned even if it is said to be outdated, since
    // there is nothing to replace it. A loaded state is kept in the item for the next call.
    if ((!item->state || isCacheOutdated) && m_persisted && _pathValid() && getStateFile(keyFrame).exists()) {
        QvSim::QvSimulationStateSerializer file;
        file.load(getStateFile(keyFrame).toNativePath(), 0, findContentRoot(*item));
        item->state = file.getSimulationState();
    }
    return item->state;
}

std::vector<KeyFrameListImplementation::State> KeyFrameListImplementation::clearCache()
{
    std::vector<State> states;
    if (m_persisted && _pathValid()) {
        for (IndexItem const& item : m_items) {
            // A state without a file stays, because it exists nowhere else. The others are handed
            // to the caller, who decides when to let go of them.
            if (item.state && getStateFile(item.keyFrame).exists()) {
                states.push_back(std::exchange(item.state, nullptr));
            }
        }
    }
    return states;
}

void KeyFrameListImplementation::clear()
{
    m_items.clear();
    // Goes through the folder instead of the items, so that state files which the index did not
    // name are removed as well.
    saveIndexWithout([&] { removeStateFiles(); });
}

void KeyFrameListImplementation::destroy()
{
    if (!m_persisted || !_pathValid()) {
        return;
    }
    // These are "index", "index.temp" and "index.bak". The index goes before the states, so that
    // it does not name missing ones if this is interrupted.
    for (char const* const ending : {"", kUnfinishedFile, kDamagedIndex}) {
        Filesystem::remove(QvPlatform::File(m_indexFile.toNativePath() + ending));
    }
    removeStateFiles();
    // Files of other origin keep the folder in place. A later list of this name then finds it and
    // is persisted.
    Filesystem::removeEmpty(m_folder);
}

// Content

/// The content may have been copied to another folder since the key frame was saved. So this finds the folder from
/// which most of its paths lead to loaded files.
std::string KeyFrameListImplementation::findContentRoot(IndexItem const& item) const
{
    // The saved root takes part with zero matches, so the map is not empty and max_element() has a
    // result. It is an empty string for items that came from the index.
    std::map<std::string, int> roots{{item.contentRoot, 0}};
    auto const files = m_module->getContentFiles();
    for (std::string const& path : item.contentPaths) {
        std::string const name = std::filesystem::path(path).lexically_normal(); // It may begin with "./".
        for (QvPlatform::File const& file : files) {
            std::string const& loaded = file.toNativePath();
            if (loaded.ends_with("/" + name)) {
                // For the path "parts/w.x" and the loaded file "/b/parts/w.x", the last 9 of 12
                // characters are cut off, and the root "/b/" gets a point.
                ++roots[loaded.substr(0, loaded.size() - name.size())];
            }
        }
    }
    return std::ranges::max_element(roots, {}, [&](auto const& root) {
        // The number of matches decides first. On a tie the saved root wins, because true is
        // greater than false.
        return std::pair(root.second, root.first == item.contentRoot);
    })->first;
}

bool KeyFrameListImplementation::validateContent(KeyFrame const& keyFrame) const
{
    IndexItem const* const item = find(keyFrame);
    if (!item) {
        return false;
    }
    std::string const root = findContentRoot(*item);
    // Without a root any content path makes the key frame invalid. One that has no content paths
    // is valid regardless.
    return std::all_of(item->contentPaths.begin(), item->contentPaths.end(), [&](std::string const& path) {
        return !root.empty() && QvPlatform::File(QvSim::relativePathToAbsolute(path, root)).exists();
    });
}

// Files

bool KeyFrameListImplementation::_pathValid() const
{
    // Asks the file system each time, because the folder may disappear while the list is in use.
    return m_status != KeyFrameList::kInvalidFolder && m_folder.exists();
}

QvPlatform::File KeyFrameListImplementation::getStateFile(KeyFrame const& keyFrame) const
{
    return m_folder.file(keyFrame.getUuid().toString());
}

bool KeyFrameListImplementation::saveState(IndexItem const& item) const
{
    return _pathValid() && QvSim::QvSimulationStateSerializer(item.state.get())
                               .save(getStateFile(item.keyFrame).toNativePath(), 0, item.contentRoot);
}

/// The latest first, until the disk is full.
void KeyFrameListImplementation::saveMissingStates() const
{
    for (auto item = m_items.rbegin(); item != m_items.rend(); ++item) {
        // Ends at the first state that cannot be written. If items 2, 4 and 5 lack files and 4
        // does not fit, 5 gets its file while 2 and 4 keep their marks for the next save.
        if (item->lacksFile && !saveState(*item)) {
            return;
        }
        item->lacksFile = false;
    }
}

void KeyFrameListImplementation::removeStateFiles() const
{
    // The folder may hold files of other origin, which stay.
    for (QvPlatform::File const& file : m_folder.files()) {
        std::string const name = file.getBaseName();
        std::string const ending = file.getExtension();
        // A file counts as a state if its name, read as an id and written again, gives the same
        // text. This also finds states whose writing was cut short.
        if (QvSim::QvUuid(name).toString() == name && (ending.empty() || ending == kUnfinishedFile)) {
            Filesystem::remove(file);
        }
    }
}

bool KeyFrameListImplementation::_saveIndex() const
{
    // Nothing has to be stored, which counts as success, so callers need not ask whether the list
    // is persisted.
    if (!m_persisted) {
        return true;
    }
    if (!_pathValid()) {
        return false;
    }
    // Keeps the unreadable index under another name before a new one takes its place. The flag is
    // reset even if renaming fails, so this is tried once and does not hinder saving.
    if (m_hasDamagedIndex) {
        std::error_code error;
        std::filesystem::rename(m_indexFile.toNativePath(), m_indexFile.toNativePath() + kDamagedIndex, error);
        m_hasDamagedIndex = false;
    }
    // Has to come before the index is written, because it clears the marks that decide which items
    // are counted and listed there.
    saveMissingStates();
    return Filesystem::replace(m_indexFile, [&](std::ostream& stream) {
        QvSim::ByteWriter index(stream);
        index.put(kIndexVersion);
        auto const lackingFiles = std::ranges::count_if(m_items, &IndexItem::lacksFile);
        // The count has to match the entries that follow: of five items with two lacking files, it
        // is 3.
        index.put(static_cast<std::uint32_t>(m_items.size() - lackingFiles));
        for (IndexItem const& item : m_items) {
            if (!item.lacksFile) {
                write(index, item);
            }
        }
        return true;
    });
}

void KeyFrameListImplementation::_loadIndex()
{
    if (!m_indexFile.exists()) {
        return;
    }
    // Assumed until the whole index has been read, so that each early return below leaves the flag
    // set and the next save keeps the old file.
    m_hasDamagedIndex = true;
    std::ifstream stream(m_indexFile.toNativePath(), std::ios::binary);
    QvSim::ByteReader index(stream);
    auto const version = index.get<std::uint32_t>();
    if (index.hasFailed()) {
        Qv::LogErrorNoThrow("KeyFrame : Cannot read the index file %s.", m_indexFile.toNativePath().c_str());
        return;
    }
    if (version != kIndexVersion) {
        Qv::LogErrorNoThrow("KeyFrame : The index file has been created with a different version %d (expected:%d).",
            static_cast<int>(version), static_cast<int>(kIndexVersion));
        return;
    }
    auto const count = index.get<std::int32_t>();
    for (std::int32_t number = 0; number < count; ++number) {
        IndexItem item = read(index, m_name);
        // The items read so far stay in the list: if the data ends within the third of five, two
        // remain and the index counts as damaged.
        if (index.hasFailed()) {
            return;
        }
        m_items.push_back(std::move(item));
    }
    // Catches a count that could not be read or is negative; in both cases the loop cannot have
    // noticed it.
    m_hasDamagedIndex = index.hasFailed() || count < 0;
}

} // namespace QvContent
