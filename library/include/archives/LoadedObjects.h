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
/// archive holds one and passes Boost's calls for objects and pointers to it.
///
/// The pointer with which an object comes owns it: see LoadedPointers.
class LoadedObjects
{
public:
    using Class = boost::archive::detail::basic_iserializer;
    using PointerClass = boost::archive::detail::basic_pointer_iserializer;
    using TypeInfo = boost::serialization::extended_type_info;
    using Finder = PointerClass const* (*)(TypeInfo const&);

    /// What a pointer designates, and whether the archive has created that object for it. The address is that of the
    /// object's part of the type that loadPointer() was given, or of the whole object without a type.
    struct Target
    {
        void* object;
        PointerClass const* pointerClass;
        bool isNew;
    };

    void registerClass(Class const& serializer) { getClassID(serializer); }

    /// The number of the next class that comes for the first time.
    std::size_t getClassCount() const { return m_classes.size(); }

    template <class Archive>
    void loadObject(Archive& archive, void* object, Class const& serializer);

    /// Answers whether create() is making this object, and notes that its constructor has succeeded. Its data comes
    /// next. An archive that reads the data of some classes itself, without loadObject(), has to call this first.
    bool startPending(void const* object, Class const& serializer);

    /// An object that fails to load is destroyed. With a type given, objects of other types are refused.
    template <class Archive>
    Target loadPointer(Archive& archive, PointerClass const* declared, Finder find, TypeInfo const* type = nullptr);

    /// Boost calls this when a container has moved the object that was read last, with all its members. Later
    /// references to the object then lead to the new address.
    void resetObjectAddress(void const* newAddress, void const* oldAddress);

    /// Destroys every object that was created for a pointer, also those that other code owns by now.
    void deleteCreatedPointers();

    /// The addresses of the pointers for which an object was created, in the order in which the objects were complete.
    std::vector<void const*>& getOwningPointers() { return m_owningPointers; }

    /// While this is true, a pointer may only designate an object whose data is being read. See loadHolder().
    bool& takesOnlyHolders() { return m_takesOnlyHolders; }

private:
    struct ClassEntry
    {
        Class const* serializer;
        boost::archive::version_type version;
        boost::archive::tracking_type isTracked;
        bool isInitialized = false;
        /// The last type that getPart() was asked for, and where that part lies in objects of this class.
        TypeInfo const* partType = nullptr;
        std::ptrdiff_t partOffset = 0;
    };

    struct ObjectEntry
    {
        void* address = nullptr;
        std::uint32_t classID = 0;
        bool isCreated = false;
        bool isComplete = false;
        /// The object that was being created for a pointer when this one was read as a part of it.
        void const* holder = nullptr;
    };

    /// The object that create() is making. Boost constructs it and then calls loadObject() for its data: startPending()
    /// recognises that call, so that no second class record is read.
    struct Pending
    {
        void* object = nullptr;
        Class const* serializer = nullptr;
        std::size_t classID = 0;
        TypeInfo const* type = nullptr;
        /// The address for the pointer. Null until the object is constructed.
        void* target = nullptr;
    };

    /// The part of the object that is of the type; the object itself for a null type. Throws when the object is not of
    /// that type.
    void* getPart(void* object, std::size_t classID, TypeInfo const* type);

    std::size_t getClassID(Class const& serializer);
    /// Valid until the next class is registered.
    template <class Archive>
    ClassEntry const& loadClass(Archive& archive, std::size_t id);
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
    std::vector<void const*> m_owningPointers;
    Pending m_pending;
    void const* m_holder = nullptr;
    std::size_t m_lastObject = 0;
    int m_depth = 0;
    bool m_takesOnlyHolders = false;
};

} // namespace QvPersistence
