/*
 * Packs values into a plain sequence of bytes and reads them back. Nothing in the bytes tells
 * their type, so a reader must ask for the same types in the order in which they were written.
 * Writing and reading have separate cursors, and the read cursor moves even on a const object. A
 * read past the end logs an error and leaves that cursor where it was. Texts carry their length,
 * and content ids contain their ancestors, each with its own ancestors inside.
 */
#include "events/EventData.h"

#include "Qv/ByteReader.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvUuid.h"
#include "objects/QvContentID.h"
#include "objects/QvContentReference.h"

#include <algorithm>
#include <cstring>
#include <type_traits>
#include <utility>

namespace QvSim {

namespace {

constexpr char kReadPastEnd[] = "EventData::operator>>, reading pass end of data\n";

/// An id without file name and ancestors.
constexpr std::size_t kSmallestContentID = 56;
// Bounds the recursion, so that a damaged payload cannot use up the stack. The outermost id has
// depth 0; one at depth 64 may have no ancestors.
constexpr int kDeepestAncestry = 64;
/// What a text is filled up to when its announced length is more than the payload holds.
constexpr std::uint32_t kLongestMissingText = 65536;

QvContentID readContentID(EventData const& data, int depth)
{
    QvContentID::Identifier identifier;
    QvContentID::Identifier runtimeID;
    QvContentID::Identifier rawID;
    std::string fileName;
    data >> identifier.first >> identifier.second >> runtimeID.first >> runtimeID.second >> rawID.first >> rawID.second;
    std::size_t const left = data._getRemainingSize();
    data >> fileName;
    // A complete name of 10 bytes uses 14, with 4 for its length. If the name is missing, only
    // those 4 are used, fewer than the 10 to which the text was sized.
    if (left - data._getRemainingSize() < fileName.size()) {
        // The payload ended before the name, and operator>> has filled it with zeros. They are freed, because a damaged
        // payload may have thousands of ancestors with such names.
        std::string().swap(fileName);
    }

    std::uint32_t count = 0;
    data >> count;
    std::vector<QvContentID> ancestors;
    // An ancestor needs at least 56 bytes: six words of 8, a name length of 4 and a count of 4.
    // With 100 bytes left there is room for one, so a count of 2 is refused before any ancestor is
    // read.
    if (count > data._getRemainingSize() / kSmallestContentID || (count > 0 && depth == kDeepestAncestry)) {
        Qv::LogError(kReadPastEnd);
    } else {
        for (; count > 0; --count) {
            ancestors.push_back(readContentID(data, depth + 1));
        }
    }
    return QvContentID::_createFromFields(runtimeID, rawID, identifier, std::move(fileName), std::move(ancestors));
}

} // namespace

EventData::EventData(std::vector<std::uint8_t> bytes)
    : m_bytes(std::move(bytes))
    , m_writeCursor(m_bytes.size())
{
}

// Copies the bytes but not the cursors: the copy is read from its start and written at its end.
EventData::EventData(EventData const& other)
    : EventData(other.m_bytes)
{
}

EventData::EventData(EventData&& other) noexcept
    : EventData(other._takeData())
{
}

EventData& EventData::operator=(EventData const& other)
{
    setData(other.m_bytes);
    return *this;
}

EventData& EventData::operator=(EventData&& other) noexcept
{
    // The bytes are taken out before they are set, so assigning an object to itself keeps them.
    setData(other._takeData());
    return *this;
}

EventData::~EventData() = default;

void EventData::setData(std::vector<std::uint8_t> bytes)
{
    m_bytes = std::move(bytes);
    m_writeCursor = m_bytes.size();
    m_readCursor = 0;
}

void EventData::clear()
{
    m_bytes.clear();
    m_writeCursor = 0;
    m_readCursor = 0;
}

std::vector<std::uint8_t> EventData::_takeData()
{
    // The cursors must go back with the bytes: a write cursor beyond the end would make the
    // subtraction in _insertData() wrap around.
    m_writeCursor = 0;
    m_readCursor = 0;
    return std::exchange(m_bytes, {});
}

void EventData::_insertData(void const* bytes, std::size_t count)
{
    auto const* const first = static_cast<std::uint8_t const*>(bytes);
    // Overwrites from the cursor to the end, then appends. With 10 bytes, the cursor at 8 and 5 to
    // write, two are replaced, three are added and the cursor ends at 13. The source must not lie
    // in m_bytes, which may move as it grows.
    std::size_t const overwritten = std::min(count, m_bytes.size() - m_writeCursor);
    std::copy_n(first, overwritten, m_bytes.begin() + static_cast<std::ptrdiff_t>(m_writeCursor));
    m_bytes.insert(m_bytes.end(), first + overwritten, first + count);
    m_writeCursor += count;
}

bool EventData::_getData(void* bytes, std::size_t count) const
{
    if (!ByteReader(m_bytes.data() + m_readCursor, _getRemainingSize()).read(bytes, count)) {
        Qv::LogError(kReadPastEnd);
        return false;
    }
    m_readCursor += count;
    return true;
}

EventData& EventData::operator<<(QvMath::Matrix44T<double> const& value)
{
    static_assert(sizeof value == 16 * sizeof(double));
    _insertData(&value, sizeof value);
    return *this;
}

// Written as a length of 4 bytes and the characters without a terminator, so "abc" takes 7 bytes.
EventData& EventData::operator<<(std::string const& value)
{
    *this << static_cast<std::uint32_t>(value.size());
    _insertData(value.data(), value.size());
    return *this;
}

EventData& EventData::operator<<(char const* value)
{
    // Null is written like an empty text. The layout is that of std::string, into which it can be
    // read back.
    std::size_t const length = value ? std::strlen(value) : 0;
    *this << static_cast<std::uint32_t>(length);
    _insertData(value, length);
    return *this;
}

EventData& EventData::operator<<(QvUuid const& value)
{
    _insertData(&value, sizeof value);
    return *this;
}

// The order of the fields must stay the same as in readContentID().
EventData& EventData::operator<<(QvContentID const& value)
{
    auto const& identifier = value.getIdentifier();
    auto const runtimeID = value.getRuntimeIDAsWords();
    auto const rawID = value.getRawIDAsWords();
    *this << identifier.first << identifier.second << runtimeID.first << runtimeID.second << rawID.first << rawID.second
          << value.getFile() << static_cast<std::uint32_t>(value.getAncestors().size());
    for (QvContentID const& ancestor : value.getAncestors()) {
        *this << ancestor;
    }
    return *this;
}

EventData& EventData::operator<<(QvContentReference const& value)
{
    return *this << value.isStrongReference() << value.getContentID();
}

EventData const& EventData::operator>>(bool& value) const
{
    // Read as a number, because a bool may not hold a byte other than 0 or 1. Any byte but 0
    // counts as true.
    unsigned char byte = 0;
    if (_getData(&byte, sizeof byte)) {
        value = byte != 0;
    }
    return *this;
}

EventData const& EventData::operator>>(QvMath::Matrix44T<double>& value) const
{
    static_assert(std::is_trivially_copyable_v<QvMath::Matrix44T<double>>);
    double elements[16];
    // Starts from the present elements, so that those missing from the payload can keep their
    // values.
    std::memcpy(elements, &value, sizeof elements);
    for (double& element : elements) {
        *this >> element;
    }
    std::memcpy(static_cast<void*>(&value), elements, sizeof elements);
    return *this;
}

EventData const& EventData::operator>>(std::string& value) const
{
    // Emptied first, so that resize() fills the whole text with zeros and no old characters
    // remain.
    value.clear();
    std::uint32_t length = 0;
    *this >> length;
    // A text that is longer than the rest of the payload is an error. Its length may be any number, so it must not take
    // much memory.
    value.resize(length <= _getRemainingSize() ? length : std::min(length, kLongestMissingText));
    if (length > 0) {
        // Gets the announced length, not the size of the text. If 1000000 is announced and 20
        // bytes are left, the text has 65536 zeros and this read must fail, since it would not
        // fit.
        _getData(value.data(), length);
    }
    return *this;
}

EventData const& EventData::operator>>(QvUuid& value) const
{
    static_assert(std::is_trivially_copyable_v<QvUuid>);
    _getData(static_cast<void*>(&value), sizeof value);
    return *this;
}

EventData const& EventData::operator>>(QvContentID& value) const
{
    value = QvContentID();
    value = readContentID(*this, 0);
    return *this;
}

EventData const& EventData::operator>>(QvContentReference& value) const
{
    // A payload that has already ended gives a reference that is not strong.
    bool strong = false;
    *this >> strong;
    value.enableStrongReference(strong);
    QvContentID id;
    *this >> id;
    value = id;
    return *this;
}

} // namespace QvSim
