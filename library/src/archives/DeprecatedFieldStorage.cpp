/*
 * Stores the deprecated integer fields: base part, value, then an optional range. One function
 * reads and writes, so the order of its steps is the order in the file.
 */
#include "FieldStorage.inl"

#include "QvData/DeprecatedField.h"

namespace QvData {

/// Files hold 64 bits of each number; the field keeps the low 32 of them.
template <class T, class U, int D>
template <class Archive>
void DeprecatedField<T, U, D>::serialize(Archive& archive, unsigned int version)
{
    auto const serializeNumber = [&archive](char const* name, U number) {
        T stored = Archive::is_saving::value ? static_cast<T>(number) : 0;
        archive& make_nvp(name, stored);
        return static_cast<U>(stored);
    };
    archive& make_nvp("FieldBase", boost::serialization::base_object<FieldBase>(*this));
    m_value = serializeNumber("value", m_value);
    if (!skipFormerFlag(archive, version)) {
        return;
    }
    // When loading, the file's answer replaces this one; if it is false, m_range stays as it was.
    bool hasRange = m_range.enabled;
    archive& make_nvp("Has_Range", hasRange);
    if (hasRange) {
        U const minimum = serializeNumber("Minimum", m_range.minimum);
        U const maximum = serializeNumber("Maximum", m_range.maximum);
        if constexpr (Archive::is_loading::value) {
            setValidRange(minimum, maximum);
        }
    }
}

QV_INSTANTIATE_SERIALIZE(DeprecatedLongField)
QV_INSTANTIATE_SERIALIZE(DeprecatedUnsignedLongField)

} // namespace QvData

// The export registers each class for storage through base pointers, and has to stand outside any
// namespace.
BOOST_CLASS_EXPORT_IMPLEMENT(QvData::DeprecatedLongField)
BOOST_CLASS_EXPORT_IMPLEMENT(QvData::DeprecatedUnsignedLongField)
