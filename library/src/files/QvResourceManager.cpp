#include "files/QvResourceManager.h"

#include "QvPlatform/Directory.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Mutex.h"
#include "files/QvResourceFileManager.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace QvSim {
namespace {

/// The directories' lock may be held while files are loaded, and the groups' lock taken meanwhile; never the other way
/// round.
struct Resources
{
    Resources() { addDefaultDirectory(); }

    void addDefaultDirectory()
    {
        addDirectory(
            QvPlatform::Directory(QvPlatform::Directory::kProgram).parent().directory("resources").toNativePath());
    }

    bool addDirectory(std::string const& directory)
    {
        bool const isNew = std::find(directories.begin(), directories.end(), directory) == directories.end();
        if (isNew) {
            directories.push_back(directory);
        }
        return isNew;
    }

    /// To be called under directoriesLock.
    void loadOnFirstUse()
    {
        if (!std::exchange(isLoaded, true)) {
            files.loadFromLocations(Qv::QvArray<std::string>(directories));
        }
    }

    Qv::QvArray<std::string> directories;
    std::vector<std::unique_ptr<QvResourceGroup>> groups;
    QvResourceFileManager files;
    QvPlatform::Mutex groupsLock;
    QvPlatform::Mutex directoriesLock;
    /// True when the files of the directories have been loaded.
    bool isLoaded = false;
};

Resources& resources()
{
    static auto& resources = *new Resources;
    return resources;
}

/// Puts the resource into the file, unless the file exists and holds another group than the named one.
bool saveToFile(QvResource const& resource, std::string const* groupName, std::string const& filename)
{
    QvResourceFileManager const& files = resources().files;
    std::lock_guard const lock(QvResourceFileManager::getLock());
    QvResourceGroup group(groupName ? *groupName : "");
    if (QvPlatform::File(filename).exists() && !files.load(filename, group)) {
        return false;
    }
    if (groupName && group.getName() != *groupName) {
        Qv::LogWarn("QvResourceManager::save: Can't save resource %s of group %s into a file that already contains a "
                    "different group %s. filename is %s\n",
            resource.getName().c_str(), groupName->c_str(), group.getName().c_str(), filename.c_str());
        return false;
    }
    group._replace(resource);
    return files.save(group, filename);
}

} // namespace

QvResourceGroup* QvResourceManager::getResourceGroup(std::string const& name)
{
    {
        std::lock_guard const lock(resources().directoriesLock);
        resources().loadOnFirstUse();
    }
    return _get(name);
}

QvResourceGroup* QvResourceManager::_get(std::string const& name)
{
    auto& groups = resources().groups;
    std::lock_guard const lock(resources().groupsLock);
    auto found =
        std::find_if(groups.begin(), groups.end(), [&](auto const& group) { return group->getName() == name; });
    if (found == groups.end()) {
        found = groups.insert(found, std::make_unique<QvResourceGroup>(name));
    }
    return found->get();
}

bool QvResourceManager::load(std::string const& filename)
{
    Qv::LogTrace("QvResourceManager: loading '%s'.\n", filename.c_str());
    QvResourceGroup group;
    if (!load(filename, group)) {
        return false;
    }
    _get(group.getName())->_merge(std::move(group));
    return true;
}

bool QvResourceManager::load(std::string const& filename, QvResourceGroup& group)
{
    return resources().files.load(filename, group);
}

bool QvResourceManager::save(QvResource const& resource, std::string const& groupName, std::string const& filename)
{
    std::string const target = filename.empty() ? resource.getSourceFilename() : filename;
    if (target.empty()) {
        Qv::LogWarn("QvResourceManager: cannot update resource %s of type %s which is not associated to a filename.\n",
            resource.getName().c_str(), resource.getType().c_str());
        return false;
    }
    if (!saveToFile(resource, &groupName, target)) {
        return false;
    }
    _get(groupName)->_replace(resource, target);
    return true;
}

bool QvResourceManager::saveNoGroupname(QvResource const& resource, std::string const& filename)
{
    if (filename.empty()) {
        Qv::LogWarn(
            "QvResourceManager: cannot save resource %s. Specified filename is empty.\n", resource.getName().c_str());
        return false;
    }
    return saveToFile(resource, nullptr, filename);
}

bool QvResourceManager::remove(QvResource const& resource, std::string const& groupName)
{
    QvResourceGroup* const group = _get(groupName);
    // A copy, because another thread may load the resource again, which destroys the present one.
    QvResourceGroup const copy(*group);
    QvResource const* const found = copy.getResource(resource.getName());
    if (!found || !resources().files.remove(found->getName(), found->getSourceFilename())) {
        return false;
    }
    group->remove(group->getResource(found->getName()));
    return true;
}

bool QvResourceManager::remove(std::string const& resourceName, std::string const& filename)
{
    std::lock_guard const lock(QvResourceFileManager::getLock());
    QvResourceGroup group;
    return load(filename, group) && group.getResource(resourceName) && resources().files.remove(resourceName, filename);
}

bool QvResourceManager::addResourceSearchDir(std::string const& directory)
{
    bool isNew = false;
    {
        std::lock_guard const lock(resources().directoriesLock);
        resources().loadOnFirstUse();
        isNew = resources().addDirectory(directory);
    }
    resources().files.loadFromLocations({directory});
    return isNew;
}

bool QvResourceManager::removeResourceSearchDir(std::string const& directory)
{
    std::lock_guard const lock(resources().directoriesLock);
    return resources().directories.eraseOnce(directory);
}

void QvResourceManager::resetResourceSearchDirs()
{
    std::lock_guard const lock(resources().directoriesLock);
    resources().directories.clear();
    resources().addDefaultDirectory();
    resources().isLoaded = false;
}

Qv::QvArray<std::string> QvResourceManager::getResourceSearchDirs()
{
    std::lock_guard const lock(resources().directoriesLock);
    return resources().directories;
}

void QvResourceManager::clear()
{
    {
        std::vector<std::unique_ptr<QvResourceGroup>> removed;
        std::lock_guard const lock(resources().groupsLock);
        resources().groups.swap(removed);
    }
    resetResourceSearchDirs();
}

} // namespace QvSim
