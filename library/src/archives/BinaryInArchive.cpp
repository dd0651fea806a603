/*
 * Reads values, objects and pointers from a binary archive in the order in which they were stored.
 * Unless the caller says that there is no header, the constructor first reads one, which yields
 * the archive version and the size of a long; these two and the optimization mode decide how later
 * values are read. The bytes pass through load_binary(), which counts down m_bytesLeft, and
 * checkCount() uses that number to refuse an impossible count before memory is taken for it.
 * Classes, pointers and, in normal mode, objects are left to m_loadedObjects.
 */
#include "archives/BinaryInArchive.h"

#include "BoostHeader.h"
#include "CompactTransform.h"
#include "LoadObjects.h"
#include "NumbersIn.h"
#include "QvPlatform/Log.h"
#include "StoredCounts.h"
#include "archives/ArchiveSignatures.h"
#include "archives/Storable.h"

#include <boost/archive/impl/archive_serializer_map.ipp>
#include <boost/archive/impl/basic_binary_iarchive.ipp>
#include <boost/archive/impl/basic_binary_iprimitive.ipp>

#include <algorithm>
#include <cstring>
#include <istream>
#include <limits>

// The .ipp files included above hold the definitions of these Boost templates, so the instances
// for this archive are made here for the whole program to link with.
template class boost::archive::detail::archive_serializer_map<QvPersistence::BinaryInArchive>;
template class boost::archive::basic_binary_iprimitive<QvPersistence::BinaryInArchive, char, std::char_traits<char>>;
template QvPersistence::LoadedObjects::Target QvPersistence::LoadedObjects::loadPointer(
    QvPersistence::BinaryInArchive&, PointerClass const*, Finder, TypeInfo const*);

