/*
 * Stores just the Qv::QvBase part of a section; a derived section such as QvObjectSection stores
 * this first, then its own data.
 */
#include "archives/Storable.h"
#include "files/QvFileSection.h"

namespace QvPersistence {

template <class Archive>
void QvFileSection::serialize(Archive& archive, unsigned int)
{
    archive& boost::serialization::make_nvp("Qv__QvBase", boost::serialization::base_object<Qv::QvBase>(*this));
}

QV_INSTANTIATE_SERIALIZE(QvFileSection)

} // namespace QvPersistence
