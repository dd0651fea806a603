/*
 * Checks which frame a FrameBuffer gives out for a slave's time: at equal, faster and slower pace,
 * when full, and when the master's clock is unknown. Playback drives the pace tests: its showAt()
 * first sends the frames due up to 50 ms ahead and then takes one. Its messages hold only the
 * frame's number, so a lost or repeated frame shows in the sequence. The vector test puts real
 * content through saving, buffering and restoring instead.
 */
#include "FrameBuffer.h"

#include "Processes.h"
#include "QvData/Vector.h"
#include "distribution/TwinContent.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <set>
#include <vector>

using QvSim::Network::FrameBuffer;

namespace {

/// A master that sends 100 frames a second, and a slave that asks for the one at its time.
class Playback
{
public:
    static constexpr double kMasterStep = 0.01;

    explicit Playback(double slaveStep)
        : m_slaveStep(slaveStep)
    {
    }

    /// The frame that the slave shows; -1 for none. Frames arrive up to 50 ms before their time.
    int showAt(double time)
    {
        // At time 0.023 the first call sends the frames 0 to 7, as 0.07 is below 0.073; later
        // calls send only what has come due since.
        while (m_sent * kMasterStep < time + 0.05) {
            send(m_sent * kMasterStep);
        }
        return numberOf(buffer.takeAt(time, m_slaveStep));
    }

    void send(double clockReading)
    {
        auto const* const bytes = reinterpret_cast<std::uint8_t const*>(&m_sent);
        buffer.add({clockReading, mode}, {bytes, sizeof m_sent});
        ++m_sent;
    }

    int countSent() const { return m_sent; }

    static int numberOf(FrameBuffer::Frame const* frame)
    {
        return frame ? *reinterpret_cast<int const*>(frame->message.data()) : -1;
    }

    FrameBuffer buffer;
    std::uint32_t mode = 0;

private:
    double const m_slaveStep;
    int m_sent = 0;
};

/// Frames tell only what has changed in a large vector since the one before them.
void passOverFramesWithVectors()
{
    using QvSim::QvContentSerialization;
    TestApplication const application;
    Side master(QvContentSerialization::kMaster, application.get());
    Side slave(QvContentSerialization::kSlave, application.get());
    std::vector<QvData::Vector<double>*> vectors;
    for (Side* const side : {&master, &slave}) {
        QvSim::QvExtension& pump = side->add("pump");
        side->addFeeding(pump, "name", QvData::Types::kStringType);
        side->addFeeding(pump, "flow", QvData::Types::kDoubleType);
        vectors.push_back(new QvData::Vector<double>("levels", pump.getOutputContainer()));
        vectors.back()->_setDeletable(true);
        side->connect(*vectors.back());
    }
    FrameBuffer buffer;
    buffer.setCapacity(4);
    QvSim::SlaveData frame;
    for (int i = 1; i < 200; ++i) {
        // The sizes are 10001, 10051, 10101 and 10151, set at i = 1, 51, 101 and 151, so the index
        // below, at most 9999, is in range.
        if (i % 50 == 1) {
            vectors[0]->resize(10000 + i);
        }
        vectors[0]->setValue(i * 7919 % 10000, i);
        master.serialization->saveContentState(frame);
        QvSim::Network::Bytes message;
        QvSim::Network::append(message, i, frame);
        buffer.add({double(i), 0}, message);
        // Some wait until there is no room for them, others until a later one is due.
        if (i % 3 == 0 || i % 20 == 19) {
            // At 0.6 past the newest reading the newest frame is due, so any before it that still
            // wait are passed over.
            FrameBuffer::Frame* const due = buffer.takeAt(i + 0.6, 1);
            ASSERT_TRUE(due && QvSim::Network::readFrame(due->message, frame));
            // The message tells only the newest changes. Those of the frames passed over come from
            // due->vectors and must be in before the restore, or the slave's vector would lack
            // them.
            due->vectors.moveTo(frame);
            slave.serialization->restoreContentState(frame);
            ASSERT_TRUE(vectors[1]->isEqual(*vectors[0])) << i;
        }
    }
}

} // namespace

