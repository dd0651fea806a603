#pragma once

#include "QvPlatform/Mutex.h"

#include <functional>
#include <string>
#include <unordered_map>
#include <vector>

namespace QvPluginSystem {

/// Loads plug-ins by name: "Scenery" is the file "Scenery.qvp" in one of the search directories. A plug-in stays loaded
/// until the process ends. Any thread may call.
///
/// A plug-in registers its types while load() runs (see QvPlugin.h), on the loading thread. One thread loads at a time,
/// as with the system's own loader: hold no lock during load() that registering needs. Everything else never waits for
/// a plug-in.
class QvPluginManager
{
public:
    static QvPluginManager& instance();

    /// True also while the plug-in still registers its types. To use these, call load(), which waits for them.
    bool isLoaded(std::string const& name) const noexcept;

    /// True when the plug-in is loaded, now or before. Otherwise the reason is logged, never as an error, and nothing
    /// is thrown. The name must be a plain one: no path, no extension.
    bool load(std::string const& name) noexcept;

    /// The directories that were added, in search order. After them come the program's own and that of this library.
    std::vector<std::string> getAddedPluginsSearchDirs() const;
    void addPluginSearchDir(std::string const& directory);

    /// Forgets the added directories.
    void resetPluginSearchDirs();

    /// Lets load(name) call a function of this program in place of a file's entry point, for programs that hold the
    /// plug-in's types themselves, as tests do. It runs at the next load(), even if the name was loaded before.
    void addBuiltInPlugin(std::string const& name, std::function<void()> initialize);

private:
    QvPluginManager() = default;

    bool loadOnce(std::string const& name);
    bool initialize(std::string const& name, std::function<void()> const& entryPoint);
    std::function<void()> findEntryPoint(std::string const& name) const;

    enum class State
    {
        Unknown,
        Loaded,
        Broken,
    };

    State getState(std::string const& name) const;
    void setState(std::string const& name, State state);

    /// Held while a plug-in is loaded and registers its types. Locked before m_mutex.
    QvPlatform::Mutex m_loadingMutex;
    /// Guards the tables.
    mutable QvPlatform::Mutex m_mutex;
    std::vector<std::string> m_addedDirectories;
    std::unordered_map<std::string, std::function<void()>> m_builtIn;
    std::unordered_map<std::string, State> m_states;
};

} // namespace QvPluginSystem
