/*
 * A stream buffer over memory it owns and enlarges as it is written. Whatever replaces or resizes
 * m_buffer has to call _setPositions() afterwards, since the stream pointers point into it;
 * positions are carried across as offsets.
 */
#include "Qv/StringStreamBuffer.h"

#include <algorithm>
#include <limits>

namespace QvSim {

StringStreamBuffer::StringStreamBuffer()
    : m_buffer(1024, '\0')
{
    rewind();
}

StringStreamBuffer::StringStreamBuffer(StringStreamBuffer const& other)
    : std::streambuf()
    , m_buffer(other.m_buffer)
{
    // The base was built empty; copied pointers would lead into the other's memory.
    _setPositions(other.psize(), other.gsize());
}

StringStreamBuffer& StringStreamBuffer::operator=(StringStreamBuffer const& other)
{
    if (this != &other) {
        m_buffer = other.m_buffer;
        _setPositions(other.psize(), other.gsize());
    }
    return *this;
}

void StringStreamBuffer::rewind()
{
    _setPositions(0, 0);
}

void StringStreamBuffer::assign(char const* data, std::size_t length)
{
    m_buffer.assign(data, length);
    rewind();
}

void StringStreamBuffer::resize(std::size_t size)
{
    m_buffer.resize(size, '\0');
    rewind();
}

void StringStreamBuffer::trim()
{
    // Only written text is kept, so right after rewind() or assign(), which set the write position
    // to 0, this empties the buffer.
    auto const written = psize();
    auto const read = std::min(gsize(), written);
    m_buffer.resize(written);
    m_buffer.shrink_to_fit();
    _setPositions(written, read);
}

StringStreamBuffer::int_type StringStreamBuffer::underflow()
{
    return gptr() == egptr() ? traits_type::eof() : traits_type::to_int_type(*gptr());
}

StringStreamBuffer::int_type StringStreamBuffer::overflow(int_type c)
{
    if (traits_type::eq_int_type(c, traits_type::eof())) {
        return traits_type::eof();
    }

    auto const written = psize();
    auto const read = gsize();
    // Grows from 1024 to 1533, for example; the added 100 lets an empty buffer grow too.
    m_buffer.resize(static_cast<std::size_t>(static_cast<double>(m_buffer.size()) * 1.4) + 100, '\0');
    _setPositions(written, read);

    *pptr() = traits_type::to_char_type(c);
    pbump(1);
    return c;
}

void StringStreamBuffer::_setPositions(std::size_t written, std::size_t read)
{
    char* const start = m_buffer.data();
    char* const end = start + m_buffer.size();
    // Reading may go up to the end of the memory, not just to the write position: after assign()
    // the data is there with nothing written.
    setg(start, start + read, end);
    setp(start, end);

    // The standard moves the write position by an int only.
    constexpr int kLargestStep = std::numeric_limits<int>::max();
    for (; written > kLargestStep; written -= kLargestStep) {
        pbump(kLargestStep);
    }
    pbump(static_cast<int>(written));
}

} // namespace QvSim
