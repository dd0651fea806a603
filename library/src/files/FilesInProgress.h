#pragma once

#include <string>

namespace QvSim {

/// The object files that this thread is reading, each because the one before it names it as a definition. Without this
/// record, files that name each other would be read without end.
class FilesInProgress
{
public:
    /// A file is in progress as long as this lives.
    class Entry
    {
    public:
        explicit Entry(std::string const& path);
        Entry(Entry const&) = delete;
        Entry& operator=(Entry const&) = delete;
        ~Entry();
    };

    FilesInProgress() = delete;

    /// Whether a definition can be read from the file now. Otherwise a warning tells why not.
    static bool canBegin(std::string const& path);
};

} // namespace QvSim
