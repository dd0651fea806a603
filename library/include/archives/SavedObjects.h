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
/// numbered in the order in which they first appear. The binary archive holds one and passes the library's calls for
/// objects and pointers to it: the library's own tables take longer than all that is written.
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

    /// How objects of the type are written that pointers to the declared one designate. Null until it is remembered.
    PointerClass const* findPointerClass(std::type_info const& declared, std::type_info const& type) const;
    void rememberPointerClass(
        std::type_info const& declared, std::type_info const& type, PointerClass const& pointerClass);

private:
    struct ClassEntry
    {
        Class const* serializer;
        bool hasRecord;
        bool isTracked;
        /// Its record stands in the archive.
        bool isWritten = false;
    };

    /// One object may lie at the start of another: then they differ by their classes.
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

    /// The object that a pointer brings: the library asks for its data by saveObject().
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
