#pragma once

#include "Qv/QvSmartPtr.h"
#include "QvPlatform/Directory.h"
#include "QvPlatform/File.h"
#include "modules/KeyFrame.h"
#include "modules/KeyFrameList.h"
#include "modules/KeyFrameManager.h"
#include "state/QvSimulationState.h"

#include <string>
#include <vector>

namespace QvContent {

class KeyFrameModule;

/// The master's own record of one list of key frames. A persisted list has a folder with one file for each state and an
/// index; whatever happens while it is written, the folder holds the old list or the new one.
///
/// The key-frame module owns it and calls it with its lists locked, on the simulation thread and on its own.
class KeyFrameListImplementation
{
public:
    using eErrorCode = KeyFrameManager::eErrorCode;
    using State = Qv::QvSmartPtr<QvSim::QvSimulationState>;

    struct IndexItem
    {
        KeyFrame keyFrame;
        /// Null while it is in its file only.
        mutable State state;
        /// The files of the content that was loaded, as seen from the folder that held them all: the list can be copied
        /// with them.
        std::vector<std::string> contentPaths;
        /// That folder; empty for a key frame of an earlier run.
        std::string contentRoot;
        /// The state has yet to be written, as when the disk was full: the index must not name it.
        mutable bool lacksFile = false;
    };

    /// A folder below the global path that holds a file of this name is a persisted list.
    static std::string getIndexFileName();

    /// Opens the list, which is persisted when its folder is there, or makes a new one and tells the modules.
    KeyFrameListImplementation(KeyFrameModule* module, std::string const& name, bool persisted);

    std::string const& getName() const { return m_name; }

    bool isPersisted() const { return m_persisted; }

    KeyFrameList::eStatus getStatus() const { return m_status; }

    QvPlatform::Directory const& getFolder() const { return m_folder; }

    /// In the order in which they were saved.
    std::vector<IndexItem> const& getItems() const { return m_items; }

    /// The null key frame when there is none of that id.
    KeyFrame getKeyFrame(QvSim::QvUuid const& uuid) const;

    // Both answer kInvalidListFolder when the change is in memory only.
    eErrorCode save(KeyFrame const& keyFrame, State const& state);
    eErrorCode remove(KeyFrame const& keyFrame);

    /// Reads the state from its file if it is not in memory or `isCacheOutdated` is true. Null when there is no state
    /// at all.
    State getState(KeyFrame const& keyFrame, bool isCacheOutdated) const;
    /// Whether the content files that the key frame was taken with are still there.
    bool validateContent(KeyFrame const& keyFrame) const;

    void clear();
    /// Moves the states that can be read again out of memory to the caller, who frees them when the lists are unlocked:
    /// that takes long.
    std::vector<State> clearCache();
    /// Removes the list's files, and its folder when nothing else is in it.
    void destroy();

    bool _pathValid() const;
    /// Writes the states that still lack a file, too. False when the index of a persisted list could not be written.
    bool _saveIndex() const;
    void _loadIndex();
    void _notifyListCreation(std::string const& name, bool persisted, std::string const& globalPath);

private:
    IndexItem const* find(KeyFrame const& keyFrame) const;
    QvPlatform::File getStateFile(KeyFrame const& keyFrame) const;
    /// The folder from which the content paths of the key frame start now. Empty when it is not known.
    std::string findContentRoot(IndexItem const& item) const;
    bool saveState(IndexItem const& item) const;
    void saveMissingStates() const;
    void removeStateFiles() const;
    template <class Remove>
    bool saveIndexWithout(Remove const& removeStates) const;

    KeyFrameModule* m_module;
    std::string m_name;
    bool m_persisted;
    KeyFrameList::eStatus m_status = KeyFrameList::kValid;
    QvPlatform::Directory m_folder{"BadDir"};
    QvPlatform::File m_indexFile;
    std::vector<IndexItem> m_items;
    /// The index on the disk could not be read completely. It is renamed before a new one is written.
    mutable bool m_hasDamagedIndex = false;
};

} // namespace QvContent
