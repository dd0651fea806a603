/*
 * Makes 16-byte identifiers at random, from a name or from text, and writes them as 36 lower-case
 * characters with hyphens. Random ones differ with each construction, while the same name gives
 * the same identifier each time. Text that cannot be parsed throws nothing and leaves all bytes
 * zero.
 */
#include "QvPlatform/QvUuid.h"

#include <boost/uuid/name_generator_sha1.hpp>

#include <algorithm>
#include <cerrno>
#include <sys/random.h>
#include <system_error>
#include <type_traits>

namespace QvSim {

// Events, frames and files copy the object's bytes.
static_assert(std::is_trivially_copyable_v<QvUuid>);

namespace {

constexpr std::size_t kTextLength = 36;

constexpr bool isHyphenPosition(std::size_t position)
{
    // The groups have 8, 4, 4, 4 and 12 digits, so the parser and toString share these positions.
    return position == 8 || position == 13 || position == 18 || position == 23;
}

/// -1 for a character that is no hexadecimal digit.
int digitValue(char character)
{
    if (character >= '0' && character <= '9') {
        return character - '0';
    }
    // Setting this bit turns 'A' to 'F' into 'a' to 'f' and leaves lower-case letters alone, so
    // both cases are accepted.
    char const lower = static_cast<char>(character | 0x20);
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

} // namespace

QvUuid::QvUuid()
{
    // From the system each time: bytes kept in advance would come twice after a fork.
    if (::getentropy(m_bytes.data(), m_bytes.size()) != 0) {
        throw std::system_error(errno, std::generic_category(), "QvUuid: no random bytes");
    }
    // Keeps the low four bits: 0xB7 becomes 0x47.
    m_bytes[6] = (m_bytes[6] & 0x0F) | 0x40; // version 4, random
    // Sets the top two bits to binary 10, which marks the variant: 0xFF becomes 0xBF.
    m_bytes[8] = (m_bytes[8] & 0x3F) | 0x80;
}

QvUuid::QvUuid(std::string_view text)
    : m_bytes{}
{
    // Braces are accepted only as a pair around a text of full length.
    if (text.size() == kTextLength + 2 && text.front() == '{' && text.back() == '}') {
        text = text.substr(1, kTextLength);
    }
    if (text.size() != kTextLength) {
        return;
    }
    // Collected apart from the member, so that a bad character halfway leaves zeros and not half
    // an identifier.
    Bytes bytes{};
    std::size_t digits = 0;
    for (std::size_t position = 0; position < kTextLength; ++position) {
        if (isHyphenPosition(position)) {
            if (text[position] != '-') {
                return;
            }
            continue;
        }
        int const value = digitValue(text[position]);
        if (value < 0) {
            return;
        }
        // Two digits make a byte, the high one first: "7f" gives 7, then 7 * 16 + 15 = 127.
        bytes[digits / 2] = static_cast<std::uint8_t>(bytes[digits / 2] << 4 | value);
        ++digits;
    }
    m_bytes = bytes;
}

QvUuid QvUuid::createFromName(std::string_view name)
{
    // Changing this namespace would change the identifier of every name.
    static boost::uuids::name_generator_sha1 const generator(boost::uuids::ns::oid());
    boost::uuids::uuid const generated = generator(name.data(), name.size());
    Bytes bytes;
    std::copy(generated.begin(), generated.end(), bytes.begin());
    return QvUuid(bytes);
}

std::string QvUuid::toString() const
{
    constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    text.reserve(kTextLength);
    for (std::uint8_t const byte : m_bytes) {
        // The length so far is the next position: after four bytes it is 8, and a hyphen comes
        // first. Hyphens fall only between whole bytes.
        if (isHyphenPosition(text.size())) {
            text += '-';
        }
        text += kDigits[byte >> 4];
        text += kDigits[byte & 0x0F];
    }
    return text;
}

} // namespace QvSim
