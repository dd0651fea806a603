/*
 * Stores filename fields as the base class part, then the text value, then whatever
 * serializeNoRange() adds, in that order.
 */
#include "FieldStorage.inl"

#include "QvData/FilenameField.h"

namespace QvData {

template <class Archive>
void Field<Qv::QvString<512>>::serialize(Archive& archive, unsigned int version)
{
    archive& make_nvp("FieldBase", boost::serialization::base_object<FieldBase>(*this));
    archive& make_nvp("value", m_value);
    serializeNoRange(archive, version);
}

} // namespace QvData

QV_STORE_FIELDS(Qv::QvString<512>)
