#include "QvPlatform/Filesystem.h"

#include <algorithm>
#include <filesystem>
#include <fnmatch.h>
#include <fstream>
#include <locale>
#include <string_view>
#include <sys/stat.h>
#include <tuple>
#include <typeinfo>
#include <unistd.h>

namespace QvPlatform::Filesystem {
namespace {

template <class Iterator>
std::vector<File> findMatches(std::string const& folder, std::string const& pattern)
{
    std::vector<File> matches;
    std::error_code error;
    Iterator entry(folder, std::filesystem::directory_options::skip_permission_denied, error);
    for (; !error && entry != Iterator(); entry.increment(error)) {
        // As in a shell, a wildcard leaves hidden files out.
        bool const isMatch = ::fnmatch(pattern.c_str(), entry->path().filename().c_str(), FNM_PERIOD) == 0;
        std::error_code missing; // Set for a link that leads nowhere.
        if (isMatch && !entry->is_directory(missing) && !missing) {
            matches.emplace_back(entry->path().string());
        }
    }
    std::sort(matches.begin(), matches.end());
    return matches;
}

/// Where the last of the links leads, also when nothing is there.
std::filesystem::path followLinks(std::filesystem::path file)
{
    constexpr int kMostLinks = 40; // The system follows no more either.
    std::error_code error;
    for (int i = 0; i < kMostLinks && std::filesystem::is_symlink(file, error); ++i) {
        file = file.parent_path() / std::filesystem::read_symlink(file, error);
    }
    return file;
}

/// Whether everything has reached the file.
bool close(std::ofstream& stream)
{
    try {
        stream.close();
        return stream.good();
    } catch (std::bad_cast const&) {
        // `write` may have set another locale. If the buffer could not be emptied for that, it has none now, and
        // throws.
        return false;
    }
}

void copyRights(std::filesystem::path const& from, std::filesystem::path const& to)
{
    constexpr uid_t kSameOwner = -1;
    constexpr gid_t kSameGroup = -1;
    struct stat rights;
    if (::stat(from.c_str(), &rights) == 0) {
        // Only the administrator may give files to others.
        std::ignore = ::chown(to.c_str(), rights.st_uid, kSameGroup);
        std::ignore = ::chown(to.c_str(), kSameOwner, rights.st_gid);
        ::chmod(to.c_str(), rights.st_mode & 07777);
    }
}

/// Refuses to replace a device by a file.
std::error_code overwrite(std::filesystem::path const& to, std::filesystem::path const& from)
{
    std::error_code error;
    if (std::filesystem::is_other(to, error)) {
        return std::make_error_code(std::errc::operation_not_supported);
    }
    std::filesystem::rename(from, to, error);
    return error;
}

} // namespace

bool create(Directory const& directory)
{
    std::error_code error;
    std::filesystem::create_directories(directory.toNativePath(), error);
    return directory.exists();
}

bool remove(Directory const& directory)
{
    std::string path = directory.toNativePath();
    while (path.size() > 1 && path.back() == '/') {
        path.pop_back(); // With a separator behind its name, a link would stand for the folder that it leads to.
    }
    std::error_code error;
    if (std::filesystem::is_regular_file(path, error)) {
        return true; // No folder has this name.
    }
    std::filesystem::remove_all(path, error);
    return !error && !directory.exists();
}

bool removeEmpty(Directory const& directory)
{
    std::error_code error;
    if (std::filesystem::is_directory(directory.toNativePath(), error)) {
        std::filesystem::remove(directory.toNativePath(), error);
    }
    return !directory.exists();
}

bool remove(File const& file)
{
    std::error_code error;
    std::filesystem::path const path = file.toNativePath();
    if (std::filesystem::is_directory(std::filesystem::symlink_status(path, error))) {
        return false;
    }
    std::filesystem::remove(path, error);
    return !error;
}

Replacement replace(File const& file, std::function<bool(std::ostream&)> const& write)
{
    std::filesystem::path const target = followLinks(file.toNativePath());
    std::string const temporary = target.string() + ".temp";
    std::ofstream stream;
    stream.imbue(std::locale::classic());
    stream.open(temporary, std::ios::binary | std::ios::trunc);
    bool const isCreated = stream.is_open();
    if (isCreated) {
        // Before anything is written: users who may not read the old file must not read the new one.
        copyRights(target, temporary);
    }
    bool const isWritten = isCreated && write(stream);
    std::error_code ignored;
    if (!close(stream) || !isWritten) {
        std::filesystem::remove(temporary, ignored);
        return {isCreated ? Replacement::kNotWritten : Replacement::kNotCreated, {}};
    }
    std::error_code const error = overwrite(target, temporary);
    if (!error) {
        return {Replacement::kDone, {}};
    }
    if (!std::filesystem::exists(target, ignored)) {
        return {Replacement::kNotRenamed, error};
    }
    std::filesystem::remove(temporary, ignored);
    return {Replacement::kNotOverwritten, error};
}

std::vector<File> glob(Directory const& directory, std::string const& pattern, bool recursive)
{
    std::string const& folder = directory.toNativePath();
    return recursive ? findMatches<std::filesystem::recursive_directory_iterator>(folder, pattern)
                     : findMatches<std::filesystem::directory_iterator>(folder, pattern);
}

bool isPlainName(std::string const& name)
{
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == std::string::npos;
}

} // namespace QvPlatform::Filesystem
