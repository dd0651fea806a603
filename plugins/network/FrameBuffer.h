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

/// The frames that a slave has received, until it shows or skips them. It decides which one is next. The last frame of
/// an application mode is always shown: it has the last values of fields that the next mode leaves out. The changes of
/// vectors in skipped frames go with the next frame that is shown.
///
/// However long the slave is busy, only a limited number of frames and bytes waits: beyond that the oldest frames are
/// skipped. Any thread may add frames while the simulation thread takes them.
class FrameBuffer
{
public:
    /// A frame to show.
    struct Frame
    {
        FrameStamp stamp;
        Bytes message;
        /// The changes of vectors in the skipped frames before this one.
        VectorRecords vectors;
    };

    /// What has happened since the last call of takeStatistics().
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
    /// The oldest frame. When more than two wait, all but the last two are skipped first.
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
    /// The size of the waiting messages.
    std::size_t m_bytes = 0;
    std::size_t m_capacity = 300;
    /// The frame that was taken last, if any.
    Frames m_shown;
    /// Former frames, whose memory is used for the next ones.
    Frames m_used;
    Statistics m_statistics;
};

} // namespace QvSim::Network