TEST(FrameBuffer, ASlaveAtTheMastersPaceShowsEveryFrameOnce)
{
    // `phase` is where in the master's frame the slave's one begins; the slave's clock is unsteady.
    for (double const phase : {0.0, 0.25, 0.5, 0.75}) {
        Playback playback(Playback::kMasterStep);
        // In steps of the master: for phase 0 the times are 100, 101.4, 101.6, 103.1 and 103.8
        // steps, so neighbours lie 0.2 to 1.5 steps apart.
        double const unsteadiness[] = {0, 0.4, -0.4, 0.1, -0.2};
        auto const show = [&](int i) {
            return playback.showAt((100 + i + phase + unsteadiness[i % 5]) * Playback::kMasterStep);
        };
        int last = -1;
        for (int i = 0; i < 50; ++i) {
            last = show(i); // The slave finds its place.
        }
        for (int i = 50; i < 1000; ++i) {
            ASSERT_EQ(show(i), ++last) << "phase " << phase;
        }
    }
}

TEST(FrameBuffer, AFasterSlaveShowsEveryFrameOnce)
{
    Playback playback(Playback::kMasterStep / 3);
    int last = playback.showAt(1);
    int shown = 0;
    for (int i = 1; i <= 3000; ++i) {
        int const frame = playback.showAt(1 + i * Playback::kMasterStep / 3);
        if (frame >= 0) {
            ASSERT_EQ(frame, ++last);
            ++shown;
        }
    }
    // 3000 thirds of a step make 1000 frames of the master; one more or less may fall at the ends.
    EXPECT_NEAR(shown, 1000, 1);
}

TEST(FrameBuffer, WhoeverPassesOverFramesMissesNothingOfVectors)
{
    Process const alone(passOverFramesWithVectors);
}

TEST(FrameBuffer, ABusySlaveKeepsNoMoreThanACertainAmount)
{
    FrameBuffer buffer;
    std::vector<std::uint8_t> const small(1 << 10);
    std::vector<std::uint8_t> const large(1 << 20);
    for (int i = 0; i < 500; ++i) {
        buffer.add({double(i), 0}, i < 300 ? small : large); // What the slave is busy with makes them grow.
    }
    // Nothing has been taken yet, so all but the 64 frames still held count as skipped: 436.
    EXPECT_EQ(buffer.takeStatistics().skipped, 500u - 64u);
    // A full buffer gives out frames before their time.
    EXPECT_TRUE(buffer.takeAt(1, 1));
    // With one frame out the buffer is no longer full, so the time counts again and the later
    // frames wait.
    EXPECT_FALSE(buffer.takeAt(1, 1));
}

TEST(FrameBuffer, ASlowerSlaveSeesTheLastFrameOfEveryMode)
{
    Playback playback(5 * Playback::kMasterStep);
    std::set<int> seen;
    std::set<int> lastOfModes;
    for (int i = 0; i < 1000; ++i) {
        int const frame = playback.showAt(1 + 5 * i * Playback::kMasterStep);
        ASSERT_GT(frame, seen.empty() ? -1 : *seen.rbegin());
        seen.insert(frame);
        if (i % 7 == 3) {
            playback.mode = 1 - playback.mode;
            // The frames sent so far have the old mode, so the newest of them is its last.
            lastOfModes.insert(playback.countSent() - 1);
        }
    }
    // The last change comes at i = 997, and with two calls left its frame may not have had its
    // turn.
    lastOfModes.erase(std::prev(lastOfModes.end()));
    EXPECT_TRUE(std::includes(seen.begin(), seen.end(), lastOfModes.begin(), lastOfModes.end()));
}

TEST(FrameBuffer, WithoutTheMastersClockTheLatestFramesCount)
{
    constexpr double kUnheard = 0;
    constexpr double kOfAFormerMaster = 1000;
    for (double const time : {kUnheard, kOfAFormerMaster}) {
        Playback playback(Playback::kMasterStep);
        // Goes past showAt(), which would send frames of its own up to the given time.
        auto const show = [&] { return Playback::numberOf(playback.buffer.takeAt(time, Playback::kMasterStep)); };
        EXPECT_EQ(show(), -1);
        for (double const reading : {0.1, 0.2}) {
            playback.send(reading);
        }
        EXPECT_EQ(show(), 0);
        for (double const reading : {0.3, 0.4, 0.5}) {
            playback.send(reading);
        }
        // Of the waiting frames 1 to 4 only the newest two count, so 1 and 2 are passed over.
        EXPECT_EQ(show(), 3);
        EXPECT_EQ(show(), 4);
        EXPECT_EQ(show(), -1);
    }
}
