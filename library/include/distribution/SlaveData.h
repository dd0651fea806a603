#pragma once

#include "Qv/StringStreamBuffer.h"
#include "QvData/Reference.h"

#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

namespace QvData {

class VectorBase;

} // namespace QvData

namespace QvSim {

/// One replication frame: what the master's content looks like, as the slaves apply it in their frame. The header says
/// in which mode, frame and time the master is; the payload holds the values. Whole vectors may travel apart from both.
///
/// Refers to fields, and so belongs to the simulation thread.
class SlaveData
{
public:
    static constexpr std::uint32_t kCurrentVersion = 20180607;
    /// What stands before the payload when a frame is written into a stream.
    static constexpr std::size_t kHeaderSize = 37;

    SlaveData() = default;
    SlaveData(SlaveData const& other) = default;
    SlaveData& operator=(SlaveData const& other);
    ~SlaveData() = default;

    std::uint64_t extensionsBytes() const { return mExtensionsBytes; }

    /// The size that the statistics count.
    std::uint32_t totalBytes() const;
    std::string bytesDetails() const;

    std::uint32_t mApplicationMode = 0;
    bool mPaused = false;
    std::uint32_t mFrame = 0;
    /// Seconds.
    float mSimulationTime = 0;
    /// The master's reading of the shared clock.
    float mTimestamp = 0;
    /// Counts the master's frames while there is a shared clock.
    std::uint64_t mSequence = 0;
    /// Used, in spite of its name: the master's ReplicationContext::mFrame, by which processes find the later one of
    /// two changes. Unlike SlaveData::mFrame it rises in every application mode.
    std::uint32_t mReserved = 0;
    StringStreamBuffer mExtensionsBuffer;
    std::uint64_t mExtensionsBytes = 0;
    /// Vectors of which the payload has only the changes. See QvContentSerialization::appendFullVectorFields().
    std::vector<QvData::Reference<QvData::VectorBase const>> mFullVectorFields;
    /// Applied before the payload: whole vectors, or the changes from frames that the slave has skipped.
    StringStreamBuffer mFullVectorsBuffer;
    std::uint64_t mFullVectorsBytes = 0;
    /// The version of the frame that was read last.
    std::uint32_t mVersion = 0xFFFFFFFF;
};

/// Header and payload. A frame that cannot be read becomes an empty one.
std::ostream& operator<<(std::ostream& stream, SlaveData const& frame);
std::istream& operator>>(std::istream& stream, SlaveData& frame);

} // namespace QvSim
