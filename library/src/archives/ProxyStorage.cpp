// How files hold proxies: by their links, which find their fields again by themselves. JSON has no form for them.
#include "FieldStorage.inl"

#include "QvData/Proxy.h"
#include "archives/ContentIDStorage.h"
#include "archives/IsStored.h"
#include "archives/WhenLoaded.h"
#include "extensions/QvExtension.h"
#include "objects/DerivedIDs.h"

#include <string>

BOOST_CLASS_TRACKING(QvData::Link, boost::serialization::track_never)

/// The ids of the extension and the text of the path at least.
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
    archive& make_nvp("FieldPath", m_fieldPath);
    if constexpr (Archive::is_loading::value) {
        _updateField();
    }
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
            // The proxy watches no link whose reading may fail.
            Qv::QvArray<Link> links;
            archive& make_nvp("Links", links);
            _clearLinks();
            m_links.swap(links);
            watchLinks();
            QvPersistence::whenLoaded(archive, *this, 0, [this] {
                for (Link& link : m_links) {
                    QvSim::QvContentReference const& reference = link.getReference();
                    QvSim::QvExtension* const found =
                        reference.getExtension() ? nullptr : QvSim::findInInstance(reference.getContentID());
                    if (found) {
                        link = Link(found, std::string(link.getFieldPath()));
                    }
                }
                watchLinks();
            });
        }
    }
}

QV_INSTANTIATE_SERIALIZE(Link)
QV_INSTANTIATE_SERIALIZE(Proxy)

} // namespace QvData

BOOST_CLASS_EXPORT_IMPLEMENT(QvData::Proxy)
