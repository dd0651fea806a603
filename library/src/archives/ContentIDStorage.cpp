#include "archives/ContentIDStorage.h"

#include "Qv/PortableStream.h"
#include "Qv/QvString.h"
#include "archives/IsStored.h"
#include "archives/PathUtilities.h"
#include "archives/SerializeCopy.h"
#include "archives/Storable.h"
#include "objects/ContentRegistryLock.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/QvObject.h"

#include <sstream>

using boost::serialization::make_nvp;

namespace QvSim {
namespace {

// Files up to this version of the class hold the identifier alone.
constexpr unsigned int kLastPlainVersion = 620151200;
// In this version an empty name stands for the file itself.
constexpr unsigned int kVersionWithoutTag = 620151201;

/// What cannot be read keeps its value in `identifier`.
void parse(std::string const& text, QvContentID::Identifier& identifier)
{
    Qv::PortableStream<std::istringstream>(text) >> identifier;
}

} // namespace

template <class Archive>
void QvUuid::serialize(Archive& archive, unsigned int)
{
    std::string text = Archive::is_saving::value ? toString() : std::string();
    archive& make_nvp("Id", text);
    if constexpr (Archive::is_loading::value) {
        *this = QvUuid(text);
    }
}

template <class Archive>
void serialize(Archive& archive, QvContentID::Identifier& identifier, unsigned int)
{
    std::string text;
    if constexpr (Archive::is_saving::value) {
        std::ostringstream stream;
        stream << identifier;
        text = stream.str();
    }
    archive& make_nvp("String", text);
    if constexpr (Archive::is_loading::value) {
        parse(text, identifier);
    }
}

template <class Archive>
void QvContentID::serialize(Archive& archive, unsigned int version)
{
    std::vector<QvContentID> ancestors = getAncestors();
    std::string fileName = getFile();
    if constexpr (Archive::is_saving::value) {
        // References write a temporary copy of their id.
        QvPersistence::serializeCopy(archive, "Ancestry", ancestors);
        QvPersistence::serializeCopy(archive, "ContentID", m_identifier);
        bool const isInCurrentFile = !fileName.empty() && fileName == archive.getCurrentPath();
        Qv::QvString<512> file(isInCurrentFile ? getCurrentFileTag() : fileName);
        QvPersistence::serializeCopy(archive, "ReferencedFile", file);
    } else {
        if (version <= kLastPlainVersion) {
            std::string text;
            archive& make_nvp("ContentID", text);
            parse(text, m_identifier);
        } else {
            archive& make_nvp("Ancestry", ancestors);
            archive& make_nvp("ContentID", m_identifier);
            if (QvPersistence::isStored(archive, "ReferencedFile")) {
                Qv::QvString<512> file;
                archive& make_nvp("ReferencedFile", file);
                std::string const itself = version == kVersionWithoutTag ? "" : getCurrentFileTag();
                fileName = file.c_str() == itself ? archive.getCurrentPath() : file.c_str();
            }
        }
        m_origin = makeOrigin(std::move(fileName), std::move(ancestors));
        _computeIDsWithAncestry();
    }
}

template <class Archive>
void QvContentReference::serialize(Archive& archive, unsigned int)
{
    if constexpr (Archive::is_saving::value) {
        // A pointer out of an object file leads to the file in which the target lies, also when that is saved later.
        QvObject const* const object = archive.getCurrentObject();
        if (object && getTarget() && !isAtOrBelow(getTarget(), object)) {
            followDocument(*getTarget());
        }
    }
    // Another thread may write a captured state while content gets new ids.
    QvContentID id = [this] {
        ContentRegistryLock const lock;
        return m_id;
    }();
    archive& make_nvp("ContentID", id);
    if constexpr (Archive::is_loading::value) {
        *this = id;
    }
}

QV_INSTANTIATE_SERIALIZE(QvUuid)
QV_INSTANTIATE_SERIALIZE_FUNCTION(QvContentID::Identifier)
QV_INSTANTIATE_SERIALIZE(QvContentID)
QV_INSTANTIATE_SERIALIZE(QvContentReference)

} // namespace QvSim
