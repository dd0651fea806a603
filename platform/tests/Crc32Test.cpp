/*
 * Checks a checksum taken at once and one continued over two parts.
 */
#include "QvPlatform/Crc32.h"

#include <gtest/gtest.h>

TEST(Crc32, MatchesThePublishedCheckValueAndGoesOn)
{
    EXPECT_EQ(Qv::calculateCRC32("123456789", 9), 0xCBF43926u);
    EXPECT_EQ(Qv::calculateCRC32("56789", 5, Qv::calculateCRC32("1234", 4)), 0xCBF43926u);
}
