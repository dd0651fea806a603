#pragma once

#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace QvData {
class VectorBase;
}

namespace QvSim {
class ByteReader;
class ByteWriter;
} // namespace QvSim

namespace QvSim::QvSerializationUtils {

/// Sends a vector field from frame to frame as segments of its memory: all of it when it is small, new or resized, else
/// what has changed and a rolling part of the rest, so that a receiver that joined late holds all of it after a while.
/// The receiver shows a resized vector only when all of it has arrived.
///
/// One serializer for each vector on either side, used by the thread that owns the vector. The vector stays its
/// owner's.
class VectorSerializer
{
public:
    struct SegmentDefinition
    {
        std::uint32_t offset;
        std::uint32_t length;

        auto operator<=>(SegmentDefinition const&) const = default;
    };

    /// Larger vectors go as segments of what has changed.
    static constexpr std::size_t kAlwaysCompleteSize = 4095;

    explicit VectorSerializer(QvData::VectorBase* vector);
    ~VectorSerializer();
    VectorSerializer(VectorSerializer const&) = delete;
    VectorSerializer& operator=(VectorSerializer const&) = delete;

    /// Writes one record; true when it carries the whole vector. Small, new and resized vectors go whole in any case.
    bool serialize(std::ostream& stream, bool complete);
    bool serialize(ByteWriter& bytes, bool complete);
    /// Writes a record of the whole vector for an event. No serializer takes part, because that would forget which
    /// changes the receivers of the frames still need.
    static void serializeWhole(QvData::VectorBase& vector, ByteWriter& bytes);

    /// Reads one record and brings the vector up to date, or drops the record.
    void deserialize(std::istream& stream, bool apply);
    void deserialize(ByteReader& bytes, bool apply);

    /// The next record carries the whole vector.
    void sendWhole() { m_sendWhole = true; }

    /// A debugging aid: the first content of every vector, or of those with the filter's name, is written into a file
    /// of its own below the working directory. Set before the replication starts.
    static void enableInitialVectorContentDump(bool enable, std::string const& filter);

private:
    void addChangedChunks();
    void addRecordedChanges();
    void addRollingRefresh();
    void writeSegments(ByteWriter& bytes) const;
    bool expectItems(std::uint32_t count, std::size_t size);
    void readSegments(ByteReader& bytes, std::uint32_t count, std::size_t size);
    void finishAssembling(std::size_t size);
    void _dumpInitialVectorContent() const;

    static bool mDumpInitialVectorContent;
    static std::string mDumpInitialVectorContentFilter;

    QvData::VectorBase* m_vector;
    /// On the sender: what the receivers hold, to find the changes. On a receiver: where the segments arrive once the
    /// vector is complete.
    std::unique_ptr<QvData::VectorBase> m_copy;
    std::uint32_t m_refreshCursor = 0;
    /// The segments of the record that is being written.
    std::vector<SegmentDefinition> m_segments;
    /// The parts of m_assembled that have arrived.
    std::set<SegmentDefinition> m_received;
    /// On a receiver: the vector is not complete yet, and its segments go to m_assembled.
    bool m_assembling = true;
    bool m_sendWhole = true;
    std::size_t m_sentCount = 0;
    /// A vector of a new size, until all of it has arrived. It is not cleared: the system gives it memory only where
    /// segments are written, whatever size a record announces.
    std::unique_ptr<char[]> m_assembled;
    std::size_t m_assembledCount = 0;
};

} // namespace QvSim::QvSerializationUtils
