#include "FrameBuffer.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace QvSim::Network {

namespace {

/// A slave's clock that is so many seconds ahead of all frames still shows the time of a former master. The clock of
/// the new master starts at 0, so its frames are shown without a comparison of times.
constexpr double kFormerClock = 1;

/// As much as the largest frames, those with very many fields, take in a third of a second.
constexpr std::size_t kMostBytes = 64 << 20;
constexpr std::size_t kMostUsedFrames = 8;

} // namespace

void FrameBuffer::add(FrameStamp const& stamp, std::span<std::uint8_t const> message)
{
    std::lock_guard const lock(m_mutex);
    while (!hasRoomFor(message.size()) && passOverOne()) {
    }
    if (m_used.empty()) {
        m_used.emplace_back();
    }
    m_frames.splice(m_frames.end(), m_used, m_used.begin());
    m_frames.back().stamp = stamp;
    m_frames.back().message.assign(message.begin(), message.end());
    m_bytes += message.size();
    ++m_statistics.received;
    m_statistics.receivedBytes += static_cast<std::uint32_t>(message.size());
}

void FrameBuffer::clear()
{
    std::lock_guard const lock(m_mutex);
    m_frames.clear();
    m_bytes = 0;
}

void FrameBuffer::setCapacity(std::size_t frames)
{
    std::lock_guard const lock(m_mutex);
    m_capacity = frames;
}

/// There is always room for two frames, however large they are.
bool FrameBuffer::hasRoomFor(std::size_t bytes) const
{
    return m_frames.size() < m_capacity && (m_frames.size() < 2 || m_bytes + bytes <= kMostBytes);
}

/// Skips a frame. The next one takes over its changes of vectors, on which later frames build.
void FrameBuffer::passOver(Frames::iterator frame)
{
    VectorRecords& vectors = frame->vectors;
    vectors.add(payloadOf(frame->message));
    if (vectors.size() > kMostBytes) {
        vectors = {}; // The vectors come round again with the later frames.
    }
    vectors.add(std::next(frame)->vectors);
    std::swap(vectors, std::next(frame)->vectors);
    vectors = {};
    m_bytes -= frame->message.size();
    ++m_statistics.skipped;
    m_used.splice(m_used.begin(), m_frames, frame);
    m_used.resize(std::min(m_used.size(), kMostUsedFrames));
}

/// Skips one frame. False when each frame is the last one of its application mode.
bool FrameBuffer::passOverOne()
{
    auto const isOfOneMode = [](Frame const& frame, Frame const& next) {
        return frame.stamp.applicationMode == next.stamp.applicationMode;
    };
    auto const frame = std::adjacent_find(m_frames.begin(), m_frames.end(), isOfOneMode);
    if (frame == m_frames.end()) {
        return false;
    }
    passOver(frame);
    return true;
}

FrameBuffer::Frame* FrameBuffer::takeNext()
{
    std::lock_guard const lock(m_mutex);
    return take(findNext());
}

FrameBuffer::Frame* FrameBuffer::takeAt(double time, double timeStep)
{
    std::lock_guard const lock(m_mutex);
    bool const isMasterHeard = time != 0;
    if (m_frames.empty() || !isMasterHeard || time > m_frames.back().stamp.clockReading + kFormerClock) {
        return take(findNext());
    }
    auto const due = findDue(time, timeStep);
    bool const isFull = !hasRoomFor(m_frames.back().message.size());
    return take(due == m_frames.end() && isFull ? m_frames.begin() : due);
}

FrameBuffer::Frames::iterator FrameBuffer::findNext()
{
    return m_frames.size() > 2 ? std::prev(m_frames.end(), 2) : m_frames.begin();
}

/// A frame is due from half a step before its reading until half a step after the next one's. The two overlap: a clock
/// that is a little early or late still shows every frame once.
FrameBuffer::Frames::iterator FrameBuffer::findDue(double time, double timeStep)
{
    auto due = m_frames.begin();
    for (auto next = std::next(due); next != m_frames.end() && time >= next->stamp.clockReading + timeStep / 2;
         ++next) {
        due = next;
    }
    return time >= due->stamp.clockReading - timeStep / 2 ? due : m_frames.end();
}

/// Gives out the chosen frame and skips those before it. But the last frame of an application mode is never skipped: if
/// one waits before the chosen frame, it is given out instead.
FrameBuffer::Frame* FrameBuffer::take(Frames::iterator chosen)
{
    if (chosen == m_frames.end()) {
        return nullptr;
    }
    auto const changesMode = [](Frame const& frame, Frame const& next) {
        return frame.stamp.applicationMode != next.stamp.applicationMode;
    };
    auto const lastOfMode = std::adjacent_find(m_frames.begin(), std::next(chosen), changesMode);
    if (lastOfMode != std::next(chosen)) {
        chosen = lastOfMode;
    }
    while (m_frames.begin() != chosen) {
        passOver(m_frames.begin());
    }
    m_used.splice(m_used.begin(), m_shown);
    m_shown.splice(m_shown.begin(), m_frames, chosen);
    m_bytes -= chosen->message.size();
    return &*chosen;
}

FrameBuffer::Statistics FrameBuffer::takeStatistics()
{
    std::lock_guard const lock(m_mutex);
    return std::exchange(m_statistics, {});
}

} // namespace QvSim::Network
