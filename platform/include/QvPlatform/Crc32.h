#pragma once

#include <cstddef>
#include <cstdint>

namespace Qv {

/// The usual CRC-32 (polynomial 0xEDB88320): "123456789" gives 0xCBF43926. Pass a former result to go on from it.
std::uint32_t calculateCRC32(void const* data, std::size_t length, std::uint32_t initial = 0);

} // namespace Qv
