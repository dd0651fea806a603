#pragma once

#include "Qv/QvArray.h"
#include "QvPlatform/Mutex.h"
#include "files/QvResourceGroup.h"

#include <string>

namespace QvSim {

/// Reads and writes resource files, JSON documents with one group each, for the resource manager. Any thread may call:
/// one file operation runs at a time. On failure the operations answer false, most after a warning.
class QvResourceFileManager
{
public:
    /// Gives the resource manager every file in the folders that ends with ".qvr".
    void loadFromLocations(Qv::QvArray<std::string> const& directories) const;

    /// Adds the resources of the file to the group, which gets the name of the group in the file. No other thread may
    /// use the group meanwhile. After a failure it has the resources that it had.
    bool load(std::string const& filename, QvResourceGroup& group) const;
    /// Replaces the file only when everything is written.
    bool save(QvResourceGroup const& group, std::string const& filename) const;
    /// Takes the first resource of that name out of the file; true also when there is none.
    bool remove(std::string const& resourceName, std::string const& filename) const;

    /// To be held from reading a file until writing it again: otherwise resources that other threads save there
    /// meanwhile are lost.
    static QvPlatform::Mutex& getLock();

private:
    bool loadResourceGroupFile(std::string const& filename, QvResourceGroup& group) const;
    bool saveResourceGroupFile(QvResourceGroup const& group, std::string const& filename) const;
};

} // namespace QvSim
