#pragma once

#include <cstddef>
#include <streambuf>
#include <string>

namespace QvSim {

/// A growing block of bytes that standard streams write into and read back. It owns its bytes; one thread at a time.
///
/// Readers may read to the end of the block, past what was written: they must know how many bytes are theirs (psize()
/// of the writer).
class StringStreamBuffer : public std::streambuf
{
public:
    /// 1024 zero bytes, rewound.
    StringStreamBuffer();

    /// Copies take the bytes and both positions.
    StringStreamBuffer(StringStreamBuffer const& other);
    StringStreamBuffer& operator=(StringStreamBuffer const& other);

    /// Puts the read and the write position back to the first byte; the bytes stay.
    void rewind();

    /// Replaces the bytes by a copy of the given ones and rewinds.
    void assign(char const* data, std::size_t length);

    /// Cuts the block or extends it with zero bytes, and rewinds.
    void resize(std::size_t size);

    /// Gives the room behind the last written byte back.
    void trim();

    char const* c_str() const { return m_buffer.c_str(); }

    /// Bytes written since the last rewind.
    std::size_t psize() const { return static_cast<std::size_t>(pptr() - pbase()); }

    /// Bytes read since the last rewind.
    std::size_t gsize() const { return static_cast<std::size_t>(gptr() - eback()); }

    /// The size of the whole block.
    std::size_t capacity() const { return m_buffer.size(); }

protected:
    int_type underflow() override;
    int_type overflow(int_type c) override;

private:
    void _setPositions(std::size_t written, std::size_t read);

    std::string m_buffer;
};

} // namespace QvSim
