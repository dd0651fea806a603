/*
 * Checks that ByteWriter and ByteReader handle the same bytes alike in memory, on an ordinary
 * string stream and on a stream that works in blocks of three. One sample is written and read back
 * by shared helpers and compared with a fixed byte string. The tests also pin down where a stream
 * stands once a reader or writer is gone, and that a failure lasts.
 */
#include "Qv/ByteReader.h"

#include "Qv/ByteWriter.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <istream>
#include <ostream>
#include <sstream>
#include <streambuf>
#include <string>

namespace {

using QvSim::ByteReader;
using QvSim::ByteWriter;

/// Hands its bytes out, and takes new ones, in blocks of three: values lie across them.
class SmallBlocks : public std::streambuf
{
public:
    explicit SmallBlocks(std::string bytes = "")
        : m_bytes(std::move(bytes))
    {
    }

    // Adds what still sits in the current block, as overflow has not yet moved it to m_written.
    std::string written() const { return m_written + std::string(pbase(), pptr()); }

protected:
    // Moves the get area on to the next three bytes at most. At the end the count is 0, the area
    // stays empty and eof is returned.
    int_type underflow() override
    {
        if (gptr() == egptr()) {
            char* const next = m_bytes.data() + m_read;
            std::size_t const count = std::min<std::size_t>(3, m_bytes.size() - m_read);
            m_read += count;
            setg(next, next, next + count);
        }
        return gptr() == egptr() ? traits_type::eof() : traits_type::to_int_type(*gptr());
    }

    // On the first call there is no put area yet, so nothing is appended. Once setp has made room,
    // sputc stores the character without coming back here.
    int_type overflow(int_type c) override
    {
        m_written.append(pbase(), pptr());
        setp(m_block, m_block + sizeof m_block);
        return sputc(traits_type::to_char_type(c));
    }

private:
    std::string m_bytes;
    std::size_t m_read = 0;
    std::string m_written;
    char m_block[3];
};

// Puts out 2 + 8 + 9 + 0 + 1 = 20 bytes, the length of kSample; the null pointer with length 0
// must add nothing.
void writeSample(ByteWriter& bytes)
{
    bytes.put<std::uint16_t>(0x2211);
    bytes.put<std::uint64_t>(0x0807060504030201);
    bytes.write("some text", 9);
    bytes.write(nullptr, 0);
    bytes.put('!');
}

// Reads 2 + 8 + 4 + 5 = 19 bytes of the sample, so that exactly the '!' is left for the callers to
// find.
void expectSample(ByteReader& bytes)
{
    EXPECT_EQ(bytes.get<std::uint16_t>(), 0x2211);
    EXPECT_EQ(bytes.get<std::uint64_t>(), 0x0807060504030201u);
    std::string text = "before";
    EXPECT_TRUE(bytes.read(text, 4));
    EXPECT_EQ(text, "some");
    bytes.skip(5);
    EXPECT_FALSE(bytes.hasFailed());
}

// The numbers lie with their lowest byte first: 0x2211 is 11 22.
std::string const kSample = "\x11\x22\x01\x02\x03\x04\x05\x06\x07\x08some text!";

TEST(ByteWriter, LeavesTheStreamBehindWhatItWrote)
{
    SmallBlocks blocks;
    std::ostream inPieces(&blocks);
    std::ostringstream whole;
    for (std::ostream* const stream : {&inPieces, static_cast<std::ostream*>(&whole)}) {
        {
            // The writer has to be gone before the test writes to the stream itself, as "end" must
            // come right behind the sample.
            ByteWriter bytes(*stream);
            writeSample(bytes);
        }
        *stream << "end";
        {
            ByteWriter bytes(*stream);
            // After fail() the 'x' must not reach the stream: the expected text stops at "end".
            bytes.fail();
            bytes.put('x');
        }
        EXPECT_TRUE(stream->bad());
    }
    EXPECT_EQ(blocks.written(), kSample + "end");
    EXPECT_EQ(whole.str(), kSample + "end");
}

TEST(ByteReader, ReadsTheSameFromMemoryAndFromStreams)
{
    ByteReader memory(kSample.data(), kSample.size());
    expectSample(memory);
    EXPECT_EQ(memory.countRemaining(), 1u);

    SmallBlocks blocks(kSample);
    std::istream inPieces(&blocks);
    std::istringstream whole(kSample);
    for (std::istream* const stream : {&inPieces, static_cast<std::istream*>(&whole)}) {
        {
            // The reader must not keep bytes it has fetched but not handed out, or the stream
            // could not deliver the '!' afterwards.
            ByteReader bytes(*stream);
            expectSample(bytes);
            EXPECT_EQ(bytes.countRemaining(), 1u);
        }
        EXPECT_EQ(stream->get(), '!');
    }
}

TEST(ByteReader, FailsForGoodAtTheEnd)
{
    std::string const three = "abc";
    std::istringstream stream(three);
    {
        ByteReader memory(three.data(), three.size());
        ByteReader streamed(stream);
        for (ByteReader* const bytes : {&memory, &streamed}) {
            // Four bytes are wanted and three are there, so the value is 0. The single char after
            // that would fit, but the reader has already failed.
            EXPECT_EQ(bytes->get<std::uint32_t>(), 0u);
            EXPECT_TRUE(bytes->hasFailed());
            EXPECT_EQ(bytes->get<char>(), '\0');
        }
    }
    EXPECT_TRUE(stream.fail());

    // A length that is not there takes no memory.
    for (std::uint64_t const length : {std::uint64_t(4), ~std::uint64_t(0)}) {
        std::istringstream again(three);
        ByteReader memory(three.data(), three.size());
        ByteReader streamed(again);
        for (ByteReader* const bytes : {&memory, &streamed}) {
            std::string text = "before";
            EXPECT_FALSE(bytes->read(text, length));
            EXPECT_EQ(text, "");
        }
        ByteReader skipping(three.data(), three.size());
        skipping.skip(length);
        EXPECT_TRUE(skipping.hasFailed());
    }
}

} // namespace
