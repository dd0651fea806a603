#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace QvSim {

class ByteReader;
class SlaveData;
struct FieldHeader;

/// Collects the changes of large vectors from frames that a slave skips, and hands them to the next frame that the
/// slave applies. Each frame holds only the changes since the one before it: if the changes of a skipped frame were
/// lost, the vectors would be wrong until later frames have sent all parts of them again. One thread at a time.
///
/// Vectors in containers that travel as a whole are left out: later frames send all parts of them in turn.
class VectorRecords
{
public:
    /// From the payload of a frame that follows the others.
    void add(std::string_view payload);
    void add(VectorRecords const& others);

    /// In bytes.
    std::size_t size() const { return m_records.size(); }

    /// Has the frame carry these vectors, and no others, beside its payload.
    void moveTo(SlaveData& frame);

private:
    void addExtension(ByteReader& bytes, FieldHeader& header);

    std::uint32_t m_count = 0;
    std::string m_records;
};

} // namespace QvSim
