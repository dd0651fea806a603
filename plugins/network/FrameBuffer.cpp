#include "FrameBuffer.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace QvSim::Network {

namespace {

/// A clock that is so many seconds ahead of all frames is that of a former master: the next one starts at 0.
constexpr double kFormerClock = 1;

/// A slave at half the master's pace would pass over the same ones of its frames for ever, and miss the parts of large
/// vectors that travel in them. One time in so many it shows the frame before the one that is due: at random, since the
/// parts come in turn as well.
constexpr unsigned int kUsualChoices = 7;

constexpr std::size_t kMostUsedFrames = 8;

} // namespace

void FrameBuffer::add(FrameStamp const& stamp, std::span<std::uint8_t const> message)
{
    if (m_used.empty()) {
        m_used.emplace_back();
    }
    m_frames.splice(m_frames.end(), m_used, m_used.begin());
    m_frames.back().stamp = stamp;
    m_frames.back().message.assign(message.begin(), message.end());
}

void FrameBuffer::clear()
{
    m_frames.clear();
}

Bytes const* FrameBuffer::takeOldest()
{
    return m_frames.empty() ? nullptr : take(m_frames.begin());
}

Bytes const* FrameBuffer::takeNext()
{
    return m_frames.size() > 2 ? take(std::prev(m_frames.end(), 2)) : takeOldest();
}

Bytes const* FrameBuffer::takeAt(double time, double timeStep)
{
    bool const isMasterHeard = time != 0;
    if (m_frames.empty() || !isMasterHeard || time > m_frames.back().stamp.clockReading + kFormerClock) {
        return takeNext();
    }
    // A frame is due from half a step before its reading until half a step after the next one's. The two overlap: a
    // clock that is a little early or late still shows every frame once.
    auto due = m_frames.begin();
    for (auto next = std::next(due); next != m_frames.end() && time >= next->stamp.clockReading + timeStep / 2;
         ++next) {
        due = next;
    }
    return time >= due->stamp.clockReading - timeStep / 2 ? take(due) : nullptr;
}

Bytes const* FrameBuffer::take(Frames::iterator chosen)
{
    auto const changesMode = [](Frame const& frame, Frame const& next) {
        return frame.stamp.applicationMode != next.stamp.applicationMode;
    };
    auto const lastOfMode = std::adjacent_find(m_frames.begin(), std::next(chosen), changesMode);
    if (lastOfMode != std::next(chosen)) {
        chosen = lastOfMode;
    }
    if (chosen != m_frames.begin()) {
        if (m_random() % kUsualChoices == 0) {
            --chosen;
        }
        m_skippedCount += static_cast<std::uint32_t>(std::distance(m_frames.begin(), chosen));
    }
    m_used.resize(std::min(m_used.size(), kMostUsedFrames));
    m_used.splice(m_used.begin(), m_frames, m_frames.begin(), std::next(chosen));
    return &chosen->message;
}

std::uint32_t FrameBuffer::takeSkippedCount()
{
    return std::exchange(m_skippedCount, 0);
}

} // namespace QvSim::Network
