#include "FieldStorage.inl"

#include "QvData/FilenameField.h"

namespace QvData {

/// File names have never had a range: not even old files hold bounds.
template <class Archive>
void Field<Qv::QvString<512>>::serialize(Archive& archive, unsigned int version)
{
    archive& make_nvp("FieldBase", boost::serialization::base_object<FieldBase>(*this));
    archive& make_nvp("value", m_value);
    if (skipFormerFlag(archive, version)) {
        bool hasRange = false;
        archive& make_nvp("Has_Range", hasRange);
    }
}

} // namespace QvData

QV_STORE_FIELDS(Qv::QvString<512>)
