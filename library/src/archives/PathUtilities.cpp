#include "archives/PathUtilities.h"

#include "QvPlatform/File.h"
#include "QvPlatform/Log.h"

#include <boost/filesystem.hpp>

#include <algorithm>
#include <optional>

// Not std::filesystem: stored paths rely on "a/" having the file name ".".
namespace fs = boost::filesystem;

namespace QvSim {
namespace {

fs::path withoutFinalDot(fs::path const& path)
{
    return path.filename() == "." ? path.parent_path() : path;
}

/// The folder that relative paths start from; null when it does not exist.
std::optional<fs::path> folderOf(fs::path const& base)
{
    fs::path folder = fs::is_regular_file(base) ? base.parent_path() : base;
    if (!fs::is_directory(folder)) {
        // The base may be a file that is still to be written.
        folder = folder.parent_path();
        if (!fs::is_directory(folder)) {
            return std::nullopt;
        }
    }
    return withoutFinalDot(folder);
}

fs::path stepsBetween(fs::path const& from, fs::path const& to)
{
    auto const [left, entered] = std::mismatch(from.begin(), from.end(), to.begin(), to.end(),
        [](fs::path const& a, fs::path const& b) { return a.native() == b.native(); });
    if (left == from.end() && entered == to.end()) {
        return ".";
    }
    fs::path steps;
    std::for_each(left, from.end(), [&](fs::path const&) { steps /= ".."; });
    std::for_each(entered, to.end(), [&](fs::path const& folder) { steps /= folder; });
    return steps;
}

std::ptrdiff_t countStepsUp(fs::path const& steps)
{
    return std::count(steps.begin(), steps.end(), fs::path(".."));
}

/// The relative path from the folder to the entry. Inside the folder it follows the texts of both paths, links
/// included. A path out of the folder starts from the real folder without links, because ".." leads to the parent of
/// the real one. Links on the way to the entry stay, unless the path without them needs fewer "..".
fs::path findWay(fs::path const& folder, fs::path const& entry)
{
    fs::path const asWritten = stepsBetween(folder, entry);
    if (countStepsUp(asWritten) == 0) {
        return asWritten;
    }
    fs::path const start = fs::canonical(folder);
    fs::path const throughLinks = stepsBetween(start, entry);
    fs::path const real = stepsBetween(start, fs::weakly_canonical(entry));
    return countStepsUp(real) < countStepsUp(throughLinks) ? real : throughLinks;
}

} // namespace

std::string const& getCurrentFileTag()
{
    static auto& tag = *new std::string("*Current File*");
    return tag;
}

bool isPathAbsolute(std::string const& path)
{
    return fs::path(path).has_root_directory() || path.find(':') == 1;
}

std::string absolutePathToRelative(std::string path, std::string base)
{
    if (path == getCurrentFileTag()) {
        return path;
    }
    std::replace(path.begin(), path.end(), '\\', '/');
    std::replace(base.begin(), base.end(), '\\', '/');
    fs::path const entry(path);
    if (!entry.has_root_directory() || !fs::path(base).has_root_directory()) {
        return path;
    }
    std::optional<fs::path> const folder = folderOf(base);
    if (!folder || folder->root_name() != entry.root_name()) {
        Qv::LogWarn("QvSim::absolutePathToRelative: cannot find a relative path from '%s' to '%s'.\n", path.c_str(),
            base.c_str());
        return path;
    }
    if (fs::is_directory(entry)) {
        return findWay(*folder, entry).string();
    }
    return (findWay(*folder, withoutFinalDot(entry.parent_path())) / entry.filename()).string();
}

std::string relativePathToAbsolute(std::string path, std::string base)
{
    if (path.empty() || path == getCurrentFileTag()) {
        return path;
    }
    fs::path full(path);
    if (!isPathAbsolute(path)) {
        fs::path const origin = fs::absolute(base);
        full = (fs::exists(origin) && !fs::is_directory(origin) ? origin.parent_path() : origin) / path;
    }
    if (fs::exists(full)) {
        return fs::canonical(full).string();
    }
    fs::path const missing(QvPlatform::File(full.string()).toNativePath());
    fs::path const folder = missing.parent_path();
    return (fs::exists(folder) ? fs::canonical(folder) / missing.filename() : missing).string();
}

std::string makeFullPath(std::string const& fileName)
{
    try {
        return relativePathToAbsolute(fileName, ".");
    } catch (fs::filesystem_error const&) {
        return fs::system_complete(fileName).string();
    }
}

} // namespace QvSim
