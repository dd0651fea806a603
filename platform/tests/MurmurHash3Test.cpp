#include "QvPlatform/MurmurHash3.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <string_view>
#include <vector>

namespace {

using Hash = void (*)(void const*, int, std::uint32_t, void*);

/// The check that was published with the functions: it hashes the keys {}, {0}, {0, 1} ... of up to 255 bytes, then all
/// these hashes, and takes the first four bytes.
std::uint32_t verificationValue(Hash hash, int hashSize)
{
    std::array<unsigned char, 256> key{};
    std::vector<unsigned char> hashes(256 * hashSize);
    for (int length = 0; length < 256; ++length) {
        key[length] = static_cast<unsigned char>(length);
        hash(key.data(), length, 256 - length, &hashes[length * hashSize]);
    }
    std::array<unsigned char, 16> last{};
    hash(hashes.data(), static_cast<int>(hashes.size()), 0, last.data());
    std::uint32_t value;
    std::memcpy(&value, last.data(), sizeof(value));
    return value;
}

} // namespace

TEST(MurmurHash3, GivesThePublishedVerificationValues)
{
    EXPECT_EQ(verificationValue(&MurmurHash3_x86_32, 4), 0xB0F57EE3u);
    EXPECT_EQ(verificationValue(&MurmurHash3_x64_128, 16), 0x6384BA69u);
}

TEST(MurmurHash3, PutsTheFirstWordFirst)
{
    std::string_view const text = "The quick brown fox jumps over the lazy dog";
    std::uint64_t words[2];
    MurmurHash3_x64_128(text.data(), static_cast<int>(text.size()), 0, words);
    EXPECT_EQ(words[0], 0xE34BBC7BBC071B6Cu);
    EXPECT_EQ(words[1], 0x7A433CA9C49A9347u);
}
