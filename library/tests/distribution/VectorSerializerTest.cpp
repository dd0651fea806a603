/*
 * Runs a vector of doubles through sender and receiver serializers and checks the bytes between
 * them. Writing returns a parsed record, so tests can compare its segments, and reading makes sure
 * that exactly one record is consumed. The sender first sends the whole vector, then changes plus
 * a moving window that refreshes the rest, so the order of the writes matters in each test. The
 * receiver must apply these parts, build up a vector it joined late and survive damaged records.
 */
#include "distribution/VectorSerializer.h"

#include "QvData/Vector.h"

#include <cstring>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/resource.h>

using namespace QvSim::QvSerializationUtils;
using Doubles = QvData::Vector<double>;
using Segment = VectorSerializer::SegmentDefinition;

namespace {

struct Record
{
    std::uint32_t itemCount = 0;
    std::vector<Segment> segments;
    std::string bytes;
    bool complete = false;

    // Offsets and lengths are in bytes: 100 doubles are whole as one segment from 0 with length
    // 800.
    bool isWhole() const { return segments == std::vector<Segment>{{0, itemCount * 8}}; }
};

Record write(VectorSerializer& serializer, bool complete = false)
{
    std::stringstream stream;
    Record record;
    record.complete = serializer.serialize(stream, complete);
    record.bytes = stream.str();
    // The header holds the item count, the segment count and the number of bytes that follow it.
    // Each segment is an offset and a length, followed by its data.
    std::uint32_t header[3];
    std::memcpy(header, record.bytes.data(), sizeof header);
    record.itemCount = header[0];
    std::size_t position = sizeof header;
    for (std::uint32_t i = 0; i < header[1]; ++i) {
        Segment segment;
        std::memcpy(&segment, record.bytes.data() + position, sizeof segment);
        record.segments.push_back(segment);
        position += sizeof segment + segment.length;
    }
    // The segments must fill the record exactly, without a gap or a rest.
    EXPECT_EQ(position, record.bytes.size());
    EXPECT_EQ(header[2] + sizeof header, record.bytes.size());
    return record;
}

void read(VectorSerializer& serializer, std::string const& bytes, bool apply = true)
{
    // The appended word shows whether reading stops right at the end of the record, since other
    // data may follow in the same stream.
    std::stringstream stream(bytes + "next");
    serializer.deserialize(stream, apply);
    EXPECT_FALSE(stream.fail());
    EXPECT_EQ(stream.str().substr(static_cast<std::size_t>(stream.tellg())), "next");
}

class VectorSerializerTest : public testing::Test
{
protected:
    void resize(std::size_t count)
    {
        sent.resize(count);
        for (std::size_t i = 0; i < count; ++i) {
            // Values start at 1, so an item that never arrived and stayed zero is noticed.
            sent.setValue(i, static_cast<double>(i + 1));
        }
    }

