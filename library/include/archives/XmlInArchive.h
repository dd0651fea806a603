#pragma once

#include "archives/BoostQv.h"
#include "archives/BoostXml.h"
#include "archives/LoadPointer.h"
#include "archives/LoadedObjects.h"
#include "archives/QvArchive.h"

#include <boost/serialization/shared_ptr.hpp>

#include <cstddef>
#include <iosfwd>
#include <type_traits>

namespace QvPersistence {

/// Reads what XmlOutArchive writes. The text may be damaged or hostile: every number that decides about memory or
/// objects is checked before it is used. Borrows the stream.
class XmlInArchive : public QvArchive,
                     public boostQv::archive::xml_iarchive_impl<XmlInArchive>,
                     public boostQv::serialization::shared_ptr_helper<boostQv::shared_ptr>
{
public:
    /// `boostFlags` are Boost's no_header, no_codecvt and no_xml_tag_checking.
    XmlInArchive(std::istream& stream, unsigned int flags, unsigned int boostFlags);
    ~XmlInArchive() override;

    /// Throws when the stream cannot hold that many elements, unless they are few. Call this before memory is taken for
    /// a count that was read.
    void checkCount(unsigned long count, std::size_t leastStoredSize) const;

    /// The bytes that the elements still to be read need at least, summed over all arrays in progress.
    unsigned long& getAnnouncedBytes() { return m_announcedBytes; }

    LoadedObjects& getLoadedObjects() { return m_loadedObjects; }

    // What Boost requires of an archive. Callers use operator>> and operator&.

    template <class T>
    void load_override(T& value)
    {
        Base::load_override(value);
    }

    template <class T>
    void load_override(boostQv::serialization::nvp<T> const& item)
    {
        load_start(item.name());
        if constexpr (std::is_pointer_v<T>) {
            loadPointer(*this, item.value());
        } else {
            boostQv::archive::load(*this, item.value());
        }
        load_end(item.name());
    }

    void load_override(boostQv::serialization::nvp<boostQv::serialization::collection_size_type> const& item);

    template <class T>
    void load(T& value)
    {
        Base::load(value);
    }

    void load(boostQv::serialization::collection_size_type& count);

    void load_start(char const* name);
    void load_end(char const* name);

    void register_basic_serializer(LoadedObjects::Class const& serializer);
    void load_object(void* object, LoadedObjects::Class const& serializer);
    LoadedObjects::PointerClass const* load_pointer(
        void*& pointer, LoadedObjects::PointerClass const* declared, LoadedObjects::Finder find);
    void reset_object_address(void const* newAddress, void const* oldAddress);
    void delete_created_pointers();

private:
    using Base = boostQv::archive::xml_iarchive_impl<XmlInArchive>;

    bool m_hasHeader;
    int m_exceptions;
    std::streamoff m_end = -1;
    unsigned long m_announcedBytes = 0;
    unsigned int m_openElements = 0;
    LoadedObjects m_loadedObjects;
};

} // namespace QvPersistence
