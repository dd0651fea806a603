/*
 * Reads Boost's XML archives and refuses element counts that the rest of the stream cannot hold.
 * The constructor measures the stream and reads the header; then each named value passes
 * load_start, a load and load_end, which must pair up because they count the open elements.
 * Objects and pointers go to m_loadedObjects, which gets this archive to read their content from.
 */
#include "archives/XmlInArchive.h"

#include "LoadObjects.h"
#include "StoredCounts.h"

#include <boost/archive/impl/archive_serializer_map.ipp>
#include <boost/archive/impl/basic_xml_iarchive.ipp>
#include <boost/archive/impl/xml_iarchive_impl.ipp>
#include <boost/archive/xml_archive_exception.hpp>

#include <cstdint>
#include <exception>
#include <limits>
#include <locale>

// Boost defines these members in its .ipp files, to be instantiated once for each archive class.
template class boost::archive::detail::archive_serializer_map<QvPersistence::XmlInArchive>;
template class boost::archive::basic_xml_iarchive<QvPersistence::XmlInArchive>;
template class boost::archive::xml_iarchive_impl<QvPersistence::XmlInArchive>;
template QvPersistence::LoadedObjects::Target QvPersistence::LoadedObjects::loadPointer(
    QvPersistence::XmlInArchive&, PointerClass const*, Finder, TypeInfo const*);

namespace QvPersistence {

namespace {

using boost::archive::archive_exception;
using boost::archive::xml_archive_exception;

/// "<item></item>"
constexpr std::size_t kShortestElement = 13;

} // namespace

// Boost's destructor reads the closing tag even from a stream that has failed, and its exception would end the process.
// So Boost is told that there is no header, and this class reads header and closing tag itself.
XmlInArchive::XmlInArchive(std::istream& stream, unsigned int flags, unsigned int boostFlags)
    : QvArchive(flags)
    , Base(stream, boostFlags | boost::archive::no_header)
    , m_hasHeader((boostFlags & boost::archive::no_header) == 0)
    , m_exceptions(std::uncaught_exceptions())
{
    // Boost gives the stream its own locale back at the end.
    is.imbue(std::locale::classic());
    // The buffer is asked directly, because a seek that fails would set the stream's failbit. A
    // stream that cannot seek answers -1 and m_end stays as it was; checkCount takes a negative
    // m_end for an unknown length.
    std::streambuf& buffer = *stream.rdbuf();
    std::streamoff const here = buffer.pubseekoff(0, std::ios::cur, std::ios::in);
    if (here >= 0) {
        m_end = buffer.pubseekoff(0, std::ios::end, std::ios::in);
        buffer.pubseekpos(here, std::ios::in);
    }
    if (m_hasHeader) {
        gimpl->init(is);
        // Boost's type holds 16 bits and would end the process for a greater number.
        if (gimpl->rv.version > std::numeric_limits<std::uint16_t>::max()) {
            refuse(archive_exception::unsupported_version);
        }
        set_library_version(boost::serialization::library_version_type(gimpl->rv.version));
    }
}

XmlInArchive::~XmlInArchive()
{
    // More exceptions in flight than at construction mean that reading was broken off, so no
    // closing tag is expected here. Comparing the counts lets an archive work that is itself used
    // while another exception unwinds the stack.
    if (m_hasHeader && std::uncaught_exceptions() == m_exceptions) {
        try {
            gimpl->windup(is);
        } catch (std::exception const&) {
            // All content has been read: a missing closing tag does no harm.
        }
    }
}

void XmlInArchive::checkCount(unsigned long count, std::size_t leastStoredSize) const
{
    if (count <= kFewElements) {
        return;
    }
    // Every element takes at least its tags.
    std::size_t const leastSize = std::max(leastStoredSize, kShortestElement);
    // Without a known end or position the count passes unchecked.
    std::streamoff const here = m_end < 0 ? m_end : std::streamoff(is.tellg());
    if (here < 0) {
        return;
    }
    auto const left = static_cast<unsigned long>(m_end - here);
    // The first test keeps the unsigned subtraction from wrapping, and dividing instead of
    // multiplying keeps a huge count from overflowing. With 20000 bytes left, none announced and
    // 13 bytes for each element, 1538 elements pass and 1539 are refused.
    if (m_announcedBytes > left || count > (left - m_announcedBytes) / leastSize) {
        refuse(archive_exception::input_stream_error);
    }
}

void XmlInArchive::load_override(boost::serialization::nvp<boost::serialization::collection_size_type> const& item)
{
    load_start(item.name());
    // A bucket count is read to get past it and then dropped: the item keeps its value, and
    // checkCount, which would want 13 bytes for each bucket, is not asked.
    if (isBucketCount(item.name())) {
        unsigned long stored;
        load(stored);
    } else {
        load(item.value());
    }
    load_end(item.name());
}

void XmlInArchive::load_start(char const* name)
{
    if (!name) {
        return;
    }
    if (!gimpl->parse_start_tag(is)) {
        refuse(archive_exception::input_stream_error);
    }
    ++m_openElements;
}

void XmlInArchive::load_end(char const* name)
{
    if (!name) {
        return;
    }
    if (!gimpl->parse_end_tag(is)) {
        refuse(archive_exception::input_stream_error);
    }
    // Lowered before the test below, so that the end of the outermost element leaves 0 and its
    // name is not compared.
    --m_openElements;
    // The outermost element may have any name.
    if (m_openElements > 0 && !(Base::get_flags() & boost::archive::no_xml_tag_checking) &&
        gimpl->rv.object_name != name) {
        throw xml_archive_exception(xml_archive_exception::xml_archive_tag_mismatch, name);
    }
}

void XmlInArchive::load(boost::serialization::collection_size_type& count)
{
    unsigned long stored;
    load(stored);
    checkCount(stored, 1);
    count = boost::serialization::collection_size_type(stored);
}

void XmlInArchive::register_basic_serializer(LoadedObjects::Class const& serializer)
{
    m_loadedObjects.registerClass(serializer);
}

void XmlInArchive::load_object(void* object, LoadedObjects::Class const& serializer)
{
    m_loadedObjects.loadObject(*this, object, serializer);
}

LoadedObjects::PointerClass const* XmlInArchive::load_pointer(
    void*& pointer, LoadedObjects::PointerClass const* declared, LoadedObjects::Finder find)
{
    LoadedObjects::Target const target = m_loadedObjects.loadPointer(*this, declared, find);
    pointer = target.object;
    return target.pointerClass;
}

void XmlInArchive::reset_object_address(void const* newAddress, void const* oldAddress)
{
    m_loadedObjects.resetObjectAddress(newAddress, oldAddress);
}

void XmlInArchive::delete_created_pointers()
{
    m_loadedObjects.deleteCreatedPointers();
}

} // namespace QvPersistence
