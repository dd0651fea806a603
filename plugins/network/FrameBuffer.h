#pragma once

#include "Dds.h"
#include "FrameMessage.h"

#include <cstddef>
#include <cstdint>
#include <list>
#include <random>
#include <span>

namespace QvSim::Network {

/// The frames that a slave has received, until it shows them or passes over them. It decides which one is next. The
/// last frame of an application mode is always shown: it has the last values of fields that the next mode leaves out.
///
/// Taken frames are valid until the next call of any operation; null when there is none to show.
class FrameBuffer
{
public:
    void add(FrameStamp const& stamp, std::span<std::uint8_t const> message);
    void clear();

    std::size_t size() const { return m_frames.size(); }

    Bytes const* takeOldest();
    /// The oldest, but so that no more than one stays behind it when they come faster than they are taken.
    Bytes const* takeNext();
    /// The one that is due at a reading of the slave's clock, which moves by a time step between two calls.
    Bytes const* takeAt(double time, double timeStep);

    /// Since the last call.
    std::uint32_t takeSkippedCount();

private:
    struct Frame
    {
        FrameStamp stamp;
        Bytes message;
    };

    using Frames = std::list<Frame>;

    Bytes const* take(Frames::iterator chosen);

    Frames m_frames;
    /// Their memory serves the next frames.
    Frames m_used;
    std::uint32_t m_skippedCount = 0;
    std::minstd_rand m_random;
};

} // namespace QvSim::Network
