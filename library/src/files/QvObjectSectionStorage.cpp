#include "ExtensionDataStorage.h"
#include "application/ApplicationContext.h"
#include "archives/Storable.h"
#include "files/QvObjectSection.h"
#include "modules/ConfigurationsPause.h"
#include "objects/ScopeRemoveFromOwner.h"

BOOST_CLASS_EXPORT_KEY2(QvSim::QvObjectSection, "QvSim::QvObjectSection")

using boost::serialization::make_nvp;

namespace QvSim {

namespace {

/// True for an object in a running application. It stays in its owner while it is written: without it, seats and levers
/// would stop working.
bool isAtWork(QvObject const* object)
{
    return object && object->getApplicationContext().isInApplication();
}

/// The file to which the object belongs from now on. An object that is written to a stream keeps its file.
std::string fileOf(QvPersistence::QvArchive const& archive, QvObject const* object)
{
    return object && !isInFile(archive) ? object->getContentID().getFile() : archive.getCurrentPath();
}

} // namespace

template <class Archive>
void QvObjectSection::serialize(Archive& archive, unsigned int)
{
    archive& make_nvp("QvFileSection", boost::serialization::base_object<QvPersistence::QvFileSection>(*this));
    ScopeRemoveFromOwner const alone(isAtWork(m_object.get()) ? nullptr : m_object.get());
    QvContent::ConfigurationsPause const pause(m_object.get());
    if constexpr (Archive::is_saving::value) {
        m_data.filePath = fileOf(archive, m_object.get());
        m_data.reset(m_object.get());
        archive.setCurrentObject(m_object.get());
        archive& make_nvp("Object", m_data);
    } else {
        m_data.clear();
        archive& make_nvp("Object", m_data);
        takeObject();
        archive.setCurrentObject(m_object.get());
        archive.addPostProcess([this] { finishLoading(); });
    }
}

QV_INSTANTIATE_SERIALIZE(QvObjectSection)

} // namespace QvSim

BOOST_CLASS_EXPORT_IMPLEMENT(QvSim::QvObjectSection)
