// Which objects are active and under which names, for key frames and slaves; and what users may see of the requests.

#include "FileManagerConstants.h"
#include "Qv/ByteReader.h"
#include "Qv/QvCSVTable.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "monitoring/QvScopedProfilingSection.h"
#include "state/GlobalInfoContainer.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <algorithm>
#include <istream>
#include <ostream>
#include <utility>

namespace QvSim {

using InstanceKey = QvSimulationFileManagerImpl::InstanceKey;
using eLoadingStatus = QvSimulationFileManager::eLoadingStatus;

namespace {

/// Reads one block. Empty when the stream ends before the block does.
void readBlock(std::istream& stream, std::string& block)
{
    ByteReader reader(stream);
    // The size is signed, and a negative one counts as zero. Converted directly, -1 would become
    // 18446744073709551615 bytes to read.
    auto const size = reader.get<std::int32_t>();
    reader.read(block, static_cast<std::uint64_t>(std::max(size, 0)));
}

// Takes the two words in the order in which writePools, writeLoadedObjects and writeDefinitions
// store them.
InstanceKey readKey(ByteReader& reader)
{
    auto const first = reader.get<std::uint64_t>();
    return {first, reader.get<std::uint64_t>()};
}

// The length is a 32-bit number, unlike the counts of lists, which have 64 bits.
std::string readText(ByteReader& reader)
{
    std::string text;
    reader.read(text, reader.get<std::uint32_t>());
    return text;
}

/// Reads as many items as the stored count says, but stops at the end of the data: a damaged count may be of any size.
template <class Read>
void readList(ByteReader& reader, Read const& readItem)
{
    // The item during which the data ends is still passed to readItem. With a count of 5 and data
    // for 2 items, readItem runs a third time and fails, so callers check hasFailed() before they
    // keep a result.
    for (auto count = reader.get<std::uint64_t>(); count > 0 && !reader.hasFailed(); --count) {
        readItem();
    }
}

// Statuses of other processes arrive as plain integers and are cast unchecked, so a value may be
// missing from the enumeration. Such a value is shown as "Error".
char const* loadingStatusToString(eLoadingStatus status)
{
    auto const& statuses = Qv::QvEnum::getEnumeration(&typeid(eLoadingStatus));
    int const value = static_cast<int>(status);
    return statuses.hasValue(value) ? statuses.getStringFromValue(value).c_str() : "Error";
}

std::string toText(bool value)
{
    return value ? "true" : "false";
}

} // namespace

// Key frames and slaves

struct QvSimulationFileManagerImpl::PoolStatuses
{
    QvPlatform::File file;
    std::vector<std::pair<InstanceKey, std::string>> active;
    // Without names, because an instance is given its name when it is activated.
    std::vector<InstanceKey> inactive;
    /// Null in data of former versions.
    InstanceKey definition;
};

// The decoded form of the block that _serializeActiveStatuses writes. Key frames and slave data
// share this format.
struct QvSimulationFileManagerImpl::ActiveStatuses
{
    std::vector<PoolStatuses> pools;
    // The content id of a loaded object and whether it has to be active.
    std::vector<std::pair<InstanceKey, bool>> objects;
};

void QvSimulationFileManagerImpl::onStateSave(std::ostream& stream)
{
    _serializeActiveStatuses(stream);
}

void QvSimulationFileManagerImpl::onStateRestore(std::istream& stream)
{
    m_missingPools.clear(); // Missing pools are warned of again.
    _deserializeActiveStatuses(stream);
}

void QvSimulationFileManagerImpl::publishSlaveData(std::ostream& stream)
{
    _serializeActiveStatuses(stream);
}

void QvSimulationFileManagerImpl::receiveSlaveData(std::istream& stream)
{
    // Every frame brings this block, mostly unchanged. It is applied when the block or the state of this process has
    // changed.
    readBlock(stream, m_incomingStatuses);
    // The version is compared too, because a change made in this process can depart from the block
    // even when the same bytes arrive again.
    if (m_incomingStatuses != m_receivedStatuses || m_receivedVersion != m_stateVersion) {
        // Swapping keeps the new block for the next comparison without copying it.
        m_receivedStatuses.swap(m_incomingStatuses);
        // Unlike a restored key frame, slave data is applied without findMovedPools and takeKeys.
        applyActiveStatuses(readActiveStatuses(m_receivedStatuses));
        // Noted after applying, so that version changes made by applying itself do not cause the
        // same block to be applied again with the next frame.
        m_receivedVersion = m_stateVersion;
    }
}

/// Builds the block only when something has changed, because slaves get it with every frame.
void QvSimulationFileManagerImpl::_serializeActiveStatuses(std::ostream& stream)
{
    Profiler* const profiler = getApplicationContext().getProfiler();
    QvScopedProfilingSection const section(profiler, FileManager::kSerializeSection);
    // The cached bytes hold as long as the version stays the same. Code that changes pools, names
    // or active flags therefore has to change m_stateVersion, or key frames and slaves get the old
    // state.
    bool const isOutdated = m_activeStatusesVersion != m_stateVersion;
    if (isOutdated) {
        m_activeStatuses.clear();
    }
    {
        QvScopedProfilingSection poolsSection(profiler, FileManager::kSerializePoolsSection);
        std::size_t activeCount = 0;
        std::size_t inactiveCount = 0;
        // These counts go to the profiler alone and are taken on every call, also when the cached
        // block is reused.
        for (auto const& [file, pool] : m_pools) {
            activeCount += pool.active.size();
            inactiveCount += pool.inactive.size();
        }
        poolsSection.addValue("Object Pool Size", static_cast<double>(m_pools.size()));
        poolsSection.addValue("ActiveCount", static_cast<double>(activeCount));
        poolsSection.addValue("InactiveCount", static_cast<double>(inactiveCount));
        if (isOutdated) {
            writePools(m_activeStatuses);
        }
    }
    {
        QvScopedProfilingSection objectsSection(profiler, FileManager::kSerializeObjectsSection);
        objectsSection.addValue("Objects Count", static_cast<double>(m_loadedObjects.size()));
        if (isOutdated) {
            // Pools, loaded objects and definitions have to be written in the order in which
            // readActiveStatuses reads them, as nothing in the data marks where a part begins.
            writeLoadedObjects(m_activeStatuses);
            writeDefinitions(m_activeStatuses);
        }
    }
    // Set after the block is complete. If writing throws, the version stays outdated and the next
    // call clears the block and builds it anew.
    m_activeStatusesVersion = m_stateVersion;

    QvScopedProfilingSection dataSection(profiler, FileManager::kSetDataSection);
    auto const& bytes = m_activeStatuses.data();
    dataSection.addValue("Data Size", static_cast<double>(bytes.size()));
    auto const size = static_cast<std::int32_t>(bytes.size());
    // The size in front lets readBlock take exactly this block and leave the rest of the stream to
    // others. It must stay a 32-bit signed number, as readBlock expects.
    stream.write(reinterpret_cast<char const*>(&size), sizeof size);
    stream.write(reinterpret_cast<char const*>(bytes.data()), size);
}

// For each pool this writes the path, the number of active instances with key and name, then the
// number of inactive ones with the key alone. One active and two inactive instances give a count
// of 1, two words and a name, then a count of 2 and four words.
void QvSimulationFileManagerImpl::writePools(EventData& data) const
{
    data << static_cast<std::uint64_t>(m_pools.size());
    for (auto const& [file, pool] : m_pools) {
        data << file.toUniversalPath() << static_cast<std::uint64_t>(pool.active.size());
        for (auto const& [key, instance] : pool.active) {
            data << key.first << key.second << instance->getName();
        }
        data << static_cast<std::uint64_t>(pool.inactive.size());
        for (auto const& [key, instance] : pool.inactive) {
            data << key.first << key.second;
        }
    }
}

void QvSimulationFileManagerImpl::writeLoadedObjects(EventData& data) const
{
    data << static_cast<std::uint64_t>(m_loadedObjects.size());
    for (LoadedObject const& loaded : m_loadedObjects) {
        InstanceKey const key = loaded.object->getContentID().getRawIDAsWords();
        // The flag is read back as a single byte, where anything but zero means active.
        data << key.first << key.second << loaded.active;
    }
}

/// Writes the ids of the pools' definitions, in the order of the pools. They come last, because former versions do not
/// read them.
void QvSimulationFileManagerImpl::writeDefinitions(EventData& data) const
{
    for (auto const& [file, pool] : m_pools) {
        // A pool without a definition gets a null key instead of being left out. Keys are matched
        // to pools by position, so a gap would shift all that follow.
        InstanceKey const key =
            pool.definition ? pool.definition.getExtension()->getContentID().getRawIDAsWords() : InstanceKey();
        data << key.first << key.second;
    }
}

void QvSimulationFileManagerImpl::_deserializeActiveStatuses(std::istream& stream)
{
    std::string block;
    readBlock(stream, block);
    ActiveStatuses statuses = readActiveStatuses(block);
    // Has to come first, because the steps below look for pools by the file that is corrected
    // here.
    findMovedPools(statuses.pools);
    for (PoolStatuses const& pool : statuses.pools) {
        std::vector<InstanceKey> keys;
        for (auto const& [key, name] : pool.active) {
            keys.push_back(key);
        }
        keys.insert(keys.end(), pool.inactive.begin(), pool.inactive.end());
        takeKeys(pool.file, keys);
    }
    applyActiveStatuses(statuses);
}

QvSimulationFileManagerImpl::ActiveStatuses QvSimulationFileManagerImpl::readActiveStatuses(std::string const& block)
{
    ByteReader reader(block.data(), block.size());
    ActiveStatuses statuses;
    readList(reader, [&] {
        PoolStatuses pool{QvPlatform::File(readText(reader)), {}, {}, {}};
        readList(reader, [&] {
            InstanceKey const key = readKey(reader);
            pool.active.emplace_back(key, readText(reader));
        });
        readList(reader, [&] { pool.inactive.push_back(readKey(reader)); });
        // A pool that is cut off is dropped whole, since applying half of its lists would mix
        // stored and present state.
        if (!reader.hasFailed()) {
            statuses.pools.push_back(std::move(pool));
        }
    });
    readList(reader, [&] {
        InstanceKey const key = readKey(reader);
        bool const isActive = reader.get<std::uint8_t>() != 0;
        if (!reader.hasFailed()) {
            statuses.objects.emplace_back(key, isActive);
        }
    });
    // Data of former versions has ended by now, so the keys stay null. In complete data there is
    // one key for each pool read above.
    for (PoolStatuses& pool : statuses.pools) {
        pool.definition = readKey(reader);
    }
    return statuses;
}

void QvSimulationFileManagerImpl::applyActiveStatuses(ActiveStatuses const& statuses)
{
    // Pools come first, so applyLoadedObjects compares with the active flags as they are after the
    // pools have changed.
    applyPools(statuses.pools);
    applyLoadedObjects(statuses.objects);
}

/// The project may have been moved to another folder since the key frame was saved. Then a pool is found by the id of
/// its definition.
void QvSimulationFileManagerImpl::findMovedPools(std::vector<PoolStatuses>& pools) const
{
    for (auto const& [file, pool] : m_pools) {
        auto const hasFile = [&file = file](PoolStatuses const& stored) { return stored.file == file; };
        // A pool without a definition has nothing to be recognised by, and one whose file is in
        // the data needs no search.
        if (!pool.definition || std::ranges::any_of(pools, hasFile)) {
            continue;
        }
        InstanceKey const definition = pool.definition.getExtension()->getContentID().getRawIDAsWords();
        // A stored pool whose file is known here has not moved, even if the ids match. If old/a
        // was stored with key (1, 2), and this process has new/a with (1, 2) but no old/a, the
        // stored file becomes new/a. From then on its file is known, so no second pool can take
        // it.
        auto const moved = std::ranges::find_if(pools, [&](PoolStatuses const& stored) {
            return stored.definition == definition && !m_pools.contains(stored.file);
        });
        if (moved != pools.end()) {
            moved->file = file;
        }
    }
}

/// First deactivates the instances that have to be inactive or have another name. Then every name is free for the
/// instance that has to get it.
void QvSimulationFileManagerImpl::applyPools(std::vector<PoolStatuses> const& pools)
{
    // Asks for the pool each time, because activating and deactivating calls hooks that may change the pools.
    for (PoolStatuses const& stored : pools) {
        if (!hasPoolOrWarn(stored.file)) {
            continue;
        }
        // A copy, because deactivating changes the pool while its former state is still being
        // compared. Instances that are in neither stored list are left as they are.
        LoadedObjectsPool const former = m_pools.at(stored.file);
        for (InstanceKey const& key : stored.inactive) {
            if (!former.inactive.contains(key)) {
                _deactivateObjectFromPool(stored.file, key);
            }
        }
        for (auto const& [key, name] : stored.active) {
            auto const instance = former.active.find(key);
            // If instance 1 is "A" and instance 2 is "B" but the names have to be exchanged, both
            // are deactivated here. The second loop then activates 1 as "B" and 2 as "A" without a
            // clash.
            if (instance != former.active.end() && instance->second->getName() != name) {
                _deactivateObjectFromPool(stored.file, key);
            }
        }
    }
    for (PoolStatuses const& stored : pools) {
        for (auto const& [key, name] : stored.active) {
            // Asks for the present state, not the former one, so that instances deactivated above
            // for their name are activated again. Those that kept the right name are skipped.
            if (!isPooled(stored.file, key, &LoadedObjectsPool::active) && m_pools.contains(stored.file)) {
                // The block holds no transforms, so the identity is passed.
                _activateObjectFromPool(stored.file, name, key, false, Matrix::kIdentity);
            }
        }
    }
}

bool QvSimulationFileManagerImpl::hasPoolOrWarn(QvPlatform::File const& file)
{
    if (m_pools.contains(file)) {
        m_missingPools.erase(file);
        return true;
    }
    // The insertion succeeds the first time only, so a pool that stays missing is warned of once
    // and not with each block applied. When the pool turns up, its entry is erased and a later
    // loss is reported again.
    if (m_missingPools.insert(file).second) {
        Qv::LogWarn("QvSimulationFileManager: error in keyframe, there is no pool associated with '%s'\n",
            file.toUniversalPath().c_str());
    }
    return false;
}

void QvSimulationFileManagerImpl::applyLoadedObjects(std::vector<std::pair<InstanceKey, bool>> const& objects)
{
    if (objects.empty() || !m_application) {
        return;
    }
    // Holds copies, because activating and deactivating may change m_loadedObjects during the loop
    // below. If two objects share a content id, the first one counts.
    std::map<InstanceKey, LoadedObject> byKey;
    for (LoadedObject const& loaded : m_loadedObjects) {
        byKey.try_emplace(loaded.object->getContentID().getRawIDAsWords(), loaded);
    }
    for (auto const& [key, isActive] : objects) {
        auto const loaded = byKey.find(key);
        // Skips objects that this process does not have and those already in the wanted state.
        if (loaded == byKey.end() || loaded->second.active == isActive) {
            continue;
        }
        // Objects are matched by content id, but the calls below take a name, so the name comes
        // from the object found here.
        std::string const& name = loaded->second.object->getName();
        if (isActive) {
            _activateObject(name, false, Matrix::kIdentity);
        } else {
            _deactivateObject(name);
        }
    }
}

// What users may see

void QvSimulationFileManagerImpl::_onDumpInternalStatusChanged()
{
    // The file needs both the switch and a file name, while the output table is refreshed in
    // either case.
    if (m_dumpInternalStatus.getValue() && !m_dumpFile.getValue().empty()) {
        _dumpInternalStatus();
    }
    _dumpInternalStatusInOutput();
}

void QvSimulationFileManagerImpl::_dumpInternalStatus() const
{
    // A dump that fails, for instance while saving, ends in a debug message and does not disturb
    // the caller.
    try {
        QvCSVTableT<std::string> table(0, 0, "");
        char const* const headers[] = {"Request ID", "File", "Object Name", "Instance Still Exists", "Canceled Flag",
            "Global Status", "Status Per Process"};
        // The table gets its columns from the headers, so the values passed to addRow have to keep
        // the same number and order.
        table.resize(std::size(headers), 0, "");
        for (std::size_t column = 0; column < std::size(headers); ++column) {
            table.setColumnHeader(column, headers[column]);
        }
        for (auto const& [id, request] : m_requests) {
            std::string processes;
            for (auto const& [process, status] : request.statusPerProcess) {
                // Puts all processes into one cell, one after another, in the form "{process :
                // Loaded} {process : In Progress} ".
                processes += "{" + process.toString() + " : " + loadingStatusToString(status) + "} ";
            }
            table.addRow(
                {id.toString(), request.file.toNativePath(), request.objectName, toText(request.object.isValid()),
                    toText(request.canceled), loadingStatusToString(request.globalStatus), processes});
        }
        table.save(std::string(m_dumpFile.getValue().c_str()));
    } catch (std::exception const& error) {
        Qv::LogDebug("QvSimulationFileManagerImpl::_dumpInternalStatus(): %s.\n", error.what());
    } catch (...) {
        Qv::LogDebug("QvSimulationFileManagerImpl::_dumpInternalStatus(): catched an unknown exception.\n");
    }
}

void QvSimulationFileManagerImpl::_dumpInternalStatusInOutput()
{
    using Table = QvData::FieldArray<GlobalInfoContainer>;
    QvData::Container* const outputs = getProxy()->getOutputContainer();
    // The cast gives null when the output is absent or of another type, and then a new table is
    // made. Later calls find that table and refill it.
    auto* table = dynamic_cast<Table*>(&(*outputs)["Status"]);
    if (!table) {
        table = new Table("Status", outputs);
        table->_setDeletable(true);
    }
    // Observers of the table may load and unload.
    auto const requests = m_requests;
    table->resize(requests.size());
    std::size_t row = 0;
    for (auto const& [id, request] : requests) {
        if (row == table->size()) {
            return;
        }
        GlobalInfoContainer& shown = (*table)[row++];
        shown.m_requestID = id.toString();
        shown.m_file = request.file.toNativePath();
        shown.m_objectName = request.objectName;
        shown.m_instanceValid = request.object.isValid();
        shown.m_canceled = request.canceled;
        shown.m_globalStatus = request.globalStatus;
        // Rows are reused, so resizing also removes entries left by a request that had more
        // processes.
        shown.m_statusPerProcess.resize(request.statusPerProcess.size());
        std::size_t index = 0;
        for (auto const& [process, status] : request.statusPerProcess) {
            ProcessAndStatus& entry = shown.m_statusPerProcess[index++];
            entry.m_process = process.toString();
            entry.m_status = status;
        }
    }
}

} // namespace QvSim
