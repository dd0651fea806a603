#pragma once

#include "QvPlatform/Directory.h"
#include "QvPlatform/File.h"

#include <functional>
#include <iosfwd>
#include <string>
#include <system_error>
#include <vector>

/// Changes and searches of the file system. Failures are answered, never thrown.
namespace QvPlatform::Filesystem {

/// Makes the folder and those above it that are missing. True when it exists afterwards.
bool create(Directory const& directory);

/// Removes the folder with all that it holds (of links: the link). True when it no longer exists. Never removes a file
/// of that name.
bool remove(Directory const& directory);

/// Removes the folder only if it holds nothing. True when it no longer exists.
bool removeEmpty(Directory const& directory);

/// True when the file no longer exists. Never removes a folder.
bool remove(File const& file);

/// Whether a file was replaced, and what failed otherwise.
struct Replacement
{
    enum eResult
    {
        kDone,
        kNotCreated,
        kNotWritten,
        /// The old file is still there.
        kNotOverwritten,
        /// There was no old file: the new one keeps its temporary name.
        kNotRenamed
    };

    eResult result;
    /// What the system said, for the last two results.
    std::error_code error;

    operator bool() const { return result == kDone; }
};

/// Writes a new file beside the old one, under its name with ".temp", and then renames it over the old one. A link
/// stays: the file to which it leads is replaced. Owner, group and mode stay as far as the process may set them. When
/// writing fails or `write` answers false, the old file is as it was. Numbers are written as in the C locale.
Replacement replace(File const& file, std::function<bool(std::ostream&)> const& write);

/// The files whose names match a shell pattern such as "*.qvc", sorted by path; in the folders below too if recursive.
std::vector<File> glob(Directory const& directory, std::string const& pattern, bool recursive);

/// Whether the text names an entry of a folder and can lead nowhere else. Ask it of every name that comes from a file
/// or from another process before it becomes part of a path.
bool isPlainName(std::string const& name);

} // namespace QvPlatform::Filesystem
