#pragma once

#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"
#include "archives/FieldStorage.h"
#include "archives/LoadedPointers.h"
#include "archives/SerializeCopy.h"
#include "archives/Storable.h"
#include "archives/WhenLoaded.h"

#include <concepts>
#include <memory>
#include <type_traits>

/// The stored form of the fields, field arrays and vectors of a value type, for the source file of that type.
namespace QvData {

using boost::serialization::make_nvp;

template <class Archive>
inline constexpr bool isJson =
    std::is_same_v<Archive, boost::archive::json_oarchive> || std::is_same_v<Archive, boost::archive::json_iarchive>;

/// A value in full wherever it stands: the archive does not know it again by its address.
template <class Archive, class T>
void serializeUntracked(Archive& archive, char const* name, T& value)
{
    boost::serialization::NoTracking<T> untracked(value);
    archive& make_nvp(name, untracked);
    if constexpr (Archive::is_loading::value) {
        value = untracked.value;
    }
}

/// A value or bound inside a field.
template <class Archive, class T>
void serializeMember(Archive& archive, char const* name, T& value)
{
    if constexpr (std::is_same_v<T, QvMath::Vector3T<double>>) {
        serializeUntracked(archive, name, value);
    } else {
        archive& make_nvp(name, value);
    }
}

/// The range of a field. One that is stored off, or the wrong way round, leaves the field's own as it is.
template <class Archive, class T, class Range>
void serializeRange(Archive& archive, Field<T>& field, Range& range)
{
    bool enabled = range.enabled;
    archive& make_nvp("Has_Range", enabled);
    if (enabled) {
        T minimum = range.minimum;
        T maximum = range.maximum;
        serializeMember(archive, "Minimum", minimum);
        serializeMember(archive, "Maximum", maximum);
        if constexpr (Archive::is_loading::value) {
            bool isOrdered = true;
            if constexpr (std::is_arithmetic_v<T>) {
                // False also for bounds that are no numbers.
                isOrdered = minimum <= maximum;
            }
            if (isOrdered) {
                field.setValidRange(minimum, maximum);
            }
        }
    }
}

/// Files may hold a range for these types, too: it means nothing.
template <class Archive, class T>
void serializeRange(Archive& archive, Field<T>&, NoRange&)
{
    bool enabled = false;
    archive& make_nvp("Has_Range", enabled);
    if (enabled) {
        T bound = ValueTraits<T>::defaultValue();
        archive& make_nvp("Minimum", bound);
        archive& make_nvp("Maximum", bound);
    }
}

/// Reads over a flag that former versions have. Answers whether a range follows.
template <class Archive>
bool skipFormerFlag(Archive& archive, unsigned int version)
{
    constexpr unsigned int firstVersionWithRange = 620131127;
    constexpr unsigned int firstVersionWithoutFlag = 620140717;
    if (version < firstVersionWithoutFlag) {
        bool forcesObservers = false;
        archive& make_nvp("forceObservers", forcesObservers);
    }
    return version >= firstVersionWithRange;
}

/// For fields that have never had a range: not even old files hold bounds.
template <class Archive>
void serializeNoRange(Archive& archive, unsigned int version)
{
    if (skipFormerFlag(archive, version)) {
        bool hasRange = false;
        archive& make_nvp("Has_Range", hasRange);
    }
}

template <class T>
template <class Archive>
void Field<T>::serialize(Archive& archive, unsigned int version)
{
    constexpr unsigned int lastVersionWithTrackedVectors = 620151006;
    archive& make_nvp("FieldBase", boost::serialization::base_object<FieldBase>(*this));
    if (version > lastVersionWithTrackedVectors) {
        serializeMember(archive, "value", m_value);
    } else {
        archive& make_nvp("value", m_value);
    }
    if (skipFormerFlag(archive, version)) {
        serializeRange(archive, *this, m_range);
    }
}

/// The copy of an element that a file has twice. None of what may be large: a file could fill the memory with copies.
template <class T>
T* copyRepeated(T const& element)
{
    if constexpr (!std::derived_from<T, Container>) {
        if (std::is_trivially_copyable_v<typename T::ValueType> && !element.hasInternal()) {
            return static_cast<T*>(element.clone(nullptr));
        }
    }
    return nullptr;
}

/// What is read takes the places of the elements that are there. Those of a document that has only their values stay.
template <class T>
template <class Archive>
void FieldArray<T>::serialize(Archive& archive, unsigned int)
{
    archive& make_nvp("Container", boost::serialization::base_object<Container>(*this));
    if constexpr (Archive::is_saving::value) {
        archive& make_nvp("Array", m_items);
    } else {
        QvPersistence::LoadedPointers<T> loaded(archive);
        loaded.pointers.resize(m_items.size(), nullptr);
        archive& make_nvp("Array", loaded.pointers);
        replaceElements(loaded.take(&copyRepeated<T>));
    }
}

/// Observers hear of the elements when everything is read: they may look at other things in the same file.
template <class T>
template <class Archive>
void Vector<T>::serialize(Archive& archive, unsigned int)
{
    constexpr int priority = 1000;
    archive& make_nvp("FieldBase", boost::serialization::base_object<FieldBase>(*this));
    archive& make_nvp("values", m_elements);
    if constexpr (Archive::is_loading::value) {
        QvPersistence::whenLoaded(archive, *this, priority, [this] { _notifyChanged(*this); });
    }
}

/// The value that a field has now.
template <class Archive, class T>
void serializeCurrentValue(Archive& archive, char const* name, T& value)
{
    constexpr bool isNumbersOnRequest =
        std::is_same_v<T, QvMath::Matrix44T<double>> || std::is_same_v<T, QvMath::QuaternionT<double>>;
    if constexpr (isJson<Archive> && isNumbersOnRequest) {
        if (!archive.isBoostPointerTrackingEnabled()) {
            archive& make_nvp(name, value);
            return;
        }
    }
    if constexpr (isNumbersOnRequest || std::is_same_v<T, Qv::QvTransform> ||
                  std::is_same_v<T, QvMath::Vector3T<double>>) {
        serializeUntracked(archive, name, value);
    } else {
        QvPersistence::serializeCopy(archive, name, value);
    }
}

template <class Archive, class T>
void serializeFieldValue(Archive& archive, std::string const& name, Field<T>& field)
{
    T value = Archive::is_saving::value ? T(field.getValue()) : ValueTraits<T>::defaultValue();
    serializeCurrentValue(archive, name.c_str(), value);
    if constexpr (Archive::is_loading::value) {
        field.setValue(value);
    }
}

} // namespace QvData

