#pragma once

#include "archives/BoostQv.h"
#include "archives/LoadPointer.h"
#include "archives/LoadedObjects.h"
#include "archives/QvArchive.h"

#include <boost/archive/binary_iarchive_impl.hpp>
#include <boost/serialization/shared_ptr.hpp>

#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <type_traits>

namespace Qv {
class QvTransform;
}

namespace QvPersistence {

/// Reads what BinaryOutArchive writes. The bytes may be damaged or hostile: every number that decides about memory or
/// objects is checked before it is used. Borrows the stream.
class BinaryInArchive : public QvArchive,
                        public boostQv::archive::binary_iarchive_impl<BinaryInArchive, char, std::char_traits<char>>,
                        public boostQv::serialization::shared_ptr_helper<boostQv::shared_ptr>
{
public:
    /// Has to be the mode in which the archive was written, see BinaryOutArchive.
    enum OptimizationMode : std::uint32_t
    {
        eNormal = 0,
        eCompact = 1
    };

    BinaryInArchive(std::istream& stream, unsigned int flags);
    BinaryInArchive(std::istream& stream, unsigned int flags, OptimizationMode mode);
    /// Of Boost's flags no_header and no_codecvt have an effect. `archiveVersion` is used for an archive without
    /// header.
    BinaryInArchive(std::istream& stream, unsigned int flags, OptimizationMode mode, unsigned int boostFlags,
        unsigned int archiveVersion);
    ~BinaryInArchive() override;

    /// Throws when the stream cannot hold that many elements of at least this many bytes each, unless they are few.
    /// Call this before memory is taken for a count that was read.
    void checkCount(unsigned long count, std::size_t leastStoredSize) const;

    /// The bytes that the elements still to be read need at least, summed over all arrays in progress.
    unsigned long& getAnnouncedBytes() { return m_announcedBytes; }

    LoadedObjects& getLoadedObjects() { return m_loadedObjects; }

    // What Boost requires of an archive. Callers use operator>> and operator&.

    template <class T>
    void load_override(T& value)
    {
        if constexpr (std::is_pointer_v<T>) {
            loadPointer(*this, value);
        } else {
            Base::load_override(value);
        }
    }

    void load_override(boostQv::serialization::nvp<boostQv::serialization::collection_size_type> const& item);
    void load_override(boostQv::archive::version_type& version);
    void load_override(boostQv::archive::class_id_type& id);
    void load_override(boostQv::archive::tracking_type& isTracked);
    void load_override(boostQv::archive::class_name_type& name);

    template <class T>
    void load(T& value)
    {
        static_assert(!std::is_pointer_v<T>);
        load_binary(&value, sizeof(T));
    }

    void load(bool& value);
    void load(unsigned int& value);
    void load(long& value);
    void load(double& value);
    void load(boostQv::serialization::collection_size_type& count);
    void load(std::string& text);
    void load(std::wstring& text);
    void load(Qv::QvTransform& transform);

    void load_binary(void* bytes, std::size_t count);

    template <class T>
    void load_array(boostQv::serialization::array_wrapper<T>& array, unsigned int)
    {
        load_binary(array.address(), array.count() * sizeof(T));
    }

    void load_array(boostQv::serialization::array_wrapper<double>& array, unsigned int version);

    void register_basic_serializer(LoadedObjects::Class const& serializer);
    void load_object(void* object, LoadedObjects::Class const& serializer);
    LoadedObjects::PointerClass const* load_pointer(
        void*& pointer, LoadedObjects::PointerClass const* declared, LoadedObjects::Finder find);
    void reset_object_address(void const* newAddress, void const* oldAddress);
    void delete_created_pointers();

private:
    using Base = boostQv::archive::binary_iarchive_impl<BinaryInArchive, char, std::char_traits<char>>;

    void _init(unsigned int boostFlags);
    void loadSignature();
    void loadBoostHeader();
    void loadTypeSizes();

    std::uint32_t m_archiveVersion = 0;
    unsigned int m_sizeOfLong = 8;
    OptimizationMode m_mode;
    unsigned long m_bytesLeft;
    unsigned long m_announcedBytes = 0;
    LoadedObjects m_loadedObjects;
};

} // namespace QvPersistence