    Doubles sent{Qv::QvID("sent"), nullptr};
    Doubles received{Qv::QvID("received"), nullptr};
    VectorSerializer receiver{&received};
};

TEST_F(VectorSerializerTest, SmallVectorsAlwaysGoWhole)
{
    resize(100);
    VectorSerializer sender(&sent);
    for (int frame = 0; frame < 3; ++frame) {
        Record const record = write(sender);
        EXPECT_TRUE(record.complete && record.isWhole());
        read(receiver, record.bytes);
        EXPECT_TRUE(received.isEqual(sent));
    }
    sent.resize(0);
    read(receiver, write(sender).bytes);
    EXPECT_EQ(received.size(), 0u);
}

TEST_F(VectorSerializerTest, LargeVectorsSendChangesAndARollingRefresh)
{
    // 1,200,000 bytes, far more than the 10240 that one refresh covers.
    resize(150000);
    VectorSerializer sender(&sent);
    EXPECT_TRUE(write(sender).isWhole());
    EXPECT_EQ(write(sender).segments, (std::vector<Segment>{{0, 10240}}));
    EXPECT_EQ(write(sender).segments, (std::vector<Segment>{{10240, 10240}}));

    // Two neighbouring items become one segment: item 10 starts at byte 80 and both take 16 bytes.
    // The refresh goes on beside it with its full length.
    sent.setValue(10, -1);
    sent.setValue(11, -1);
    Record const changes = write(sender);
    EXPECT_FALSE(changes.complete);
    EXPECT_EQ(changes.segments, (std::vector<Segment>{{80, 16}, {20480, 10240}}));

    // After a change of the whole vector the sender compares.
    Doubles other(Qv::QvID("other"), nullptr);
    other = sent;
    other.setValue(200, -1);
    sent = other;
    // Comparing works in blocks of 1024 bytes. Item 200 starts at byte 1600, so the block from
    // 1024 to 2047 is sent.
    EXPECT_EQ(write(sender).segments.front(), (Segment{1024, 1024}));

    // The window wraps at the end.
    Record record;
    do {
        record = write(sender);
    } while (record.segments.size() == 1);
    EXPECT_EQ(record.segments[0].offset + record.segments[0].length, 1200000u);
    // The 8 bytes are the description of the second segment, which counts against the window. If
    // the last piece starts at 1198080, it has 1920 bytes and 10240 - 8 - 1920 = 8312 are left for
    // the beginning.
    EXPECT_EQ(record.segments[1], (Segment{0, 10240 - 8 - record.segments[0].length}));

    EXPECT_TRUE(write(sender, true).isWhole());
    // Makes the next record whole without the argument of the call above.
    sender.sendWhole();
    EXPECT_TRUE(write(sender).isWhole());
}

TEST_F(VectorSerializerTest, ResizedVectorsGoWhole)
{
    resize(1000);
    VectorSerializer sender(&sent);
    read(receiver, write(sender).bytes);
    resize(10);
    read(receiver, write(sender).bytes);
    // Back at a size that the sender has sent before, but the receiver no longer holds.
    resize(1000);
    Record const record = write(sender);
    EXPECT_TRUE(record.isWhole());
    read(receiver, record.bytes);
    EXPECT_TRUE(received.isEqual(sent));
}

TEST_F(VectorSerializerTest, ChangesReachTheReceiverOnce)
{
    resize(1000);
    VectorSerializer sender(&sent);
    read(receiver, write(sender).bytes);
    int changes = 0;
    received.addObserver([&](QvData::FieldBase const&) { ++changes; });
    // Holds just refreshed bytes that the receiver already has, so observers must not be called.
    read(receiver, write(sender).bytes);
    EXPECT_EQ(changes, 0);
    sent.setValue(1, 7);
    // Far from the first change, yet both arrive in one record and cause one notification.
    sent.setValue(900, 8);
    read(receiver, write(sender).bytes);
    EXPECT_EQ(changes, 1);
    EXPECT_TRUE(received.isEqual(sent));

    sent.setValue(5, 7);
    // Without applying, the record is consumed but the vector keeps its old value, 6 for item 5.
    read(receiver, write(sender).bytes, false);
    EXPECT_EQ(received.getValue(5), 6);

    // Back to what the vector held before it was sent whole.
    Doubles former(Qv::QvID("former"), nullptr);
    former = sent;
    sent.setValue(500, 9);
    read(receiver, write(sender, true).bytes);
    // Item 500 goes from 9 back to 501. The sender must compare with what it sent last, or it
    // would miss this change.
    sent = former;
    read(receiver, write(sender).bytes);
    EXPECT_TRUE(received.isEqual(sent));
}

/// Also while a part of it goes on changing.
TEST_F(VectorSerializerTest, LateReceiverShowsTheVectorWhenAllOfItHasCome)
{
    for (int const changing : {0, 100}) {
        SCOPED_TRACE(changing);
        resize(1000);
        // The fixture's vector is still full from the previous round, and the loop below waits for
        // it to leave size 0.
        received.resize(0);
        VectorSerializer sender(&sent);
        VectorSerializer late(&received);
        // The whole vector goes out here and the late receiver misses it, so it depends on the
        // refresh.
        write(sender);
        int frames = 0;
        while (received.size() == 0 && frames < 200) {
            for (int i = 0; i < changing; ++i) {
                sent.setValue(i, -frames);
            }
            read(late, write(sender).bytes);
            ++frames;
        }
        EXPECT_TRUE(received.isEqual(sent));
        // The vector stays empty until all 8000 bytes have come in small parts, even if changed
        // items arrive in each frame.
        EXPECT_GT(frames, 55);
    }
}

TEST_F(VectorSerializerTest, DamagedRecordsWriteNowhere)
{
    resize(1000);
    VectorSerializer sender(&sent);
    read(receiver, write(sender).bytes);
    auto const record = [](std::initializer_list<std::uint32_t> words) {
        return std::string(reinterpret_cast<char const*>(words.begin()), words.size() * 4);
    };
    // The vector has 8000 bytes, and 7998 + 4 = 8002 ends beyond them.
    read(receiver, record({1000, 1, 12, 7998, 4, 5}));
    // In 32 bits this offset plus 4 wraps to 2 and would look valid.
    read(receiver, record({1000, 1, 12, 0xfffffffe, 4, 5}));
    EXPECT_TRUE(received.isEqual(sent));

    std::stringstream huge(record({0xffffffff, 0, 0}));
    receiver.deserialize(huge, true);
    EXPECT_TRUE(huge.fail());
    // Announces more than four billion segments but holds none; reading must end with the data.
    std::stringstream endless(record({1000, 0xffffffff, 0}));
    receiver.deserialize(endless, true);
    EXPECT_TRUE(received.isEqual(sent));

    // Memory is taken for what arrives, not for what is announced.
    auto const largestMemory = [] {
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        // The peak never falls, so the difference below shows new memory even if it was released
        // again.
        return usage.ru_maxrss;
    };
    long const before = largestMemory();
    // A valid segment of 4 bytes in a vector announced with 400 MB. One part is not enough to
    // replace the vector.
    read(receiver, record({50000000, 1, 12, 80, 4, 5}));
    EXPECT_LT(largestMemory() - before, 200000) << "kilobytes of 400,000";
    EXPECT_TRUE(received.isEqual(sent));
}

} // namespace
