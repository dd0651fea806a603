#pragma once

#include "NestedObject.h"
#include "archives/LoadedObjects.h"

#include <boost/archive/archive_exception.hpp>
#include <boost/archive/detail/basic_iarchive.hpp>
#include <boost/archive/detail/basic_iserializer.hpp>
#include <boost/archive/detail/basic_pointer_iserializer.hpp>
#include <boost/serialization/extended_type_info.hpp>

#include <new>
#include <utility>

/// How input archives read objects and pointers: the bodies of LoadedObjects, for the source files of the archives.
///
/// An object begins with the record of its class, where that is new, and with its own number, if its class is tracked;
/// a pointer names its class before that. Writers number classes and objects in the order in which they meet them.
namespace QvPersistence {

[[noreturn]] inline void refuse(boost::archive::archive_exception::exception_code code, char const* detail = nullptr)
{
    throw boost::archive::archive_exception(code, detail);
}

template <class Archive>
void LoadedObjects::loadObject(Archive& archive, void* object, Class const& serializer)
{
    bool const isPending = startPending(object, serializer);
    NestedObject const deeper(m_depth);
    if (isPending) {
        serializer.load_object_data(archive, object, m_classes[m_pending.classID].version);
        return;
    }
    std::size_t const classID = getClassID(serializer);
    ClassEntry const& info = loadClass(archive, classID);
    bool const isTracked = info.isTracked;
    unsigned int const version = info.version;
    std::size_t const first = m_objects.size();
    if (isTracked) {
        if (ObjectEntry const* const known = loadReference(archive, classID)) {
            // The data of this object was read when it first came. Writers refuse to write an object here that came
            // with a pointer, so such a file is damaged.
            if (known->isCreated) {
                refuse(boost::archive::archive_exception::pointer_conflict);
            }
            return;
        }
        m_objects.push_back({object, static_cast<std::uint32_t>(classID), false, false, m_holder});
    }
    serializer.load_object_data(archive, object, version);
    if (isTracked) {
        m_objects[first].isComplete = true;
    }
    m_lastObject = first;
}

template <class Archive>
LoadedObjects::Target LoadedObjects::loadPointer(
    Archive& archive, PointerClass const* declared, Finder find, TypeInfo const* type)
{
    // The JSON archive leaves `id` as it is when the document does not tell the class: then the declared one is meant.
    boost::archive::class_id_type id(declared ? getClassID(declared->get_basic_serializer()) : getClassCount());
    archive >> id;
    if (id == BOOST_SERIALIZATION_NULL_POINTER_TAG) {
        return {nullptr, declared, false};
    }
    std::size_t const classID = loadClassOfPointer(archive, declared, find, id);
    ClassEntry const& info = loadClass(archive, classID);
    PointerClass const* const pointerClass = info.serializer->get_bpis_ptr();
    ObjectEntry const* const known = info.isTracked ? loadReference(archive, classID) : nullptr;
    if (m_takesOnlyHolders && (!known || known->isComplete)) {
        refuse(boost::archive::archive_exception::pointer_conflict);
    }
    if (!known) {
        return {create(archive, classID, type), pointerClass, true};
    }
    return {getPart(known->address, classID, type), pointerClass, false};
}

template <class Archive>
std::size_t LoadedObjects::loadClassOfPointer(Archive& archive, PointerClass const* declared, Finder find, int id)
{
    if (id < 0 || static_cast<std::size_t>(id) > m_classes.size()) {
        refuse(boost::archive::archive_exception::unregistered_class);
    }
    auto const classID = static_cast<std::size_t>(id);
    if (classID == m_classes.size()) {
        // Only a class derived from the declared one can be new here, and that comes with its name.
        char name[BOOST_SERIALIZATION_MAX_KEY_SIZE] = "";
        if (!declared || declared->get_basic_serializer().is_polymorphic()) {
            boost::archive::class_name_type stored(name);
            archive >> stored;
        }
        TypeInfo const* const type = *name ? TypeInfo::find(name) : nullptr;
        PointerClass const* const named = type ? find(*type) : nullptr;
        if (!named || getClassID(named->get_basic_serializer()) != classID) {
            refuse(boost::archive::archive_exception::unregistered_class, *name ? name : nullptr);
        }
    }
    if (!m_classes[classID].serializer->get_bpis_ptr()) {
        refuse(boost::archive::archive_exception::unregistered_class);
    }
    return classID;
}

template <class Archive>
LoadedObjects::ClassEntry const& LoadedObjects::loadClass(Archive& archive, std::size_t id)
{
    ClassEntry& info = m_classes[id];
    if (!info.isInitialized) {
        info.isTracked = info.serializer->tracking(archive.get_flags());
        info.version = info.serializer->version();
        if (info.serializer->class_info()) {
            boost::archive::class_id_optional_type number{boost::archive::class_id_type(id)};
            archive >> number;
            archive >> info.isTracked;
            archive >> info.version;
        }
        info.isInitialized = true;
    }
    return info;
}

template <class Archive>
LoadedObjects::ObjectEntry const* LoadedObjects::loadReference(Archive& archive, std::size_t classID)
{
    boost::archive::object_id_type id;
    archive >> id;
    if (id == m_objects.size()) {
        return nullptr;
    }
    if (id > m_objects.size() || m_objects[id].classID != classID) {
        refuse(boost::archive::archive_exception::input_stream_error);
    }
    return &m_objects[id];
}

template <class Archive>
void* LoadedObjects::create(Archive& archive, std::size_t classID, TypeInfo const* type)
{
    ClassEntry const info = m_classes[classID];
    PointerClass const& pointerClass = *info.serializer->get_bpis_ptr();
    std::size_t const first = m_objects.size();
    void* const object = pointerClass.heap_allocation();
    if (info.isTracked) {
        m_objects.push_back({object, static_cast<std::uint32_t>(classID), true, false, m_holder});
    }
    Pending const outerPending = std::exchange(m_pending, {object, info.serializer, classID, type, nullptr});
    void const* const outerHolder = std::exchange(m_holder, object);
    auto const leave = [&] {
        m_holder = outerHolder;
        return std::exchange(m_pending, outerPending).target;
    };
    try {
        pointerClass.load_object_ptr(archive, object, info.version);
    } catch (...) {
        m_objects.resize(first);
        if (leave()) {
            info.serializer->destroy(object);
        } else {
            // The constructor has thrown, so there is only memory to free.
            ::operator delete(object);
        }
        throw;
    }
    if (info.isTracked) {
        m_objects[first].isComplete = true;
    }
    return leave();
}

} // namespace QvPersistence
