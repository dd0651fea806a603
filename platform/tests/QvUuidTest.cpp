/*
 * Tests reading and writing identifiers as text, the random and the name-based ways to make them,
 * and their layout in memory. Text that does not parse gives the null identifier instead of an
 * exception.
 */
#include "QvPlatform/QvUuid.h"

#include <gtest/gtest.h>

#include <cstring>

using QvSim::QvUuid;

TEST(QvUuid, ReadsTheUsualTextsAndGivesNullForAllOthers)
{
    std::string const text = "3a6c7474-6a01-5f06-ac36-c3a0d7cad4bf";
    QvUuid const uuid(text);
    EXPECT_EQ(uuid.toString(), text);
    EXPECT_EQ(uuid.getBytes()[0], 0x3A);
    EXPECT_EQ(uuid.getBytes()[15], 0xBF);
    // Braces and capital letters are accepted on reading, while toString() writes small letters
    // without braces.
    EXPECT_EQ(QvUuid("{3A6C7474-6A01-5F06-AC36-C3A0D7CAD4BF}"), uuid);

    // Near misses: one digit short, an unclosed brace, a hyphen moved to the end so that the
    // length of 36 stays right, and a last character that is no hexadecimal digit.
    for (char const* other :
        {"", "{}", "3a6c7474", "3a6c7474-6a01-5f06-ac36-c3a0d7cad4b", "{3a6c7474-6a01-5f06-ac36-c3a0d7cad4bf",
            "3a6c74746a01-5f06-ac36-c3a0d7cad4bf-", "3a6c7474-6a01-5f06-ac36-c3a0d7cad4bg"}) {
        EXPECT_TRUE(QvUuid(std::string_view(other)).isNull()) << other;
    }
    EXPECT_EQ(QvUuid::NullUuid().toString(), "00000000-0000-0000-0000-000000000000");
}

TEST(QvUuid, IsNewEachTimeByDefault)
{
    QvUuid const first;
    QvUuid const second;
    EXPECT_FALSE(first.isNull());
    EXPECT_NE(first, second);
    // For two different values exactly one order may hold, as sorted containers require.
    EXPECT_NE(first < second, second < first);
}

TEST(QvUuid, KeepsItsImageAndItsNamedValues)
{
    // Stored files and other processes hold both.
    QvUuid const named = QvUuid::createFromName("Simulation/Seat");
    EXPECT_EQ(named.toString(), "fca4e55a-c1b9-569c-98d0-91a07ece7849");
    EXPECT_NE(named, QvUuid::createFromName("Simulation/seat"));

    unsigned char image[17];
    // Copies 17 bytes of the object itself: the 16 of getBytes() come first and a zero byte
    // follows them.
    std::memcpy(image, &named, sizeof(image));
    EXPECT_EQ(std::memcmp(image, named.getBytes().data(), 16), 0);
    EXPECT_EQ(image[16], 0);
}
