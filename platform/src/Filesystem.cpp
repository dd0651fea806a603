#include "QvPlatform/Filesystem.h"

#include <algorithm>
#include <filesystem>
#include <fnmatch.h>
#include <fstream>
#include <string_view>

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
        std::error_code missing; // The end of a link that leads nowhere.
        if (isMatch && !entry->is_directory(missing) && !missing) {
            matches.emplace_back(entry->path().string());
        }
    }
    std::sort(matches.begin(), matches.end());
    return matches;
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

bool replace(File const& file, std::function<bool(std::ostream&)> const& write)
{
    std::string const temporary = file.toNativePath() + ".temp";
    std::ofstream stream(temporary, std::ios::binary | std::ios::trunc);
    bool const isWritten = stream && write(stream);
    stream.close();
    std::error_code error;
    if (isWritten && stream) {
        std::filesystem::rename(temporary, file.toNativePath(), error);
        if (!error) {
            return true;
        }
    }
    std::filesystem::remove(temporary, error);
    return false;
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
