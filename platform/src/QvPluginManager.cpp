#include "QvPlatform/QvPluginManager.h"

#include "QvPlatform/Directory.h"
#include "QvPlatform/Filesystem.h"
#include "QvPlatform/Log.h"

#include <algorithm>
#include <dlfcn.h>
#include <exception>
#include <mutex>

namespace QvPluginSystem {
namespace {

constexpr char kPluginExtension[] = ".qvp";
constexpr char kEntryPoint[] = "QvPluginInitialize"; // defined by QV_PLUGIN_INITIALIZE

/// Installed plug-ins lie beside the program or, for programs of others, beside this library.
std::vector<std::string> defaultDirectories()
{
    using QvPlatform::Directory;
    std::vector<std::string> directories{Directory(Directory::kProgram).toNativePath()};
    Dl_info library{};
    if (::dladdr(reinterpret_cast<void const*>(&defaultDirectories), &library) != 0 && library.dli_fname) {
        directories.push_back(Directory(QvPlatform::File(library.dli_fname)).toNativePath());
    }
    return directories;
}

/// An empty path when no directory holds the plug-in.
std::string findFile(std::string const& name, std::vector<std::string> directories)
{
    for (std::string& directory : defaultDirectories()) {
        directories.push_back(std::move(directory));
    }
    for (std::string const& directory : directories) {
        QvPlatform::File const file = QvPlatform::Directory(directory).file(name + kPluginExtension);
        if (file.exists()) {
            return file.toNativePath();
        }
    }
    return {};
}

/// Null when the file is no plug-in that works here. What was loaded stays: its static objects may be in use.
void (*openPlugin(std::string const& path))()
{
    void* const library = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    void* const entryPoint = library ? ::dlsym(library, kEntryPoint) : nullptr;
    if (!entryPoint) {
        char const* const reason = ::dlerror();
        Qv::LogWarn("Unable to load the plug-in %s: %s\n", path.c_str(), reason ? reason : "no entry point");
    }
    return reinterpret_cast<void (*)()>(entryPoint);
}

} // namespace

QvPluginManager& QvPluginManager::instance()
{
    static auto& manager = *new QvPluginManager;
    return manager;
}

QvPluginManager::State QvPluginManager::getState(std::string const& name) const
{
    std::lock_guard const lock(m_mutex);
    auto const state = m_states.find(name);
    return state != m_states.end() ? state->second : State::Unknown;
}

void QvPluginManager::setState(std::string const& name, State state)
{
    std::lock_guard const lock(m_mutex);
    m_states[name] = state;
}

bool QvPluginManager::isLoaded(std::string const& name) const noexcept
{
    return getState(name) == State::Loaded;
}

bool QvPluginManager::load(std::string const& name) noexcept
{
    try {
        std::lock_guard const lock(m_loadingMutex);
        State const state = getState(name);
        return state != State::Unknown ? state == State::Loaded : loadOnce(name);
    } catch (...) { // Out of memory, or a log handler that throws: the plug-in is not loaded, and that is the answer.
        return false;
    }
}

bool QvPluginManager::loadOnce(std::string const& name)
{
    if (!QvPlatform::Filesystem::isPlainName(name)) {
        Qv::LogWarn("Unable to load the plug-in '%s': this is no plain name\n", name.c_str());
        return false;
    }
    std::function<void()> const entryPoint = findEntryPoint(name);
    return entryPoint && initialize(name, entryPoint);
}

std::function<void()> QvPluginManager::findEntryPoint(std::string const& name) const
{
    {
        std::lock_guard const lock(m_mutex);
        if (auto const builtIn = m_builtIn.find(name); builtIn != m_builtIn.end()) {
            return builtIn->second;
        }
    }
    std::string const path = findFile(name, getAddedPluginsSearchDirs());
    if (path.empty()) {
        Qv::LogInfo("The plug-in %s is not installed\n", name.c_str()); // Many are optional.
        return nullptr;
    }
    return openPlugin(path);
}

bool QvPluginManager::initialize(std::string const& name, std::function<void()> const& entryPoint)
{
    // Known as loaded from here on: what the plug-in registers may ask for the plug-in again.
    setState(name, State::Loaded);
    std::string reason = "unknown exception";
    try {
        entryPoint();
        return true;
    } catch (std::exception const& exception) {
        reason = exception.what();
    } catch (...) {
    }
    // Never tried again: a part of its types may be registered.
    setState(name, State::Broken);
    Qv::LogWarn("The plug-in %s failed to initialize: %s\n", name.c_str(), reason.c_str());
    return false;
}

std::vector<std::string> QvPluginManager::getAddedPluginsSearchDirs() const
{
    std::lock_guard const lock(m_mutex);
    return m_addedDirectories;
}

void QvPluginManager::addPluginSearchDir(std::string const& directory)
{
    std::lock_guard const lock(m_mutex);
    bool const known =
        std::find(m_addedDirectories.begin(), m_addedDirectories.end(), directory) != m_addedDirectories.end();
    if (!directory.empty() && !known) {
        m_addedDirectories.push_back(directory);
    }
}

void QvPluginManager::resetPluginSearchDirs()
{
    std::lock_guard const lock(m_mutex);
    m_addedDirectories.clear();
}

void QvPluginManager::addBuiltInPlugin(std::string const& name, std::function<void()> initialize)
{
    std::lock_guard const lock(m_mutex);
    m_builtIn[name] = std::move(initialize);
    m_states.erase(name);
}

} // namespace QvPluginSystem
