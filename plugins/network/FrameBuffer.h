#pragma once

#include "Dds.h"
#include "FrameMessage.h"
#include "distribution/VectorRecords.h"

#include <cstddef>
#include <cstdint>
#include <list>
#include <mutex>
#include <span>

namespace QvSim::Network {

/// The frames that a slave has received, until it shows them or passes over them. It decides which one is next. The
/// last frame of an application mode is always shown: it has the last values of fields that the next mode leaves out.
/// What frames tell of vectors goes with the next one that is shown.
///
/// However long the slave is busy, no more than a certain number of frames and bytes waits: then it passes over the
/// oldest ones. Any thread may add frames while the slave's own one takes them.
class FrameBuffer
{
public:
    /// A frame to show.
    struct Frame
    {
        FrameStamp stamp;
        Bytes message;
        /// Those of the frames before it that nobody has shown.
        VectorRecords vectors;
    };

    /// What has happened since the last look.
    struct Statistics
    {
        std::uint32_t received = 0;
        std::uint32_t receivedBytes = 0;
        std::uint32_t skipped = 0;
    };

    void add(FrameStamp const& stamp, std::span<std::uint8_t const> message);
    void clear();
    void setCapacity(std::size_t frames);

    /// The frame that is due at a reading of the slave's clock, which moves by a time step between two calls; a full
    /// buffer gives out its oldest one instead of none. Valid until the next one is taken; null when there is none.
    Frame* takeAt(double time, double timeStep);
    /// The oldest, but so that no more than one stays behind it when they come faster than they are taken.
    Frame* takeNext();

    Statistics takeStatistics();

private:
    using Frames = std::list<Frame>;

    bool hasRoomFor(std::size_t bytes) const;
    void passOver(Frames::iterator frame);
    bool passOverOne();
    Frames::iterator findNext();
    Frames::iterator findDue(double time, double timeStep);
    Frame* take(Frames::iterator chosen);

    std::mutex m_mutex;
    Frames m_frames;
    /// Of those that wait.
    std::size_t m_bytes = 0;
    std::size_t m_capacity = 300;
    /// At most one.
    Frames m_shown;
    /// Their memory serves the next frames.
    Frames m_used;
    Statistics m_statistics;
};

} // namespace QvSim::Network
