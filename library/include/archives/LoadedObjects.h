#pragma once

#include <boost/archive/basic_archive.hpp>

#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <vector>

namespace boost::serialization {
class extended_type_info;
}

namespace boost::archive::detail {
class basic_iserializer;
class basic_pointer_iserializer;
} // namespace boost::archive::detail

namespace QvPersistence {

/// The classes and objects that an input archive has met so far. Files refer to both by number, in the order in which
/// they first appeared; a number, name or class that does not fit is refused with an archive exception. Every input
/// archive holds one and passes the library's calls for objects and pointers to it (see LoadObjects.h beside its body).
class LoadedObjects
{
public:
    using Class = boost::archive::detail::basic_iserializer;
    using PointerClass = boost::archive::detail::basic_pointer_iserializer;
    using TypeInfo = boost::serialization::extended_type_info;
    using Finder = PointerClass const* (*)(TypeInfo const&);

    void registerClass(Class const& serializer) { getClassID(serializer); }

    template <class Archive>
    void loadObject(Archive& archive, void* object, Class const& serializer);

    /// Answers the class of the object, which the pointer designates from then on. An object that fails to load is
    /// destroyed, and the pointer stays as it was. With a type given, only objects that are of it are taken.
    template <class Archive>
    PointerClass const* loadPointer(
        Archive& archive, void*& pointer, PointerClass const* declared, Finder find, TypeInfo const* type = nullptr);

    /// The caller owns the object from now on. False when that is nobody's to take: another owner has it, or the
    /// archive did not create it for a pointer but read it into its place. Takes the address of the whole object.
    bool takeOver(void const* object) { return m_unowned.erase(object) != 0; }

    /// A container has moved the object that was read last, with all that lies in it.
    void resetObjectAddress(void const* newAddress, void const* oldAddress);

    /// Destroys every object that was created for a pointer and not taken over.
    void deleteCreatedPointers();

private:
    struct ClassEntry
    {
        Class const* serializer;
        boost::archive::version_type version;
        boost::archive::tracking_type isTracked;
        bool isInitialized = false;
    };

    struct ObjectEntry
    {
        void* address = nullptr;
        std::size_t classID = 0;
        /// The object that was being created for a pointer when this one was read as a part of it.
        void* holder = nullptr;
        bool isCreated = false;
    };

    /// The object that a pointer is being filled with: the library asks for its data by loadObject().
    struct Pending
    {
        void* object = nullptr;
        Class const* serializer = nullptr;
        std::size_t classID = 0;
        TypeInfo const* type = nullptr;
        bool isConstructed = false;
    };

    static bool isA(void const* object, Class const& serializer, TypeInfo const& type);

    std::size_t getClassID(Class const& serializer);
    template <class Archive>
    ClassEntry loadClass(Archive& archive, std::size_t id);
    template <class Archive>
    std::size_t loadClassOfPointer(Archive& archive, PointerClass const* declared, Finder find, int id);
    /// Null for an object that comes here for the first time: its data follows.
    template <class Archive>
    ObjectEntry const* loadReference(Archive& archive, std::size_t classID);
    template <class Archive>
    void* create(Archive& archive, std::size_t classID, TypeInfo const* type);

    std::vector<ClassEntry> m_classes;
    std::unordered_map<Class const*, std::size_t> m_classIDs;
    std::vector<ObjectEntry> m_objects;
    std::unordered_map<void const*, Class const*> m_unowned;
    Pending m_pending;
    void* m_holder = nullptr;
    std::size_t m_lastObject = 0;
    int m_depth = 0;
};

} // namespace QvPersistence
