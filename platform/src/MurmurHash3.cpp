/*
 * Computes the 32-bit and the 128-bit MurmurHash3 of a block of bytes. Both variants mix whole
 * blocks into a running state, then the rest padded with zeros, then the length, and finally
 * spread the bits of the result. Words are read and written in the machine's byte order, so
 * results kept or exchanged depend on it. The caller provides 4 or 16 bytes for the output.
 */
#include "QvPlatform/MurmurHash3.h"

#include <bit>
#include <cstddef>
#include <cstring>

namespace {

template <class Word>
Word readWord(unsigned char const* bytes)
{
    Word word;
    // Copied rather than read through a cast pointer, because the input may start at an address
    // that is not aligned for the word.
    std::memcpy(&word, bytes, sizeof(word));
    return word;
}

/// The last bytes of the input, which fill no whole word, with zeros after them.
template <class Word>
Word readRest(unsigned char const* bytes, std::size_t count)
{
    Word word = 0;
    // The count must not exceed the size of the word. On a little-endian machine the bytes 01 02
    // 03 give 0x00030201.
    std::memcpy(&word, bytes, count);
    return word;
}

std::uint32_t scramble32(std::uint32_t word)
{
    return std::rotl(word * 0xCC9E2D51u, 15) * 0x1B873593u;
}

std::uint32_t finish32(std::uint32_t hash)
{
    // The shifts carry high bits down, which multiplication alone cannot do. Zero stays zero, so
    // an empty input with seed 0 hashes to 0.
    hash = (hash ^ hash >> 16) * 0x85EBCA6Bu;
    hash = (hash ^ hash >> 13) * 0xC2B2AE35u;
    return hash ^ hash >> 16;
}

constexpr std::uint64_t kFactor1 = 0x87C37B91114253D5u;
constexpr std::uint64_t kFactor2 = 0x4CF5AD432745937Fu;

std::uint64_t scrambleFirst64(std::uint64_t word)
{
    return std::rotl(word * kFactor1, 31) * kFactor2;
}

std::uint64_t scrambleSecond64(std::uint64_t word)
{
    return std::rotl(word * kFactor2, 33) * kFactor1;
}

std::uint64_t finish64(std::uint64_t hash)
{
    hash = (hash ^ hash >> 33) * 0xFF51AFD7ED558CCDu;
    hash = (hash ^ hash >> 33) * 0xC4CEB9FE1A85EC53u;
    return hash ^ hash >> 33;
}

} // namespace

void MurmurHash3_x86_32(void const* data, int length, std::uint32_t seed, void* out)
{
    auto const* bytes = static_cast<unsigned char const*>(data);
    // A negative length counts as empty input; converted directly, it would become a huge size.
    std::size_t left = length > 0 ? static_cast<std::size_t>(length) : 0;
    auto const total = static_cast<std::uint32_t>(left);
    std::uint32_t hash = seed;
    for (; left >= 4; left -= 4, bytes += 4) {
        hash = std::rotl(hash ^ scramble32(readWord<std::uint32_t>(bytes)), 13) * 5 + 0xE6546B64u;
    }
    // For 7 bytes the loop has taken 4, and the last 3 are mixed in here, without the rotation and
    // addition that follow a whole word.
    if (left > 0) {
        hash ^= scramble32(readRest<std::uint32_t>(bytes, left));
    }
    hash = finish32(hash ^ total);
    std::memcpy(out, &hash, sizeof(hash));
}

void MurmurHash3_x64_128(void const* data, int length, std::uint32_t seed, void* out)
{
    auto const* bytes = static_cast<unsigned char const*>(data);
    std::size_t left = length > 0 ? static_cast<std::size_t>(length) : 0;
    std::uint64_t const total = left;
    std::uint64_t first = seed;
    std::uint64_t second = seed;
    for (; left >= 16; left -= 16, bytes += 16) {
        first ^= scrambleFirst64(readWord<std::uint64_t>(bytes));
        first = (std::rotl(first, 27) + second) * 5 + 0x52DCE729u;
        second ^= scrambleSecond64(readWord<std::uint64_t>(bytes + 8));
        second = (std::rotl(second, 31) + first) * 5 + 0x38495AB5u;
    }
    // Of 29 bytes, 13 are left after one block: the last 5 go into the second half here, and the 8
    // before them into the first half below.
    if (left > 8) {
        second ^= scrambleSecond64(readRest<std::uint64_t>(bytes + 8, left - 8));
        left = 8;
    }
    if (left > 0) {
        first ^= scrambleFirst64(readRest<std::uint64_t>(bytes, left));
    }
    // The length tells apart inputs that the zero padding makes equal, such as one byte and the
    // same byte with a zero behind it.
    first ^= total;
    second ^= total;
    // Added crosswise before and after the final mixing, so that each half of the result depends
    // on both halves of the state.
    first += second;
    second += first;
    first = finish64(first);
    second = finish64(second);
    first += second;
    second += first;
    std::uint64_t const words[] = {first, second};
    std::memcpy(out, words, sizeof(words));
}