#define QV_INSTANTIATE_FIELD_VALUE(Type)                                                                               \
    template void QvData::serializeFieldValue(                                                                         \
        QvPersistence::BinaryOutArchive&, std::string const&, QvData::Field<Type>&);                                   \
    template void QvData::serializeFieldValue(                                                                         \
        QvPersistence::BinaryInArchive&, std::string const&, QvData::Field<Type>&);                                    \
    template void QvData::serializeFieldValue(                                                                         \
        QvPersistence::XmlOutArchive&, std::string const&, QvData::Field<Type>&);                                      \
    template void QvData::serializeFieldValue(QvPersistence::XmlInArchive&, std::string const&, QvData::Field<Type>&); \
    template void QvData::serializeFieldValue(                                                                         \
        boost::archive::json_oarchive&, std::string const&, QvData::Field<Type>&);                                     \
    template void QvData::serializeFieldValue(boost::archive::json_iarchive&, std::string const&, QvData::Field<Type>&);

#define QV_STORE_FIELDS(Type)                                                                                          \
    QV_INSTANTIATE_FIELD_VALUE(Type)                                                                                   \
    QV_STORE_FIELD_CLASSES(Type)

#define QV_STORE_FIELD_CLASSES(Type)                                                                                   \
    QV_INSTANTIATE_SERIALIZE(QvData::Field<Type>)                                                                      \
    QV_INSTANTIATE_SERIALIZE(QvData::FieldArray<QvData::Field<Type>>)                                                  \
    BOOST_CLASS_EXPORT_IMPLEMENT(QvData::Field<Type>)                                                                  \
    BOOST_CLASS_EXPORT_IMPLEMENT(QvData::FieldArray<QvData::Field<Type>>)

#define QV_STORE_VECTORS(Type)                                                                                         \
    QV_INSTANTIATE_SERIALIZE(QvData::Vector<Type>)                                                                     \
    BOOST_CLASS_EXPORT_IMPLEMENT(QvData::Vector<Type>)
