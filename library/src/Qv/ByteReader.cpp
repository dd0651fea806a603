/*
 * Reads straight out of a stream buffer's own memory: m_next to m_end is the part of that block
 * not yet consumed. A request that goes beyond it hands the block back, so that the buffer's
 * position matches what was consumed, lets the stream deliver the bytes and takes a new block.
 * While a block is held, the stream's own position lags behind the reader. Without a stream, the
 * block is the whole of the data.
 */
#include "Qv/ByteReader.h"

#include "StreamBlock.h"

#include <algorithm>
#include <array>
#include <istream>

namespace QvSim {

ByteReader::ByteReader(std::istream& stream)
    : m_stream(&stream)
    , m_hasFailed(stream.fail())
{
    if (!m_hasFailed) {
        takeBlock();
    }
}

void ByteReader::takeBlock()
{
    m_next = StreamBlock::readPosition(*m_stream->rdbuf());
    m_end = StreamBlock::readEnd(*m_stream->rdbuf());
}

void ByteReader::giveBlockBack()
{
    if (m_stream && m_next) {
        std::streambuf& buffer = *m_stream->rdbuf();
        StreamBlock::skipRead(buffer, static_cast<std::size_t>(m_next - StreamBlock::readPosition(buffer)));
    }
    m_next = m_end = nullptr;
}

// The block goes back first, so the stream stays just behind the last byte consumed. The empty
// block then leaves nothing for later reads to take directly, and m_hasFailed stops
// readBeyondBlock().
void ByteReader::fail()
{
    giveBlockBack();
    m_hasFailed = true;
    if (m_stream) {
        m_stream->setstate(std::ios_base::failbit);
    }
}

bool ByteReader::readBeyondBlock(void* target, std::size_t count)
{
    if (m_stream && !m_hasFailed) {
        giveBlockBack();
        auto const wanted = static_cast<std::streamsize>(count);
        if (m_stream->rdbuf()->sgetn(static_cast<char*>(target), wanted) == wanted) {
            takeBlock();
            return true;
        }
        // A short read means that the source has ended; fail() adds failbit to this eofbit.
        m_stream->setstate(std::ios_base::eofbit);
    }
    fail();
    return false;
}

bool ByteReader::read(std::string& text, std::uint64_t length)
{
    if (length <= blockSize()) {
        text.assign(m_next, length);
        m_next += length;
        return true;
    }
    text.clear();
    if (!m_stream) {
        fail();
        return false;
    }
    // The length may be wrong, so memory grows only as bytes really arrive: 200000 bytes are read
    // up to 65536, then 131072, then 200000.
    constexpr std::uint64_t kFirstStep = 1 << 16;
    while (text.size() < length) {
        std::size_t const start = text.size();
        text.resize(start + std::min(length - start, std::max<std::uint64_t>(kFirstStep, start)));
        if (!read(text.data() + start, text.size() - start)) {
            text.clear();
            return false;
        }
    }
    return true;
}

void ByteReader::skipBeyondBlock(std::uint64_t count)
{
    if (!m_stream) {
        fail();
        return;
    }
    std::array<char, 4096> dropped;
    while (count > 0) {
        std::size_t const step = std::min<std::uint64_t>(count, dropped.size());
        if (!read(dropped.data(), step)) {
            return;
        }
        count -= step;
    }
}

std::uint64_t ByteReader::countRemaining()
{
    if (!m_stream || m_hasFailed) {
        return blockSize();
    }
    // Positions count from what was consumed, so the block must go back before the seek. A buffer
    // that cannot seek answers -1, and the count falls back to the block.
    giveBlockBack();
    std::streambuf& buffer = *m_stream->rdbuf();
    std::streamoff const here = buffer.pubseekoff(0, std::ios_base::cur, std::ios_base::in);
    std::streamoff end = here;
    if (here != -1) {
        end = buffer.pubseekoff(0, std::ios_base::end, std::ios_base::in);
        buffer.pubseekpos(here, std::ios_base::in);
    }
    takeBlock();
    return here == -1 ? blockSize() : static_cast<std::uint64_t>(end - here);
}

} // namespace QvSim
