#pragma once

#include "QvPlatform/File.h"

#include <memory>
#include <string>
#include <vector>

namespace QvPlatform {

/// The path of a folder that may exist or not. A plain value. Its text ends with "/", so that a name can follow it
/// directly; an empty path stays empty.
class Directory
{
public:
    enum WellKnownDirectory
    {
        kHome = 2,
        kProgram = 4, ///< where the running program's file lies
        kTemporary = 5,
    };

    Directory() = default;
    explicit Directory(std::string const& path);
    explicit Directory(WellKnownDirectory directory);

    /// The folder that the file lies in; "./" when its path names none.
    explicit Directory(File const& file);

    /// The deepest folder that holds them all (or is the only one), null when there is none.
    static std::shared_ptr<Directory> commonRootOf(std::vector<Directory> const& directories);

    bool exists() const;

    /// The last folder of the path, without separators.
    std::string getName() const;

    Directory parent() const;
    Directory directory(std::string const& name) const;
    File file(std::string const& name) const;

    /// What lies in this folder itself, sorted by name; nothing when it cannot be read.
    std::vector<File> files() const;
    std::vector<Directory> directories() const;

    /// The text to open the folder with.
    std::string const& toNativePath() const { return m_path; }

    /// The text to store or send.
    std::string const& toUniversalPath() const { return m_path; }

    auto operator<=>(Directory const&) const = default;

private:
    std::string m_path;
};

} // namespace QvPlatform
