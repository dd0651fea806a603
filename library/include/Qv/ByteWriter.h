#pragma once

#include <cstddef>
#include <cstring>
#include <iosfwd>
#include <type_traits>

namespace QvSim {

/// Writes plain values into a stream as they stand in memory, without a call for each. Nobody else may use the stream
/// while the writer lives; afterwards it stands behind what was written, and its state tells of a failure.
class ByteWriter
{
public:
    explicit ByteWriter(std::ostream& stream);
    ~ByteWriter();
    ByteWriter(ByteWriter const&) = delete;
    ByteWriter& operator=(ByteWriter const&) = delete;

    /// Nothing more is written.
    void fail();

    void write(void const* bytes, std::size_t count)
    {
        if (count > static_cast<std::size_t>(m_end - m_next)) {
            writeBeyondBlock(bytes, count);
        } else if (count > 0) {
            std::memcpy(m_next, bytes, count);
            m_next += count;
        }
    }

    template <class Value>
    void put(Value const& value)
    {
        static_assert(std::is_trivially_copyable_v<Value>);
        write(&value, sizeof value);
    }

private:
    void writeBeyondBlock(void const* bytes, std::size_t count);
    void takeBlock();
    void giveBlockBack();

    char* m_next = nullptr;
    char* m_end = nullptr;
    std::ostream& m_stream;
};

} // namespace QvSim
