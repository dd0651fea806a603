#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iosfwd>
#include <string>
#include <string_view>
#include <type_traits>

namespace QvSim {

/// Reads bytes that come from files and other processes, and never past their end. Whatever length the bytes claim, it
/// takes memory only for those that are there. Once a read finds too few bytes, it and all that follow fail.
///
/// The bytes lie in memory, which must not change meanwhile, or come from a stream. Nobody else may use the stream
/// while the reader lives; afterwards it stands behind what was read, and its state tells of a failure.
class ByteReader
{
public:
    ByteReader(void const* bytes, std::size_t count)
        : m_next(static_cast<char const*>(bytes))
        , m_end(m_next + count)
    {
    }

    explicit ByteReader(std::istream& stream);
    ~ByteReader()
    {
        if (m_stream) {
            giveBlockBack();
        }
    }

    ByteReader(ByteReader const&) = delete;
    ByteReader& operator=(ByteReader const&) = delete;

    bool hasFailed() const { return m_hasFailed; }

    /// For bytes that make no sense: nothing more is read of them.
    void fail();

    /// All of the bytes or, from memory, none.
    bool read(void* target, std::size_t count)
    {
        if (count > blockSize()) {
            return readBeyondBlock(target, count);
        }
        if (count > 0) {
            std::memcpy(target, m_next, count);
            m_next += count;
        }
        return true;
    }

    /// A plain value, or its default when it is not there.
    template <class Value>
    Value get()
    {
        static_assert(std::is_trivially_copyable_v<Value>);
        Value value{};
        return read(static_cast<void*>(&value), sizeof value) ? value : Value{};
    }

    /// Replaces the text, which becomes empty when it is not there whole.
    bool read(std::string& text, std::uint64_t length);

    void skip(std::uint64_t count)
    {
        if (count <= blockSize()) {
            m_next += count;
        } else {
            skipBeyondBlock(count);
        }
    }

    /// The next bytes in place: in memory all that follow, of a stream those in its buffer.
    std::string_view getBlock() const { return {m_next, blockSize()}; }

    /// How many bytes follow. A stream that cannot tell its end counts only those in its buffer.
    std::uint64_t countRemaining();

private:
    std::size_t blockSize() const { return static_cast<std::size_t>(m_end - m_next); }

    bool readBeyondBlock(void* target, std::size_t count);
    void skipBeyondBlock(std::uint64_t count);
    void takeBlock();
    void giveBlockBack();

    char const* m_next = nullptr;
    char const* m_end = nullptr;
    std::istream* m_stream = nullptr;
    bool m_hasFailed = false;
};

} // namespace QvSim
