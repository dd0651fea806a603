/*
 * Handles folder paths as text and asks the file system only to test for existence and to list
 * entries. The constructors bring each path into one form, with "/" between folders and at the
 * end, and the other methods rely on this when they append a name or cut one off. Links and ".."
 * are not resolved, so two spellings of one folder compare as different.
 */
#include "QvPlatform/Directory.h"

#include "QvPlatform/Process.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <pwd.h>
#include <unistd.h>

namespace QvPlatform {
namespace {

// An unset or empty HOME falls back to the user database, and a user without an entry there gets
// the root.
std::string homePath()
{
    if (char const* home = std::getenv("HOME"); home && *home) {
        return home;
    }
    passwd const* user = ::getpwuid(::getuid());
    return user ? user->pw_dir : "/";
}

std::string temporaryPath()
{
    char const* folder = std::getenv("TMPDIR");
    return folder && *folder ? folder : "/tmp";
}

std::string pathOf(Directory::WellKnownDirectory directory)
{
    switch (directory) {
    case Directory::kHome:
        return homePath();
    case Directory::kProgram:
        return Directory(File(QvSim::Process::getProcessFileName())).toNativePath();
    case Directory::kTemporary:
        return temporaryPath();
    }
    return {};
}

std::string folderOf(File const& file)
{
    std::string const& path = file.toNativePath();
    std::size_t const end = path.rfind('/');
    if (end == std::string::npos) {
        return path.empty() ? "" : "./";
    }
    return path.substr(0, end + 1);
}

/// Where the last folder's name begins and ends in a path that ends with separators.
std::pair<std::size_t, std::size_t> findLastName(std::string const& path)
{
    // For "/data/rooms/" the end is 11 and the separator 5, which gives 6 and 11, the bounds of
    // "rooms". For "/" and for an empty path both are 0, an empty name.
    std::size_t const end = path.find_last_not_of('/') + 1; // 0 when there is none
    std::size_t const separator = end == 0 ? std::string::npos : path.rfind('/', end - 1);
    return {separator == std::string::npos ? 0 : separator + 1, end};
}

std::string join(std::string const& folder, std::string const& name)
{
    // An absolute name replaces the folder instead of being appended to it.
    return name.starts_with('/') ? name : folder + name;
}

template <class Path>
std::vector<Path> listEntries(std::string const& folder, bool directories)
{
    std::vector<Path> entries;
    std::error_code error;
    std::filesystem::directory_iterator entry(folder, error);
    // The overloads with an error code keep failures from throwing; an error on the way ends the
    // loop, and the entries found so far are returned.
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
        std::error_code missing; // Set for a link that leads nowhere.
        bool const isDirectory = entry->is_directory(missing);
        if (!missing && isDirectory == directories) {
            entries.emplace_back(entry->path().string());
        }
    }
    // The system lists entries in no particular order.
    std::sort(entries.begin(), entries.end());
    return entries;
}

} // namespace

Directory::Directory(std::string const& path)
    : m_path(path)
{
    std::replace(m_path.begin(), m_path.end(), '\\', '/');
    // An empty path must not get the separator, which would turn it into the root.
    if (!m_path.empty() && m_path.back() != '/') {
        m_path += '/';
    }
}

Directory::Directory(WellKnownDirectory directory)
    : Directory(pathOf(directory))
{
}

Directory::Directory(File const& file)
    : Directory(folderOf(file))
{
}

std::shared_ptr<Directory> Directory::commonRootOf(std::vector<Directory> const& directories)
{
    if (directories.empty()) {
        return nullptr;
    }
    std::string root = directories.front().m_path;
    for (Directory const& directory : directories) {
        // From "/a/room1/" and "/a/room2/" the common text is "/a/room", which the last step cuts
        // back to "/a/".
        auto const differ = std::mismatch(root.begin(), root.end(), directory.m_path.begin(), directory.m_path.end());
        root.erase(differ.first, root.end());
        root.erase(root.rfind('/') + 1); // Whole names only; nothing is left when there is no separator.
    }
    return root.empty() ? nullptr : std::make_shared<Directory>(root);
}

bool Directory::exists() const
{
    std::error_code error;
    return std::filesystem::is_directory(m_path, error);
}

std::string Directory::getName() const
{
    auto const [begin, end] = findLastName(m_path);
    return m_path.substr(begin, end - begin);
}

Directory Directory::parent() const
{
    auto const [begin, end] = findLastName(m_path);
    std::string const name = m_path.substr(begin, end - begin);
    if (name.empty()) {
        return *this; // Neither the root nor an empty path has a parent.
    }
    if (name == "." || name == "..") {
        // Cutting off ".." would lead down instead of up, so the parent of "../" becomes "../../".
        return Directory(m_path + "..");
    }
    // A relative path of one folder, such as "rooms/", has the current folder as its parent, while
    // "/rooms/" gives "/".
    return Directory(begin == 0 ? "./" : m_path.substr(0, begin));
}

Directory Directory::directory(std::string const& name) const
{
    return Directory(join(m_path, name));
}

File Directory::file(std::string const& name) const
{
    return File(join(m_path, name));
}

std::vector<File> Directory::files() const
{
    return listEntries<File>(m_path, false);
}

std::vector<Directory> Directory::directories() const
{
    return listEntries<Directory>(m_path, true);
}

} // namespace QvPlatform