namespace QvPersistence {

namespace {

using boost::archive::archive_exception;

constexpr int kMostSignatureLength = 29;

/// The greatest number for a stream that cannot tell where it ends, such as a pipe.
unsigned long countBytesLeft(std::streambuf& buffer)
{
    // The position goes to the end and back, so the stream is left where it was. At position 100
    // of 500 the result is 400. A negative position means that the stream cannot seek.
    std::streamoff const here = buffer.pubseekoff(0, std::ios::cur, std::ios::in);
    std::streamoff const end = here < 0 ? here : std::streamoff(buffer.pubseekoff(0, std::ios::end, std::ios::in));
    if (end < 0) {
        return std::numeric_limits<unsigned long>::max();
    }
    buffer.pubseekpos(here, std::ios::in);
    return static_cast<unsigned long>(std::max(end - here, std::streamoff(0)));
}

/// Takes bytes straight from the buffer of a stream. Most values have a few bytes, for which a call to the stream costs
/// more than the copy.
struct StreamMemory : std::streambuf
{
    /// False when not all of the bytes are there; then none is taken.
    static bool take(std::streambuf& buffer, void* bytes, std::size_t count)
    {
        // These functions are protected in std::streambuf. Named through the derived class they
        // are accessible, yet the member pointers have the type of the base and so work on a
        // buffer of any class.
        char const* const next = (buffer.*&StreamMemory::gptr)();
        // If 3 bytes are buffered and 8 are wanted, this gives false, and load_binary() turns to
        // sgetn(), which can refill the buffer. The second test is there because gbump() takes an
        // int.
        if (count > static_cast<std::size_t>((buffer.*&StreamMemory::egptr)() - next) ||
            count > std::numeric_limits<int>::max()) {
            return false;
        }
        std::copy_n(next, count, static_cast<char*>(bytes));
        (buffer.*&StreamMemory::gbump)(static_cast<int>(count));
        return true;
    }
};

/// Takes memory for a text in portions, as its characters arrive: a damaged file may announce any length.
template <class Text>
void loadText(BinaryInArchive& archive, Text& text)
{
    // This counts characters, not bytes. A length of 2,500,000 is read in portions of 1,048,576,
    // 1,048,576 and 402,848.
    constexpr unsigned long kMostAtOnce = 1 << 20;
    unsigned long length;
    archive.load(length);
    archive.checkCount(length, sizeof(text[0]));
    text.clear();
    while (length > 0) {
        unsigned long const count = std::min(length, kMostAtOnce);
        text.resize(text.size() + count);
        // The address is that of the part just added, so earlier portions stay as they are.
        archive.load_binary(&text[text.size() - count], count * sizeof(text[0]));
        length -= count;
    }
}

} // namespace

BinaryInArchive::BinaryInArchive(std::istream& stream, unsigned int flags)
    : BinaryInArchive(stream, flags, eNormal)
{
}

BinaryInArchive::BinaryInArchive(std::istream& stream, unsigned int flags, OptimizationMode mode)
    : BinaryInArchive(stream, flags, mode, 0, 0)
{
}

BinaryInArchive::BinaryInArchive(std::istream& stream, unsigned int flags, OptimizationMode mode,
    unsigned int boostFlags, unsigned int archiveVersion)
    : QvArchive(flags)
    , Base(stream, boostFlags | boost::archive::no_header)
    , m_archiveVersion(archiveVersion)
    , m_mode(mode)
    , m_bytesLeft(countBytesLeft(m_sb))
{
    _init(boostFlags);
}

BinaryInArchive::~BinaryInArchive() = default;

void BinaryInArchive::_init(unsigned int boostFlags)
{
    if (boostFlags & boost::archive::no_header) {
        return;
    }
    // These steps follow the order of the bytes in the file and cannot be exchanged.
    loadSignature();
    unsigned long archiveVersion;
    load(archiveVersion);
    m_archiveVersion = static_cast<std::uint32_t>(archiveVersion);
    loadBoostHeader();
    loadTypeSizes();
}

void BinaryInArchive::loadSignature()
{
    std::string const signature = getBinaryArchiveSignature();
    std::string const formerSignature = getBinaryArchiveSignature_BackwardCompatiblity();
    // The stored signature is read before it is known which of the two it is, so both must have
    // one length. With 25 characters each, 26 bytes are read, the last for the closing zero.
    if (signature.size() != formerSignature.size() || signature.empty() || signature.size() > kMostSignatureLength) {
        refuse(archive_exception::other_exception);
    }
    std::string stored(signature.size() + 1, '\0');
    load_binary(stored.data(), stored.size());
    if (stored.c_str() != signature && stored.c_str() != formerSignature) {
        refuse(archive_exception::invalid_signature);
    }
}

void BinaryInArchive::loadBoostHeader()
{
    std::string signature;
    load(signature);
    if (signature != kBoostSignature) {
        refuse(archive_exception::invalid_signature);
    }
    std::uint8_t version;
    load(version);
    // Later versions of Boost write the number in two bytes, and so do some writers of version 7.
    if (version == 6 || version > 7 || (version == 7 && m_sb.sgetc() == 0)) {
        std::uint8_t highByte;
        load(highByte);
    }
    set_library_version(boost::serialization::library_version_type(version));
    if (version > kBoostVersion) {
        refuse(archive_exception::unsupported_version);
    }
}

void BinaryInArchive::loadTypeSizes()
{
    std::uint8_t size;
    load(size);
    if (size != sizeof(int)) {
        Qv::LogError("BinaryInArchive::_init, invalid size of int %d, system: %ld\n", size, long(sizeof(int)));
    }
    load(size);
    // A long has 4 bytes on some platforms and 8 on others, so the size is kept for load(long&).
    m_sizeOfLong = size;
    if (size != 8 && size != 4) {
        Qv::LogError("BinaryInArchive::_init, invalid size of long %d, expected 4 or 8\n", size);
    }
    load(size);
    if (size != sizeof(float)) {
        Qv::LogError("BinaryInArchive::_init, invalid size of float %d, system: %ld\n", size, long(sizeof(float)));
    }
    load(size);
    if (size != sizeof(double)) {
        Qv::LogError("BinaryInArchive::_init, invalid size of double %d, system: %ld\n", size, long(sizeof(double)));
    }
    int byteOrderMark;
    load(byteOrderMark);
    // The mark is a stored 1, which would read as 16777216 if the four bytes were in reverse
    // order.
    if (byteOrderMark != 1) {
        Qv::LogError("BinaryInArchive::_init, bad endianess\n");
    }
}

void BinaryInArchive::checkCount(unsigned long count, std::size_t leastStoredSize) const
{
    // Dividing avoids the overflow that count * leastStoredSize could cause, and the first
    // comparison keeps the subtraction from wrapping. With 1000 bytes left, 200 announced and 8
    // per element, 100 elements pass and 101 are refused, provided that they exceed kFewElements.
    // The least size must not be zero.
    if (count > kFewElements &&
        (m_announcedBytes > m_bytesLeft || count > (m_bytesLeft - m_announcedBytes) / leastStoredSize)) {
        refuse(archive_exception::input_stream_error);
    }
}

void BinaryInArchive::load_override(boost::serialization::nvp<boost::serialization::collection_size_type> const& item)
{
    // A bucket count is read to move past it and then dropped; the item keeps its value. It does
    // not tell how many elements follow, so checkCount() is not asked.
    if (isBucketCount(item.name())) {
        unsigned long stored;
        load(stored);
    } else {
        load(item.value());
    }
}

void BinaryInArchive::load_override(boost::archive::version_type& version)
{
    unsigned int value;
    // The flag must match the way the archive was written, since a wrong width would shift
    // everything read afterwards.
    if (getFlags() & eOneByteClassVersions) {
        std::uint8_t byte;
        load(byte);
        value = byte;
    } else {
        load(value);
    }
    version = boost::archive::version_type(value);
}

void BinaryInArchive::load_override(boost::archive::class_id_type& id)
{
    std::int16_t value;
    load(value);
    id = boost::archive::class_id_type(value);
}

void BinaryInArchive::load_override(boost::archive::tracking_type& isTracked)
{
    bool value;
    load(value);
    isTracked = value;
}

void BinaryInArchive::load_override(boost::archive::class_name_type& name)
{
    unsigned long length;
    load(length);
    // A length equal to the limit is refused too, because the closing zero needs a place of its
    // own.
    if (length >= BOOST_SERIALIZATION_MAX_KEY_SIZE) {
        refuse(archive_exception::invalid_class_name);
    }
    char* const text = name;
    load_binary(text, length);
    text[length] = '\0';
}

void BinaryInArchive::load(bool& value)
{
    // The value goes through a byte because a bool whose memory holds anything but 0 or 1 has
    // undefined behavior. Any byte other than 0 counts as true.
    std::uint8_t byte;
    load(byte);
    value = byte != 0;
}

void BinaryInArchive::load(unsigned int& value)
{
    // Archives of version 0 hold the bare bytes of the number; in others it is stored as an
    // unsigned long and narrowed here.
    if (m_archiveVersion == 0) {
        load_binary(&value, sizeof(value));
        return;
    }
    unsigned long stored;
    load(stored);
    value = static_cast<unsigned int>(stored);
}

void BinaryInArchive::load(long& value)
{
    // The signed 32-bit value keeps its sign when widened, so a stored -1 stays -1.
    if (m_sizeOfLong == 4) {
        std::int32_t stored;
        load(stored);
        value = stored;
        return;
    }
    if (m_sizeOfLong != 8) {
        Qv::LogError(
            "BinaryInArchive::load(long & t), invalid size of long %ld, expected 4 or 8\n", long(m_sizeOfLong));
    }
    load_binary(&value, sizeof(value));
}

void BinaryInArchive::load(double& value)
{
    if (m_mode == eNormal) {
        load_binary(&value, sizeof(value));
        return;
    }
    // Outside normal mode a double is stored as a float, with about seven significant digits: 0.1
    // comes back as roughly 0.10000000149.
    float stored;
    load(stored);
    value = stored;
}

void BinaryInArchive::load(boost::serialization::collection_size_type& count)
{
    unsigned long stored;
    load(stored);
    // Only the low 32 bits count in these archives, so a stored 4294967298 means 2. This has to
    // come before the check, which would otherwise judge the wrong number.
    if (m_archiveVersion != 0) {
        stored = static_cast<std::uint32_t>(stored);
    }
    // The size of an element is unknown here, so the check assumes the least, one byte for each.
    checkCount(stored, 1);
    count = boost::serialization::collection_size_type(stored);
}

void BinaryInArchive::load(std::string& text)
{
    loadText(*this, text);
}

void BinaryInArchive::load(std::wstring& text)
{
    loadText(*this, text);
}

void BinaryInArchive::load_binary(void* bytes, std::size_t count)
{
    auto const size = static_cast<std::streamsize>(count);
    // A request beyond the known end is refused before the stream is touched. If the end is
    // unknown, m_bytesLeft starts at the greatest number, and a short sgetn() reveals the end
    // instead.
    if (count > m_bytesLeft ||
        (!StreamMemory::take(m_sb, bytes, count) && m_sb.sgetn(static_cast<char*>(bytes), size) != size)) {
        refuse(archive_exception::input_stream_error);
    }
    m_bytesLeft -= count;
}

void BinaryInArchive::load_array(boost::serialization::array_wrapper<double>& array, unsigned int)
{
    // In normal mode the stored bytes match the memory, so one read suffices. Otherwise each
    // element is a float and has to be widened: three elements take 12 bytes, not 24.
    if (m_mode == eNormal) {
        load_binary(array.address(), array.count() * sizeof(double));
        return;
    }
    for (std::size_t index = 0; index < array.count(); ++index) {
        load(array.address()[index]);
    }
}

void BinaryInArchive::register_basic_serializer(LoadedObjects::Class const& serializer)
{
    m_loadedObjects.registerClass(serializer);
}

void BinaryInArchive::load_object(void* object, LoadedObjects::Class const& serializer)
{
    if (m_mode == eNormal) {
        m_loadedObjects.loadObject(*this, object, serializer);
        return;
    }
    // Outside normal mode m_loadedObjects takes no part in loading an object. A transform has a
    // form of its own; other objects have a version in four bytes before their data.
    if (isTransform(serializer)) {
        load(*static_cast<Qv::QvTransform*>(object));
        return;
    }
    std::uint32_t version;
    // The raw read keeps the version at four bytes whatever the archive version, which
    // load(unsigned int&) would not.
    load_binary(&version, sizeof(version));
    serializer.load_object_data(*this, object, version);
}

void BinaryInArchive::load(Qv::QvTransform& transform)
{
    if (m_mode == eNormal) {
        load_binary(&transform, sizeof(transform));
        return;
    }
    // The version is read only to reach the data behind it.
    std::uint32_t version;
    load_binary(&version, sizeof(version));
    bool isRigid;
    load(isRigid);
    if (!isRigid) {
        for (double& number : numbersIn(transform)) {
            load(number);
        }
        return;
    }
    QvMath::Vector3T<double> translation;
    QvMath::QuaternionT<double> rotation;
    *this >> translation >> rotation;
    transform.setRotation(rotation);
    // The translation goes to elements 12 to 14. It is written last, so it stands whatever
    // setRotation() does to them.
    std::ranges::copy(numbersIn(translation), numbersIn(transform).begin() + 12);
}

LoadedObjects::PointerClass const* BinaryInArchive::load_pointer(
    void*& pointer, LoadedObjects::PointerClass const* declared, LoadedObjects::Finder find)
{
    // The class found can differ from the declared one when the object is of a derived class.
    // Boost compares the two and adjusts the pointer, so the class must be returned along with the
    // object.
    LoadedObjects::Target const target = m_loadedObjects.loadPointer(*this, declared, find);
    pointer = target.object;
    return target.pointerClass;
}

void BinaryInArchive::reset_object_address(void const* newAddress, void const* oldAddress)
{
    // Boost calls this after a loaded object has moved, for example into a container, so that
    // later references to it lead to the new address.
    m_loadedObjects.resetObjectAddress(newAddress, oldAddress);
}

void BinaryInArchive::delete_created_pointers()
{
    m_loadedObjects.deleteCreatedPointers();
}

} // namespace QvPersistence
