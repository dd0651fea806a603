#pragma once

#include "Dds.h"

#include <cstddef>
#include <cstdint>
#include <list>
#include <random>
#include <span>

namespace QvSim::Network {

/// The frames that a slave has received, until it shows them or passes over them. It decides which one is next.
///
/// Taken frames are valid until the next call of any operation; null when there is none to show.
class FrameBuffer
{
public:
    /// The clock reading is the master's for the frame, in seconds.
    void add(double clockReading, std::span<std::uint8_t const> message);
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
        double clockReading;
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
