#include "QvPlatform/Crc32.h"

#include <array>

namespace Qv {
namespace {

constexpr std::array<std::uint32_t, 256> kTable = [] {
    std::array<std::uint32_t, 256> table{};
    for (std::uint32_t index = 0; index < 256; ++index) {
        std::uint32_t value = index;
        for (int bit = 0; bit < 8; ++bit) {
            value = (value >> 1) ^ ((value & 1) ? 0xEDB88320u : 0u);
        }
        table[index] = value;
    }
    return table;
}();

} // namespace

std::uint32_t calculateCRC32(void const* data, std::size_t length, std::uint32_t initial)
{
    auto const* bytes = static_cast<unsigned char const*>(data);
    std::uint32_t crc = ~initial;
    for (std::size_t index = 0; index < length; ++index) {
        crc = (crc >> 8) ^ kTable[(crc ^ bytes[index]) & 0xFF];
    }
    return ~crc;
}

} // namespace Qv
