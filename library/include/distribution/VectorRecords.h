#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace QvSim {

class ByteReader;
class SlaveData;
struct FieldHeader;

/// What frames say of large vectors, for whoever passes over these frames: each tells only what has changed since the
/// one before it, and later ones build on that. It goes with the next frame that is applied. One thread at a time.
///
/// Vectors in containers that travel as a whole are left out: they come round with the later frames.
class VectorRecords
{
public:
    /// From the payload of a frame that follows the others.
    void add(std::string_view payload);
    void add(VectorRecords const& others);

    std::size_t size() const { return m_records.size(); }

    /// Has the frame carry these vectors, and no others, beside its payload.
    void moveTo(SlaveData& frame);

private:
    void addExtension(ByteReader& bytes, FieldHeader& header);

    std::uint32_t m_count = 0;
    std::string m_records;
};

} // namespace QvSim
