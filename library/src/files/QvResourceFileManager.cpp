#include "files/QvResourceFileManager.h"

#include "QvPlatform/Directory.h"
#include "QvPlatform/Filesystem.h"
#include "QvPlatform/Log.h"
#include "archives/FileStackHelper.h"
#include "archives/json_iarchive.h"
#include "archives/json_oarchive.h"
#include "files/QvFile.h"
#include "files/QvResourceManager.h"

#include <boost/filesystem.hpp>

#include <exception>
#include <fstream>
#include <mutex>

using boost::serialization::make_nvp;

namespace QvSim {
namespace {

/// True for a file that must not be written. Replacing it needs only rights to its folder, and would succeed.
bool isProtected(std::string const& path)
{
    return QvPlatform::File(path).exists() && !std::fstream(path, std::ios::in | std::ios::out | std::ios::binary);
}

/// Reads or writes the group through the archive, as the only content of a file.
template <class Archive, class Group>
void transfer(Archive&& archive, std::string const& path, Group& group)
{
    archive.setCurrentPath(path);
    Qv::QvSmartPtr<QvPersistence::QvFile> const file(new QvPersistence::QvFile);
    QvPersistence::FileStackHelper const inProgress(archive, file.get());
    archive& make_nvp("ResourceGroup", group);
    file->processCallbacks();
}

} // namespace

QvPlatform::Mutex& QvResourceFileManager::getLock()
{
    static QvPlatform::Mutex lock;
    return lock;
}

void QvResourceFileManager::loadFromLocations(Qv::QvArray<std::string> const& directories) const
{
    for (std::string const& name : directories) {
        QvPlatform::Directory const directory(name);
        if (!directory.exists()) {
            Qv::LogWarn("QvResourceFileManager: resources directory does not exist : %s.", name.c_str());
            continue;
        }
        for (QvPlatform::File const& file : QvPlatform::Filesystem::glob(directory, "*.qvr", true)) {
            QvResourceManager::load(file.toNativePath());
        }
    }
}

bool QvResourceFileManager::load(std::string const& filename, QvResourceGroup& group) const
{
    std::lock_guard const lock(getLock());
    if (!loadResourceGroupFile(filename, group)) {
        return false;
    }
    for (auto const& resource : group.m_resources) {
        resource->_setSourceFile(filename);
    }
    return true;
}

bool QvResourceFileManager::loadResourceGroupFile(std::string const& filename, QvResourceGroup& group) const
{
    if (filename.empty()) {
        Qv::LogWarn("QvResourceManager: no filename was given for loading.\n");
        return false;
    }
    std::string const path = boost::filesystem::system_complete(filename).string();
    std::ifstream stream(path, std::ios::binary);
    if (!stream) {
        Qv::LogWarn("QvResourceManager: cannot open '%s' for loading.\n", filename.c_str());
        return false;
    }
    if (stream.peek() == std::ifstream::traits_type::eof()) {
        return !stream.bad();
    }
    try {
        transfer(boost::archive::json_iarchive(stream, 0), path, group);
        return !stream.bad();
    } catch (std::exception const& error) {
        Qv::LogWarn("QvResourceManager: exception occurred (%s) while loading the resource file : %s.\n", error.what(),
            filename.c_str());
        return false;
    }
}

bool QvResourceFileManager::save(QvResourceGroup const& group, std::string const& filename) const
{
    std::lock_guard const lock(getLock());
    return saveResourceGroupFile(group, filename);
}

bool QvResourceFileManager::saveResourceGroupFile(QvResourceGroup const& group, std::string const& filename) const
{
    if (filename.empty()) {
        Qv::LogWarn("QvResourceManager: no filename was given for saving group %s.\n", group.getName().c_str());
        return false;
    }
    std::string const path = boost::filesystem::system_complete(filename).string();
    return !isProtected(path) && QvPlatform::Filesystem::replace(QvPlatform::File(path), [&](std::ostream& stream) {
        try {
            transfer(boost::archive::json_oarchive(stream, 0), path, group);
            return true;
        } catch (std::exception const& error) {
            Qv::LogWarn("QvResourceManager: exception occurred (%s) while saving the resource file : %s.\n",
                error.what(), filename.c_str());
            return false;
        }
    });
}

bool QvResourceFileManager::remove(std::string const& resourceName, std::string const& filename) const
{
    std::lock_guard const lock(getLock());
    QvResourceGroup group;
    if (!loadResourceGroupFile(filename, group)) {
        return false;
    }
    group.remove(group.getResource(resourceName));
    return saveResourceGroupFile(group, filename);
}

} // namespace QvSim
