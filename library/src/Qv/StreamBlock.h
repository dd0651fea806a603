#pragma once

#include <algorithm>
#include <cstddef>
#include <limits>
#include <streambuf>

namespace QvSim {

/// The blocks of memory that a stream's buffer reads from and writes into: using them in place spares a call for each
/// value. Their positions are protected members of std::streambuf, which a derived class may name, then for any buffer.
struct StreamBlock : std::streambuf
{
    static char const* readPosition(std::streambuf const& buffer) { return (buffer.*&StreamBlock::gptr)(); }

    static char const* readEnd(std::streambuf const& buffer) { return (buffer.*&StreamBlock::egptr)(); }

    static char* writePosition(std::streambuf const& buffer) { return (buffer.*&StreamBlock::pptr)(); }

    static char* writeEnd(std::streambuf const& buffer) { return (buffer.*&StreamBlock::epptr)(); }

    static void skipRead(std::streambuf& buffer, std::size_t count) { skip(buffer, &StreamBlock::gbump, count); }

    static void skipWritten(std::streambuf& buffer, std::size_t count) { skip(buffer, &StreamBlock::pbump, count); }

private:
    /// Buffers move by an int only.
    static void skip(std::streambuf& buffer, void (std::streambuf::*bump)(int), std::size_t count)
    {
        constexpr std::size_t kLargestStep = std::numeric_limits<int>::max();
        while (count > 0) {
            std::size_t const step = std::min(count, kLargestStep);
            (buffer.*bump)(static_cast<int>(step));
            count -= step;
        }
    }
};

} // namespace QvSim
