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

/// Stores a value in full each time, see NoTracking.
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

/// The range of a field. The field keeps its own range when the stored one is disabled or has its bounds the wrong way
/// round.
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
                // This is false also for bounds that are NaN.
                isOrdered = minimum <= maximum;
            }
            if (isOrdered) {
                field.setValidRange(minimum, maximum);
            }
        }
    }
}

/// Files may hold a range for these types, too. It is read over.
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

/// Reads over a flag that stands in files of former versions. Answers whether a range follows.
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

/// For fields that have never had a range: no file holds bounds for them.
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

/// The copy of an element that a file has twice. Null for types that may be large: a small file could fill the memory
/// with copies.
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

/// The elements that are read replace the present ones. A JSON document may hold only the values: then the present
/// elements take these.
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

/// Observers are told when the whole file is read, because they may look at other content of the file.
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
    constexpr bool isArrayInPlainJson =
        std::is_same_v<T, QvMath::Matrix44T<double>> || std::is_same_v<T, QvMath::QuaternionT<double>>;
    if constexpr (isJson<Archive> && isArrayInPlainJson) {
        if (!archive.isBoostPointerTrackingEnabled()) {
            // serializeUntracked() would write an object with a member for each number.
            archive& make_nvp(name, value);
            return;
        }
    }
    if constexpr (isArrayInPlainJson || std::is_same_v<T, Qv::QvTransform> ||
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
