/*
 * Writes straight into the free space of a stream buffer, with m_next as the place for the next
 * byte. The buffer learns of these bytes when the block is given back: before a larger write, on
 * failure and in the destructor.
 */
#include "Qv/ByteWriter.h"

#include "StreamBlock.h"

#include <ostream>

namespace QvSim {

ByteWriter::ByteWriter(std::ostream& stream)
    : m_stream(stream)
{
    takeBlock();
}

ByteWriter::~ByteWriter()
{
    giveBlockBack();
}

void ByteWriter::takeBlock()
{
    if (m_stream.good()) {
        m_next = StreamBlock::writePosition(*m_stream.rdbuf());
        m_end = StreamBlock::writeEnd(*m_stream.rdbuf());
    }
}

void ByteWriter::giveBlockBack()
{
    if (m_next) {
        std::streambuf& buffer = *m_stream.rdbuf();
        StreamBlock::skipWritten(buffer, static_cast<std::size_t>(m_next - StreamBlock::writePosition(buffer)));
    }
    m_next = m_end = nullptr;
}

void ByteWriter::fail()
{
    giveBlockBack();
    m_stream.setstate(std::ios_base::badbit);
}

void ByteWriter::writeBeyondBlock(void const* bytes, std::size_t count)
{
    giveBlockBack();
    auto const length = static_cast<std::streamsize>(count);
    if (m_stream.good() && m_stream.rdbuf()->sputn(static_cast<char const*>(bytes), length) != length) {
        m_stream.setstate(std::ios_base::badbit);
    }
    // After a failed write the stream is no longer good, so no block is taken and m_next stays
    // null.
    takeBlock();
}

} // namespace QvSim
