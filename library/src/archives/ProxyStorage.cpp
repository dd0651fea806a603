// How files hold proxies: by their links, which find their fields again by themselves. JSON has no form for them.
#include "FieldStorage.inl"

#include "QvData/Proxy.h"
#include "archives/ContentIDStorage.h"
#include "archives/IsStored.h"
#include "archives/WhenLoaded.h"
#include "extensions/QvExtension.h"
#include "objects/DerivedIDs.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

BOOST_CLASS_TRACKING(QvData::Link, boost::serialization::track_never)

/// A link takes at least the ids of the extension and the text of the path.
template <>
constexpr std::size_t QvPersistence::leastStoredSize<QvData::Link>()
{
    return leastStoredSize<QvSim::QvContentID>() + leastStoredSize<std::string>();
}

namespace QvData {

template <class Archive>
void Link::serialize(Archive& archive, unsigned int)
{
    archive& make_nvp("Reference", m_reference);
    std::string path = getFieldPath();
    archive& make_nvp("FieldPath", path);
    if constexpr (Archive::is_loading::value) {
        m_fieldPath = std::move(path);
        _updateField();
    }
}

/// Searches by the stored ids. The references cannot be used for that: while they wait, their ids may follow other
/// definitions.
void Proxy::findMovedExtensionsLater(QvPersistence::QvArchive& archive)
{
    std::vector<QvSim::QvContentID> ids;
    for (Link const& link : m_links) {
        ids.push_back(link.getReference().getContentID());
    }
    QvPersistence::whenLoaded(archive, *this, 0, [this, ids = std::move(ids)] {
        for (std::size_t i = 0; i < std::min<std::size_t>(ids.size(), m_links.size()); ++i) {
            bool const isFound(m_links[i].getReference().getExtension());
            if (QvSim::QvExtension* const extension = isFound ? nullptr : QvSim::findContent(ids[i])) {
                m_links[i] = Link(extension, m_links[i].getFieldPath());
            }
        }
        watchLinks();
    });
}

template <class Archive>
void Proxy::serialize(Archive& archive, unsigned int)
{
    archive& make_nvp("FieldBase", boost::serialization::base_object<FieldBase>(*this));
    int type = m_proxyDataType;
    archive& make_nvp("ProxyDataType", type);
    if constexpr (Archive::is_saving::value) {
        archive& make_nvp("Links", m_links);
    } else {
        m_proxyDataType = Types::kUnknownType;
        setProxyDataType(static_cast<Types::DataTypeEnum>(type));
        if (QvPersistence::isStored(archive, "Links")) {
            // Reads into a local array first, because reading may throw while the proxy already observes the links.
            Qv::QvArray<Link> links;
            archive& make_nvp("Links", links);
            _clearLinks();
            m_links.swap(links);
            watchLinks();
            findMovedExtensionsLater(archive);
        }
    }
}

QV_INSTANTIATE_SERIALIZE(Link)
QV_INSTANTIATE_SERIALIZE(Proxy)

} // namespace QvData

BOOST_CLASS_EXPORT_IMPLEMENT(QvData::Proxy)
