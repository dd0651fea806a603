/// How files hold resources and their groups.

#include "archives/Storable.h"
#include "files/QvFile.h"
#include "files/QvResourceGroup.h"

#include <memory>

using boost::serialization::make_nvp;

/// A resource takes at least the lengths of two texts.
template <>
constexpr std::size_t QvPersistence::leastStoredSize<QvSim::QvResource>()
{
    return 2 * sizeof(unsigned long);
}

BOOST_CLASS_TRACKING(QvSim::QvResource, boost::serialization::track_never)
BOOST_CLASS_TRACKING(QvSim::QvResourceGroup, boost::serialization::track_never)

namespace QvSim {

template <class Archive>
void QvResource::serialize(Archive& archive, unsigned int)
{
    archive& make_nvp("Type", m_type);
    archive& make_nvp("Name", m_name);
    archive& make_nvp("ResourceData", m_data);
}

template <class Archive>
void QvResourceGroup::serialize(Archive& archive, unsigned int)
{
    constexpr int kFill = 650;
    constexpr int kRelease = 651;

    archive& make_nvp("Name", m_name);
    // Kept until the whole file is done: archives recognise objects by their addresses, and the values of some fields
    // are complete only then.
    auto const resources = std::make_shared<Qv::QvArray<QvResource>>();
    if constexpr (Archive::is_saving::value) {
        resources->reserve(m_resources.size());
        for (auto const& resource : m_resources) {
            resources->push_back(*resource);
        }
    }
    archive& make_nvp("Resources", *resources);
    if constexpr (Archive::is_loading::value) {
        archive.getCurrentFile()->addPostProcess(
            [this, resources] {
                for (QvResource const& resource : *resources) {
                    m_resources.push_back(std::make_unique<QvResource>(resource));
                }
            },
            kFill);
    } else {
        archive.getCurrentFile()->addPostProcess([resources] {}, kRelease);
    }
}

QV_INSTANTIATE_SERIALIZE(QvResource)
QV_INSTANTIATE_SERIALIZE(QvResourceGroup)

} // namespace QvSim
