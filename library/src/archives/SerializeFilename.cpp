#include "archives/SerializeFilename.h"

#include "archives/PathUtilities.h"
#include "archives/Storable.h"

#include <boost/filesystem.hpp>

namespace QvPersistence {
namespace {

/// Answers the path unchanged when the file system refuses to look at it, such as one below a folder without rights: an
/// exception would lose the content that mentions the path.
std::string convert(
    std::string (*conversion)(std::string, std::string), std::string const& path, std::string const& base)
{
    try {
        return conversion(path, base);
    } catch (boost::filesystem::filesystem_error const&) {
        return path;
    }
}

std::string toStored(std::string const& path, std::string const& base)
{
    return convert(QvSim::absolutePathToRelative, path, base);
}

/// Content can also be read from memory, so `file` need not exist. The stored names are relative to its folder.
std::string toFullPath(std::string const& stored, std::string const& file)
{
    boost::system::error_code error;
    std::string const base =
        boost::filesystem::exists(file, error) ? file : boost::filesystem::path(file).parent_path().string();
    std::string const path = convert(QvSim::relativePathToAbsolute, stored, base);
    return QvSim::isPathAbsolute(stored) && !boost::filesystem::exists(path, error) ? stored : path;
}

/// Converts each name once per archive: content names the same files many times, and most of the time would go into
/// looking at the file system.
template <class Convert>
std::string const& convertOnce(QvArchive& archive, std::string const& filename, Convert const& conversion)
{
    auto const [entry, isNew] = archive.getConvertedFilenames().try_emplace(filename);
    if (isNew) {
        entry->second = conversion(filename, archive.getCurrentPath());
    }
    return entry->second;
}

} // namespace

template <class Archive>
void serializeFilename(Archive& archive, std::string& path, char const* name)
{
    std::string stored;
    if constexpr (Archive::is_saving::value) {
        stored = convertOnce(archive, path, toStored);
    }
    archive& boost::serialization::make_nvp(name, stored);
    if constexpr (Archive::is_loading::value) {
        path = convertOnce(archive, stored, toFullPath);
    }
}

template void serializeFilename(BinaryOutArchive&, std::string&, char const*);
template void serializeFilename(BinaryInArchive&, std::string&, char const*);
template void serializeFilename(XmlOutArchive&, std::string&, char const*);
template void serializeFilename(XmlInArchive&, std::string&, char const*);
template void serializeFilename(boost::archive::json_oarchive&, std::string&, char const*);
template void serializeFilename(boost::archive::json_iarchive&, std::string&, char const*);

} // namespace QvPersistence
