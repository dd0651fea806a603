#pragma once

#include "Qv/QvID.h"
#include "QvData/FieldFwd.h"
#include "QvData/ValueTraits.h"
#include "archives/ClassVersion.h"

#include <boost/serialization/export.hpp>
#include <boost/serialization/tracking.hpp>

#include <new>
#include <string>

/// How files hold fields. They are stored through pointers to their bases, under the names that the traits of the value
/// types have for the classes. Every source file that stores fields, also as members, has to see these declarations:
/// Storable.h includes this header.

QV_CLASS_VERSION(QvData::FieldBase, 620150922)
BOOST_CLASS_EXPORT_KEY2(QvData::Container, "QvData::Container")
BOOST_CLASS_EXPORT_KEY2(QvData::Proxy, "QvData::Proxy")
BOOST_CLASS_EXPORT_KEY2(QvData::FieldArray<QvData::Container>, "QvData_FieldArray_Container")
QV_CLASS_VERSION(QvData::DeprecatedLongField, 620170120)
BOOST_CLASS_EXPORT_KEY2(QvData::DeprecatedLongField, "QvData::Field_long_")
QV_CLASS_VERSION(QvData::DeprecatedUnsignedLongField, 620170120)
BOOST_CLASS_EXPORT_KEY2(QvData::DeprecatedUnsignedLongField, "QvData::Field_unsigned long_")

namespace boost::serialization {

template <>
struct tracking_level<QvData::FieldBase>
{
    using tag = mpl::integral_c_tag;
    using type = mpl::int_<track_always>;
    static constexpr int value = type::value;
};

template <class T>
struct version<QvData::Field<T>>
{
    using tag = mpl::integral_c_tag;
    using type = mpl::int_<620170120>;
    static constexpr int value = type::value;
};

template <class T>
struct guid_defined<QvData::Field<T>> : mpl::true_
{
};

template <class T>
struct guid_defined<QvData::FieldArray<QvData::Field<T>>> : mpl::true_
{
};

template <class T>
struct guid_defined<QvData::Vector<T>> : mpl::true_
{
};

/// Arrays are made without a name and a parent before they are read.
template <class Archive, class T>
void load_construct_data(Archive&, QvData::FieldArray<T>* array, unsigned int)
{
    new (array) QvData::FieldArray<T>(Qv::QvID(), nullptr);
}

namespace ext {

template <class T>
struct guid_impl<QvData::Field<T>>
{
    static char const* call() { return QvData::ValueTraits<T>::kFieldName; }
};

template <class T>
struct guid_impl<QvData::FieldArray<QvData::Field<T>>>
{
    static char const* call() { return QvData::ValueTraits<T>::kFieldArrayName; }
};

template <class T>
struct guid_impl<QvData::Vector<T>>
{
    static char const* call() { return QvData::ValueTraits<T>::kVectorName; }
};

} // namespace ext
} // namespace boost::serialization

namespace QvData {

/// Stores the current value of a field under a name, and nothing else of it. What is read is set as by setValue(); a
/// JSON document without that name resets the field.
template <class Archive, class T>
void serializeFieldValue(Archive& archive, std::string const& name, Field<T>& field);

/// Pointers to extensions are stored as the place of the extension in the file, and found there when the whole file has
/// been read. JSON documents also hold the id, for extensions that the file does not hold. Without a file, or without
/// that name, the field stays as it is.
template <class Archive>
void serializeFieldValue(Archive& archive, std::string const& name, Field<QvSim::QvExtension*>& field);

} // namespace QvData
