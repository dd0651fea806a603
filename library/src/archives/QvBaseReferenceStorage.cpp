/*
 * Stores a base reference as its path alone.
 */
#include "Qv/QvBaseReference.h"
#include "archives/Storable.h"

#include <boost/serialization/string.hpp>

namespace Qv {

template <class Archive>
void QvBaseReference::serialize(Archive& archive, unsigned int)
{
    archive& boost::serialization::make_nvp("Path", m_path);
    if constexpr (Archive::is_loading::value) {
        // Both pointers may belong to the path held before loading, so they are cleared.
        m_base = nullptr;
        m_root = nullptr;
    }
}

QV_INSTANTIATE_SERIALIZE(QvBaseReference)

} // namespace Qv
