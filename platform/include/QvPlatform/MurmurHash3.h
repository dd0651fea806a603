#pragma once

#include <cstdint>

/// The published MurmurHash3 functions: fast hashes that spread well but protect nothing. The length is in bytes.

/// Writes 4 bytes.
void MurmurHash3_x86_32(void const* data, int length, std::uint32_t seed, void* out);

/// Writes 16 bytes: two 64-bit words in the machine's byte order.
void MurmurHash3_x64_128(void const* data, int length, std::uint32_t seed, void* out);
