#include "FrameBuffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <set>
#include <vector>

using QvSim::Network::Bytes;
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

    static int numberOf(Bytes const* frame) { return frame ? *reinterpret_cast<int const*>(frame->data()) : -1; }

    FrameBuffer buffer;
    std::uint32_t mode = 0;

private:
    double const m_slaveStep;
    int m_sent = 0;
};

} // namespace

TEST(FrameBuffer, ASlaveAtTheMastersPaceShowsEveryFrameOnce)
{
    // Where in the master's frame the slave's begins, and how unsteady its clock is.
    for (double const phase : {0.0, 0.25, 0.5, 0.75}) {
        Playback playback(Playback::kMasterStep);
        double const unsteadiness[] = {0, 0.4, -0.4, 0.1, -0.2};
        auto const show = [&](int i) {
            return playback.showAt((100 + i + phase + unsteadiness[i % 5]) * Playback::kMasterStep);
        };
        int last = -1;
        for (int i = 0; i < 50; ++i) {
            last = show(i); // It finds its place.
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
    EXPECT_NEAR(shown, 1000, 1);
}

TEST(FrameBuffer, ASlowerSlaveSeesAllPartsThatTravelInTurn)
{
    for (int const parts : {2, 14, 30, 60, 61, 140}) {
        Playback playback(2 * Playback::kMasterStep);
        std::set<int> seen;
        int last = -1;
        for (int i = 0; i < 20000; ++i) {
            int const frame = playback.showAt(1 + 2 * i * Playback::kMasterStep);
            ASSERT_GT(frame, last);
            last = frame;
            seen.insert(frame % parts);
        }
        EXPECT_EQ(seen.size(), static_cast<std::size_t>(parts));
        EXPECT_NEAR(playback.buffer.takeSkippedCount(), last - 20000, 1);
    }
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
            lastOfModes.insert(playback.countSent() - 1);
        }
    }
    lastOfModes.erase(std::prev(lastOfModes.end()));
    EXPECT_TRUE(std::includes(seen.begin(), seen.end(), lastOfModes.begin(), lastOfModes.end()));
}

TEST(FrameBuffer, WithoutTheMastersClockTheLatestFramesCount)
{
    constexpr double kUnheard = 0;
    constexpr double kOfAFormerMaster = 1000;
    for (double const time : {kUnheard, kOfAFormerMaster}) {
        Playback playback(Playback::kMasterStep);
        auto const show = [&] { return Playback::numberOf(playback.buffer.takeAt(time, Playback::kMasterStep)); };
        EXPECT_EQ(show(), -1);
        for (double const reading : {0.1, 0.2}) {
            playback.send(reading);
        }
        EXPECT_EQ(show(), 0);
        for (double const reading : {0.3, 0.4, 0.5}) {
            playback.send(reading);
        }
        EXPECT_EQ(show(), 3);
        EXPECT_EQ(show(), 4);
        EXPECT_EQ(show(), -1);
    }
}
