#pragma once

#include <cstddef>
#include <cstdint>
#include <typeinfo>
#include <unordered_map>
#include <utility>
#include <vector>

namespace boost::archive::detail {
class basic_oserializer;
class basic_pointer_oserializer;
} // namespace boost::archive::detail

namespace QvPersistence {

/// The classes and objects that an output archive has written so far: the counterpart of LoadedObjects. Both are
/// numbered in the order in which they first appear. The binary archive holds one and passes Boost's calls for objects
/// and pointers to it: Boost's own tables take longer than all the writing.
class SavedObjects
{
public:
    using Class = boost::archive::detail::basic_oserializer;
    using PointerClass = boost::archive::detail::basic_pointer_oserializer;

    void registerClass(Class const& serializer) { getClassID(serializer); }

    template <class Archive>
    void saveObject(Archive& archive, void const* object, Class const& serializer);
    template <class Archive>
    void savePointer(Archive& archive, void const* object, PointerClass const& pointerClass);

    /// Boost's serializer for objects of class `type` behind pointers to `declared`. Null until rememberPointerClass().
    PointerClass const* findPointerClass(std::type_info const& declared, std::type_info const& type) const;
    void rememberPointerClass(
        std::type_info const& declared, std::type_info const& type, PointerClass const& pointerClass);

private:
    struct ClassEntry
    {
        Class const* serializer;
        bool hasRecord;
        bool isTracked;
        /// The record of the class stands in the archive.
        bool isWritten = false;
    };

    /// An object and its first member have the same address, so the class is part of the key.
    struct ObjectEntry
    {
        void const* address = nullptr;
        std::uint32_t number = 0;
        std::uint16_t classID = 0;
        bool cameWithPointer = false;
    };

    struct PointerType
    {
        std::type_info const* declared;
        std::type_info const* type;
        PointerClass const* pointerClass;
    };

    /// The object that is being written for a pointer. Boost calls saveObject() for its data, which must not write a
    /// second record.
    struct Pending
    {
        void const* object = nullptr;
        Class const* serializer = nullptr;
    };

    std::size_t getClassID(Class const& serializer);

    /// The entry of the object, and whether that is new. Valid until the next object comes.
    std::pair<ObjectEntry*, bool> insertObject(void const* address, std::size_t classID);
    ObjectEntry& findPlace(void const* address, std::size_t classID);
    void growTable();

    std::vector<ClassEntry> m_classes;
    std::unordered_map<Class const*, std::size_t> m_classIDs;
    /// A hash table: an object stands at the place that its address gives, or at the next free one. At most half of the
    /// places are taken; their count is a power of two.
    std::vector<ObjectEntry> m_objects;
    std::size_t m_objectCount = 0;
    std::vector<PointerType> m_pointerTypes;
    Pending m_pending;
};

} // namespace QvPersistence
