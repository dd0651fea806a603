/*
 * Pins down the byte layout of event data and how reading behaves when bytes are missing or wrong.
 * Values are appended with one operator and taken from a moving read position with the other, and
 * most tests compare sizes, results and the number of logged read errors. Content ids get the
 * closest look because they carry their ancestors recursively, which must stay bounded for data
 * from other processes.
 */
#include "events/EventData.h"

#include "QvPlatform/QvUuid.h"
#include "RecordedLog.h"
#include "objects/QvContentID.h"
#include "objects/QvContentReference.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <string>
#include <vector>

using QvSim::EventData;
using QvSim::QvContentID;

namespace {

using Bytes = std::vector<std::uint8_t>;

std::size_t errorCount(RecordedLog const& log)
{
    std::size_t count = 0;
    for (auto const& message : log.messages()) {
        // Level and text must both match, so other messages in the log do not disturb the count.
        count += message.level == Qv::eLogError && message.text == "EventData::operator>>, reading pass end of data\n";
    }
    return count;
}

template <class T>
void expectRoundTrip(T const& value, std::size_t size)
{
    EventData data;
    data << value;
    EXPECT_EQ(data.data().size(), size);
    T result{};
    data >> result;
    EXPECT_EQ(result, value);
    // Reading must take exactly the bytes that writing added.
    EXPECT_EQ(data._getRemainingSize(), 0u);
}

QvContentID nested(int depth)
{
    QvContentID id = QvContentID::createUnique();
    for (; depth > 0; --depth) {
        QvContentID const unique = QvContentID::createUnique();
        // Each step makes the former id the single ancestor of a new one, so the chain has as many
        // ancestor levels as the depth.
        id = QvContentID::_createFromFields({1, 2}, {3, 4}, unique.getIdentifier(), "", {id});
    }
    return id;
}

} // namespace

TEST(EventData, ValuesHaveTheLayoutThatAllProcessesShare)
{
    EventData data;
    data << 7 << std::string("ab") << true;
    // Numbers have their lowest byte first. A text is its length in four bytes and its characters
    // without a terminating zero.
    EXPECT_EQ(data.data(), (Bytes{7, 0, 0, 0, 2, 0, 0, 0, 'a', 'b', 1}));

    expectRoundTrip<signed char>(-3, 1);
    expectRoundTrip<unsigned char>(200, 1);
    expectRoundTrip<short>(-300, 2);
    expectRoundTrip<unsigned short>(60000, 2);
    expectRoundTrip<unsigned int>(4000000000u, 4);
    expectRoundTrip<long>(-5000000000, 8);
    expectRoundTrip<unsigned long>(~0ul, 8);
    expectRoundTrip<float>(1.5f, 4);
    expectRoundTrip<double>(-0.1, 8);
    expectRoundTrip(QvSim::QvUuid(), 17);
    expectRoundTrip(std::string(), 4);

    EventData null;
    // A null pointer is written like an empty text, as a length of zero.
    null << static_cast<char const*>(nullptr);
    EXPECT_EQ(null.data(), (Bytes{0, 0, 0, 0}));
}

TEST(EventData, ContentIdsTravelWithTheirAncestors)
{
    EventData empty;
    empty << QvContentID();
    // Three ids of 16 bytes, the length of the file name and the number of ancestors: 48 + 4 + 4.
    EXPECT_EQ(empty.data().size(), 56u);

    QvContentID const ancestor = QvContentID::createUnique();
    QvContentID const id = QvContentID::_createFromFields({1, 2}, {3, 4}, {5, 6}, "crane.qvo", {ancestor});
    QvSim::QvContentReference reference{id};
    reference.enableStrongReference(true);
    EventData data;
    data << reference;
    // One byte for the strong flag, the id, nine characters of the file name and the ancestor,
    // which has no file name.
    EXPECT_EQ(data.data().size(), 1 + 56 + 9 + 56u);
    // Identifier, runtime id, raw id: the first word of each.
    EXPECT_EQ((std::vector<int>{data.data()[1], data.data()[17], data.data()[33]}), (std::vector<int>{5, 1, 3}));

    QvSim::QvContentReference result;
    data >> result;
    EXPECT_TRUE(result.isStrongReference());
    EXPECT_EQ(result.getContentID(), id);
    EXPECT_EQ(result.getContentID().getFile(), "crane.qvo");
    ASSERT_EQ(result.getContentID().getAncestors().size(), 1u);
    EXPECT_EQ(result.getContentID().getAncestors()[0], ancestor);
}

TEST(EventData, ReadingPastTheEndTakesNothing)
{
    RecordedLog const log;
    EventData const data(Bytes{1, 2, 3});
    int number = 42;
    // An int needs four bytes and three are there. The variable stays as it was and the read
    // position does not move, so the byte below is still the first one.
    data >> number;
    EXPECT_EQ(number, 42);
    EXPECT_EQ(errorCount(log), 1u);

    unsigned char byte = 0;
    data >> byte;
    EXPECT_EQ(byte, 1);
    EXPECT_EQ(errorCount(log), 1u);
}

TEST(EventData, AMissingTextIsZerosButNeverAFloodOfThem)
{
    struct Case
    {
        std::uint32_t announced;
        std::size_t size;
    };

    // One byte follows the announced length. The text becomes zeros of that length, but at most
    // 65536, and does not take in the byte that is there.
    for (Case const& test : {Case{10, 10}, Case{0xFFFFFFFF, 65536}}) {
        RecordedLog const log;
        EventData data;
        data << test.announced << true;
        std::string text = "old";
        data >> text;
        EXPECT_EQ(text, std::string(test.size, '\0'));
        EXPECT_EQ(errorCount(log), 1u);
    }
}

TEST(EventData, AncestorsOfAStrangerAreBounded)
{
    RecordedLog const log;
    EventData deep;
    // 64 levels are the deepest that is read without an error; 65 below is one too many.
    deep << nested(64);
    QvContentID id;
    deep >> id;
    EXPECT_EQ(errorCount(log), 0u);
    EXPECT_EQ(id.getAncestors().size(), 1u);

    EventData tooDeep;
    tooDeep << nested(65);
    tooDeep >> id;
    EXPECT_EQ(errorCount(log), 1u);

    EventData tooMany;
    tooMany << QvContentID();
    Bytes bytes = tooMany.data();
    // Byte 52 is the lowest of the ancestor count, after 48 bytes of ids and 4 of the name length.
    bytes[52] = 2; // two ancestors in the bytes of one
    bytes.resize(56 + 56);
    EventData(bytes) >> id;
    // The log covers the whole test, so this is one error more than before.
    EXPECT_EQ(errorCount(log), 2u);
    EXPECT_TRUE(id.getAncestors().empty());
}

TEST(EventData, CopiesStartAtTheirBeginningAndClearStartsAnew)
{
    EventData data;
    data << 1 << 2;
    int value = 0;
    data >> value;
    EventData copy(data);
    // The original has already read its 1. A copy that took over the position would give 2.
    copy >> value;
    EXPECT_EQ(value, 1);
    copy << 3;
    // Reading removes nothing, so the two old numbers and the new one make 12 bytes.
    EXPECT_EQ(copy.data().size(), 12u);

    data.clear();
    data << true;
    EXPECT_EQ(data.data(), (Bytes{1}));
}
