#pragma once

#include <string>

namespace QvPersistence {

/// What an implementation offers that reads and writes a data file of its own.
class ILoadSave
{
public:
    virtual ~ILoadSave() = default;

    /// True when the file was read.
    virtual bool load(std::string const& fileName) = 0;
    /// True when the file was written, in the form of this release.
    virtual bool save(std::string const& fileName) = 0;
};

} // namespace QvPersistence
