#pragma once

#include "archives/ArrayStorage.h"
#include "archives/BinaryInArchive.h"
#include "archives/BinaryOutArchive.h"
#include "archives/ClassVersion.h"
#include "archives/DiscardExtension.h"
#include "archives/FieldStorage.h"
#include "archives/NoTracking.h"
#include "archives/ValueStorage.h"
#include "archives/XmlInArchive.h"
#include "archives/XmlOutArchive.h"
#include "archives/json_iarchive.h"
#include "archives/json_oarchive.h"

#include <boost/archive/detail/register_archive.hpp>
#include <boost/serialization/base_object.hpp>
#include <boost/serialization/export.hpp>
#include <boost/serialization/nvp.hpp>
#include <boost/serialization/string.hpp>
#include <boost/serialization/tracking.hpp>

/// How a class is made storable:
///
/// 1. Its header declares the public member `template <class Archive> void serialize(Archive&, unsigned int version);`
///    and includes nothing from here.
/// 2. `<Class>Storage.cpp` includes this header, defines the member for writing and reading, and ends with
///    QV_INSTANTIATE_SERIALIZE(Class). It stands in the room of the class, or in the room archives if that comes later.
/// 3. A class whose objects are stored through pointers to a base has a name in files for good:
///    BOOST_CLASS_EXPORT_KEY2(Class, "name"), and below it BOOST_CLASS_EXPORT_IMPLEMENT(Class).
/// 4. That name, QV_CLASS_VERSION and BOOST_CLASS_TRACKING must be seen by every source file that stores such objects,
///    as a member or a base too: they stand in `<Class>Storage.h` when there is more than one.
///
/// A serialize function may read a damaged or hostile file. The archives refuse wrong numbers of classes, objects and
/// elements. The function has to check the values, and to own what it reads through pointers (see LoadedPointers).
BOOST_SERIALIZATION_REGISTER_ARCHIVE(QvPersistence::BinaryOutArchive)
BOOST_SERIALIZATION_REGISTER_ARCHIVE(QvPersistence::BinaryInArchive)
BOOST_SERIALIZATION_REGISTER_ARCHIVE(QvPersistence::XmlOutArchive)
BOOST_SERIALIZATION_REGISTER_ARCHIVE(QvPersistence::XmlInArchive)
BOOST_SERIALIZATION_REGISTER_ARCHIVE(boost::archive::json_oarchive)
BOOST_SERIALIZATION_REGISTER_ARCHIVE(boost::archive::json_iarchive)

#define QV_INSTANTIATE_SERIALIZE(Class)                                                                                \
    template void Class::serialize(QvPersistence::BinaryOutArchive&, unsigned int);                                    \
    template void Class::serialize(QvPersistence::BinaryInArchive&, unsigned int);                                     \
    template void Class::serialize(QvPersistence::XmlOutArchive&, unsigned int);                                       \
    template void Class::serialize(QvPersistence::XmlInArchive&, unsigned int);                                        \
    template void Class::serialize(boost::archive::json_oarchive&, unsigned int);                                      \
    template void Class::serialize(boost::archive::json_iarchive&, unsigned int);

/// The same for a class whose serialize function stands beside it, in the namespace of that function.
#define QV_INSTANTIATE_SERIALIZE_FUNCTION(Class)                                                                       \
    template void serialize(QvPersistence::BinaryOutArchive&, Class&, unsigned int);                                   \
    template void serialize(QvPersistence::BinaryInArchive&, Class&, unsigned int);                                    \
    template void serialize(QvPersistence::XmlOutArchive&, Class&, unsigned int);                                      \
    template void serialize(QvPersistence::XmlInArchive&, Class&, unsigned int);                                       \
    template void serialize(boost::archive::json_oarchive&, Class&, unsigned int);                                     \
    template void serialize(boost::archive::json_iarchive&, Class&, unsigned int);
