#pragma once

#include <string>

/// File names in files: stored relative to the file that holds them, so that a folder of content can be moved or copied
/// as a whole, and made full paths again when that file is read.
///
/// `base` is the file that is written or read, which need not exist, or a folder. Any thread may call. Errors of the
/// file system other than a missing entry, such as a folder without rights, are thrown as exceptions of Boost
/// Filesystem.
namespace QvSim {

/// "*Current File*" stands inside a file for that file itself. It is no path: both conversions answer it unchanged.
std::string const& getCurrentFileTag();

/// True for "/data/x" and also for paths with a drive, "D:/data/x" and "D:x".
bool isPathAbsolute(std::string const& path);

/// The path as seen from the folder of the base, with "/" between folders. A path that has no such form, because it is
/// relative already, on a drive or far from any folder that exists, comes back as it is.
std::string absolutePathToRelative(std::string path, std::string base);

/// The full path of the entry that a stored path names, without links, "." and ".." in it. For a missing entry the same
/// holds for its folder, if that exists, so that a file has the same name before and after it is first written.
std::string relativePathToAbsolute(std::string path, std::string base);

/// The same from the working folder, for a file that is to be opened. Does not throw for a path that the file system
/// refuses: opening the file will show the error.
std::string makeFullPath(std::string const& fileName);

} // namespace QvSim
