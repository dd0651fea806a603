#pragma once

#include "archives/SavedObjects.h"

#include <boost/archive/archive_exception.hpp>
#include <boost/archive/basic_archive.hpp>
#include <boost/archive/detail/basic_oserializer.hpp>
#include <boost/archive/detail/basic_pointer_oserializer.hpp>
#include <boost/serialization/extended_type_info.hpp>

#include <utility>

/// How output archives write objects and pointers: the bodies of SavedObjects, for the source files of the archives.
/// LoadObjects.h says what stands before an object.
namespace QvPersistence {

template <class Archive>
void SavedObjects::saveObject(Archive& archive, void const* object, Class const& serializer)
{
    using namespace boost::archive;
    if (object == m_pending.object && &serializer == m_pending.serializer) {
        serializer.save_object_data(archive, object);
        return;
    }
    std::size_t const classID = getClassID(serializer);
    ClassEntry& info = m_classes[classID];
    if (info.hasRecord && !std::exchange(info.isWritten, true)) {
        archive << class_id_optional_type(class_id_type(classID)) << tracking_type(info.isTracked)
                << version_type(serializer.version());
    }
    if (info.isTracked) {
        auto const [entry, isNew] = insertObject(object, classID);
        if (!isNew) {
            if (entry->cameWithPointer) {
                // The object was written as a member before: readers would make a second one for the pointer.
                throw archive_exception(archive_exception::pointer_conflict);
            }
            archive << object_reference_type(object_id_type(entry->number));
            return;
        }
        archive << object_id_type(entry->number);
    }
    serializer.save_object_data(archive, object);
}

template <class Archive>
void SavedObjects::savePointer(Archive& archive, void const* object, PointerClass const& pointerClass)
{
    using namespace boost::archive;
    Class const& serializer = pointerClass.get_basic_serializer();
    std::size_t const classCount = m_classes.size();
    std::size_t const classID = getClassID(serializer);
    ClassEntry& info = m_classes[classID];
    if (std::exchange(info.isWritten, true)) {
        archive << class_id_reference_type(class_id_type(classID));
    } else {
        archive << class_id_type(classID);
        // Readers know the declared class of the pointer and the classes that are registered with it. Any other class
        // is written with its name.
        if (classID == classCount && serializer.is_polymorphic()) {
            char const* const name = serializer.get_eti().get_key();
            if (!name) {
                throw archive_exception(archive_exception::unregistered_class);
            }
            archive << class_name_type(name);
        }
        if (info.hasRecord) {
            archive << tracking_type(info.isTracked) << version_type(serializer.version());
        }
    }
    if (info.isTracked) {
        auto const [entry, isNew] = insertObject(object, classID);
        if (!isNew) {
            archive << object_reference_type(object_id_type(entry->number));
            return;
        }
        entry->cameWithPointer = true;
        archive << object_id_type(entry->number);
    }
    struct Guard
    {
        ~Guard() { pending = outer; }

        Pending& pending;
        Pending const outer;
    } const guard{m_pending, std::exchange(m_pending, {object, &serializer})};
    pointerClass.save_object_ptr(archive, object);
}

} // namespace QvPersistence
