/*
 * Exercises identifiers that are the CRC-32 of a text, held as an int, together with the table
 * that leads from the number back to the text. That table outlives the single identifiers and is
 * shared by the threads, so the texts used here are chosen to be unique to their test.
 */
#include "Qv/QvID.h"

#include "QvPlatform/Crc32.h"

#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <vector>

namespace {

using Qv::QvID;

TEST(QvID, IsTheChecksumOfItsText)
{
    // The usual check value of the checksum has its top bit set: it sorts as a negative number.
    QvID const id("123456789");
    // As an int this is -873187034, below INVALID, while the positive number of b lies above it.
    EXPECT_EQ(id.getValue(), static_cast<int>(0xCBF43926u));
    EXPECT_EQ(id, QvID(std::string("123456789")));
    // Compares addresses, not characters.
    EXPECT_EQ(id.str(), QvID("123456789").str()) << "one text for all";
    EXPECT_LT(id, QvID::INVALID);
    EXPECT_LT(QvID::INVALID, QvID("b")) << "0x71BEEFF9";
}

TEST(QvID, KnowsTheTextsOfNumbers)
{
    QvID const known("QvIDTest known text");
    EXPECT_STREQ(QvID(known.getValue()).str(), "QvIDTest known text");

    char const* const later = "QvIDTest text that comes later";
    // Computes the number without making an identifier from the text, so the table doesn't know it
    // yet.
    QvID const unknown(static_cast<int>(Qv::calculateCRC32(later, std::string(later).size())));
    EXPECT_STREQ(unknown.str(), "");
    // The temporary enters the text, and from here on the number leads to it.
    EXPECT_EQ(unknown, QvID(later));
    EXPECT_STREQ(QvID(unknown.getValue()).str(), later);

    for (char const* const text : {"", static_cast<char const*>(nullptr)}) {
        QvID id("something");
        id.reset(text);
        EXPECT_EQ(id, QvID::INVALID);
        EXPECT_STREQ(id.str(), "");
    }
}

TEST(QvID, LetsTheFirstOfTwoTextsWithOneNumberStand)
{
    // Two words with the same CRC-32. The table holds one text per number, so the later one is
    // answered with the earlier.
    ASSERT_EQ(Qv::calculateCRC32("plumless", 8), Qv::calculateCRC32("buckeroo", 8));
    QvID const first("plumless");
    QvID const second("buckeroo");
    EXPECT_EQ(first, second);
    EXPECT_STREQ(second.str(), "plumless");
}

// Four threads enter the same 10000 texts at once, each filling its own list.
TEST(QvID, IsMadeByManyThreads)
{
    std::vector<std::vector<char const*>> texts(4);
    std::vector<std::thread> threads;
    for (auto& found : texts) {
        threads.emplace_back([&found] {
            for (int number = 0; number < 10000; ++number) {
                found.push_back(QvID("QvIDTest " + std::to_string(number)).str());
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_STREQ(texts[0][1234], "QvIDTest 1234");
    for (auto const& found : texts) {
        // The lists hold pointers, so equality means that the threads were given the same stored
        // text and not equal copies.
        EXPECT_EQ(found, texts[0]);
    }
}

} // namespace
