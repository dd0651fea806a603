/*
 * Writes objects as binary data to a stream, behind a header of its own instead of Boost's. The
 * mode chosen at construction decides the form of what follows: eNormal keeps doubles whole and
 * leaves objects and pointers to m_savedObjects, while any other mode narrows doubles to floats,
 * reduces valid transforms to translation and rotation, and writes pointers as null. The narrowing
 * happens in save(double), through which the array and transform code sends its numbers in that
 * case.
 */
#include "archives/BinaryOutArchive.h"

#include "BoostHeader.h"
#include "CompactTransform.h"
#include "NestedObject.h"
#include "NumbersIn.h"
#include "SaveObjects.h"
#include "archives/ArchiveSignatures.h"
#include "archives/Storable.h"

#include <boost/archive/detail/basic_oserializer.hpp>
#include <boost/archive/impl/archive_serializer_map.ipp>
#include <boost/archive/impl/basic_binary_oarchive.ipp>
#include <boost/archive/impl/basic_binary_oprimitive.ipp>

#include <cstring>
#include <ostream>

// The .ipp files hold template definitions only. Instantiating them here for this archive class
// lets other units link against them.
template class boost::archive::detail::archive_serializer_map<QvPersistence::BinaryOutArchive>;
template class boost::archive::basic_binary_oprimitive<QvPersistence::BinaryOutArchive, char, std::char_traits<char>>;
template class boost::archive::basic_binary_oarchive<QvPersistence::BinaryOutArchive>;

namespace QvPersistence {

BinaryOutArchive::BinaryOutArchive(std::ostream& stream, unsigned int flags)
    : BinaryOutArchive(stream, flags, eNormal)
{
}

BinaryOutArchive::BinaryOutArchive(std::ostream& stream, unsigned int flags, OptimizationMode mode)
    : BinaryOutArchive(stream, flags, mode, 0)
{
}

BinaryOutArchive::BinaryOutArchive(
    std::ostream& stream, unsigned int flags, OptimizationMode mode, unsigned int boostFlags)
    : QvArchive(flags)
    , Base(stream, boostFlags | boost::archive::no_header)
    , m_mode(mode)
{
    // Takes the caller's flags, not those given to Base: the no_header bit added there would make
    // _init return at once.
    _init(boostFlags);
}

BinaryOutArchive::~BinaryOutArchive() = default;

void BinaryOutArchive::_init(unsigned int boostFlags)
{
    if (boostFlags & boost::archive::no_header) {
        return;
    }
    char const* const signature = getBinaryArchiveSignature();
    save_binary(signature, std::strlen(signature) + 1);
    save(getBinaryArchiveVersion());
    save(std::string(kBoostSignature));
    save(static_cast<std::uint16_t>(kBoostVersion));
    // One byte each, so that these entries do not depend on the type widths they describe.
    for (std::size_t const size : {sizeof(int), sizeof(long), sizeof(float), sizeof(double)}) {
        save(static_cast<std::uint8_t>(size));
    }
    constexpr int kByteOrderMark = 1;
    save(kByteOrderMark);
}

void BinaryOutArchive::save_override(boost::archive::version_type const& version)
{
    if (getFlags() & eOneByteClassVersions) {
        save(static_cast<std::uint8_t>(version));
    } else {
        save(static_cast<unsigned int>(version));
    }
}

void BinaryOutArchive::save(unsigned int const& value)
{
    save(static_cast<unsigned long>(value));
}

void BinaryOutArchive::save(boost::serialization::collection_size_type const& count)
{
    save(static_cast<unsigned long>(count));
}

void BinaryOutArchive::save(double const& value)
{
    if (m_mode == eNormal) {
        save_binary(&value, sizeof(value));
    } else {
        save(static_cast<float>(value));
    }
}

void BinaryOutArchive::save_array(boost::serialization::array_wrapper<double> const& array, unsigned int)
{
    if (m_mode == eNormal) {
        save_binary(array.address(), array.count() * sizeof(double));
        return;
    }
    // Each element goes through save(double): with 4-byte floats, three doubles take 12 bytes
    // here, against 24 in the block above.
    for (std::size_t index = 0; index < array.count(); ++index) {
        save(array.address()[index]);
    }
}

void BinaryOutArchive::register_basic_serializer(SavedObjects::Class const& serializer)
{
    m_savedObjects.registerClass(serializer);
}

void BinaryOutArchive::save_object(void const* object, SavedObjects::Class const& serializer)
{
    NestedObject const deeper(m_depth);
    if (m_mode == eNormal) {
        m_savedObjects.saveObject(*this, object, serializer);
        return;
    }
    // Without m_savedObjects the version precedes every object, as 32 raw bits whatever
    // eOneByteClassVersions says.
    std::uint32_t const version = serializer.version();
    save_binary(&version, sizeof(version));
    if (isTransform(serializer)) {
        save(*static_cast<Qv::QvTransform const*>(object));
    } else {
        serializer.save_object_data(*this, object);
    }
}

void BinaryOutArchive::save(Qv::QvTransform const& transform)
{
    if (m_mode == eNormal) {
        save_binary(&transform, sizeof(transform));
        return;
    }
    // The flag goes first because the two layouts after it differ. isValid is asked only once the
    // numbers are known to be finite.
    bool const isRigid = isFinite(transform) && transform.isValid();
    save(isRigid);
    if (!isRigid) {
        for (double const number : numbersIn(transform)) {
            save(number);
        }
        return;
    }
    // Orthonormalizing changes the matrix, so it works on a copy; rotation and translation are
    // then both taken from that copy.
    Qv::QvTransform exact = transform;
    exact.makeOrthonormal(0);
    QvMath::QuaternionT<double> rotation;
    exact.toQuaternion(rotation);
    auto const translation = exact.getMatrix().column(3).xyz();
    *this << translation << std::as_const(rotation);
}

void BinaryOutArchive::save_pointer(void const* object, SavedObjects::PointerClass const* serializer)
{
    if (m_mode == eNormal) {
        m_savedObjects.savePointer(*this, object, *serializer);
    } else {
        // What the pointer leads to is left out of the output. The serializer is dereferenced only
        // in eNormal mode, where it must not be null.
        save_null_pointer();
    }
}

} // namespace QvPersistence
