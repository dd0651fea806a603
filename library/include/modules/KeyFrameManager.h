#pragma once

#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "events/EventListener.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace QvContent {

class KeyFrame;
class KeyFrameList;

/// Stores the state of the simulation's content in named lists of key frames and brings it back. Content is what was
/// added to the application with an implementation that is an IContent, and all that is below it; nothing else is kept.
/// A state holds the connections too: store start states anew when the content has changed. Levers stay where they are
/// when a state is restored: a machine goes on as the state says until its lever moves.
///
/// The application's context answers the manager. Belongs to the simulation thread, where callbacks run as well.
/// Time-outs are in seconds; 0 waits for ever.
class KeyFrameManager
{
public:
    /// The numbers cross processes.
    enum eErrorCode : std::int32_t
    {
        kNoError = 0,
        kKeyFrameNotFound = 1,
        kListNotFound = 2,
        /// The state was restored, but content files that the key frame was taken with are gone.
        kContentMissing = 3,
        kCannotRestore = 4,
        kTimeout = 5,
        /// The change was made in memory only.
        kInvalidListFolder = 6,
        kNoState = 7,
        kPlaybackMode = 8,
        kNotSet = 9
    };

    enum eStoredKeyFrameStatus : std::int32_t
    {
        kStoreNone = 0,
        kStoreInProgress = 1,
        kStoreDone = 2,
        kStoreFailed = 3,
        kStoreFileExists = 4,
        kStorePathNotAbsolute = 5
    };

    class Listener : public Qv::QvRefCount
    {
    public:
        virtual void onKeyFrameListCreated(std::string const& name, bool persisted) = 0;
        virtual void onGlobalPathChanged(std::string const& path) = 0;
    };

    virtual void registerListener(Listener* listener) = 0;
    virtual void unregisterListener(Listener* listener) = 0;
    /// The folder that holds the persisted lists. False when it does not exist.
    virtual bool setGlobalPath(std::string const& path) = 0;
    virtual std::string getGlobalPath() const = 0;
    virtual Qv::QvSmartPtr<KeyFrameList> createKeyFrameList(std::string const& name, bool persisted) const = 0;
    virtual void getKeyFramesLists(
        std::function<void(eErrorCode, std::vector<std::string> const&)> callback, double timeout) = 0;
    virtual void removeKeyFramesList(std::string const& name) = 0;
    virtual void removeKeyFramesList(
        std::string const& name, std::function<void(eErrorCode, std::string const&)> callback, double timeout) = 0;
    /// The callback is told of restores from every list.
    virtual QvSim::EventListener registerKeyFrameRestoredListener(
        std::function<void(KeyFrame const&, eErrorCode, std::string const&)> callback) = 0;
    /// Starts to write the current state to a new file, whose path has to be absolute; getStoredKeyFrameStatus() tells
    /// how it ends.
    virtual bool storeKeyFrameToFile(std::string const& path) = 0;
    virtual eStoredKeyFrameStatus getStoredKeyFrameStatus() const = 0;
    /// True when the file was read. Extensions are found by their ids: content that a tool has made anew keeps its
    /// present state.
    virtual bool restoreKeyFrameFromFile(std::string const& path) = 0;
    virtual ~KeyFrameManager() = default;
};

} // namespace QvContent
