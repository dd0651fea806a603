#pragma once

#include "Qv/QvArray.h"
#include "files/QvResourceGroup.h"

#include <string>

namespace QvSim {

/// The resources of the process. They come from the files in the search directories, each merged into the group that it
/// names; that happens when a group is first asked for. Where names meet, the file that is loaded last wins.
///
/// Any thread may call. Groups stay until clear(). On failure the operations answer false, most after a warning, and
/// change nothing.
class QvResourceManager
{
public:
    QvResourceManager() = delete;

    /// Never null: a group of an unknown name is made, empty.
    static QvResourceGroup* getResourceGroup(std::string const& name);
    /// The same without loading any files.
    static QvResourceGroup* _get(std::string const& name);

    static bool load(std::string const& filename);
    /// Does not change the manager's groups.
    static bool load(std::string const& filename, QvResourceGroup& group);

    /// Puts the resource into the file beside those that are there, and into the group. Without a file name it goes to
    /// the file that it came from. A file that holds another group is refused.
    static bool save(QvResource const& resource, std::string const& groupName, std::string const& filename);
    /// Puts the resource into the file only, whatever group that holds.
    static bool saveNoGroupname(QvResource const& resource, std::string const& filename);
    /// Takes the resource of the same name out of the group and out of the file that it came from.
    static bool remove(QvResource const& resource, std::string const& groupName);
    /// Takes the resource out of the file only.
    static bool remove(std::string const& resourceName, std::string const& filename);

    /// Loads the files of the folder in any case. False when it was in the list.
    static bool addResourceSearchDir(std::string const& directory);
    /// Resources that were loaded from the folder stay.
    static bool removeResourceSearchDir(std::string const& directory);
    /// Removes all folders but the default one: "resources" beside that of the program.
    static void resetResourceSearchDirs();
    static Qv::QvArray<std::string> getResourceSearchDirs();

    /// Deletes all groups and resets the search directories.
    static void clear();
};

} // namespace QvSim
