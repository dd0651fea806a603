#include "QvPlatform/Crc32.h"

#include <array>
#include <bit>
#include <cstring>

namespace Qv {
namespace {

using Table = std::array<std::uint32_t, 256>;

/// The first table is the usual one, for the last byte; table n is for a byte that n others follow. Together they take
/// eight bytes in one step, and every name that becomes an id passes here.
constexpr std::array<Table, 8> kTables = [] {
    std::array<Table, 8> tables{};
    for (std::uint32_t index = 0; index < 256; ++index) {
        std::uint32_t value = index;
        for (Table& table : tables) {
            for (int bit = 0; bit < 8; ++bit) {
                value = (value >> 1) ^ ((value & 1) ? 0xEDB88320u : 0u);
            }
            table[index] = value;
        }
    }
    return tables;
}();

std::uint32_t addEightBytes(std::uint32_t crc, unsigned char const* bytes)
{
    static_assert(std::endian::native == std::endian::little);
    std::uint64_t word;
    std::memcpy(&word, bytes, sizeof(word));
    word ^= crc;
    crc = 0;
    for (int index = 0; index < 8; ++index) {
        crc ^= kTables[7 - index][word >> 8 * index & 0xFF];
    }
    return crc;
}

} // namespace

std::uint32_t calculateCRC32(void const* data, std::size_t length, std::uint32_t initial)
{
    auto const* bytes = static_cast<unsigned char const*>(data);
    std::uint32_t crc = ~initial;
    for (; length >= 8; length -= 8, bytes += 8) {
        crc = addEightBytes(crc, bytes);
    }
    for (; length > 0; --length, ++bytes) {
        crc = (crc >> 8) ^ kTables[0][(crc ^ *bytes) & 0xFF];
    }
    return ~crc;
}

} // namespace Qv
