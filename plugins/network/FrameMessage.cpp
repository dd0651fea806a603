/*
 * Writes a frame into a message and reads it back. A message is eight bytes of clock reading, then
 * the frame as SlaveData streams it, with its version and application mode in front. readStamp()
 * gets at these without reading the frame; its check has to come before readFrame(), which relies
 * on the length.
 */
#include "FrameMessage.h"

#include "distribution/SlaveData.h"

#include <algorithm>
#include <cstring>
#include <istream>
#include <ostream>
#include <streambuf>

namespace QvSim::Network {

namespace {

/// Adds what a stream writes to a message.
class MessageWriter : public std::streambuf
{
public:
    explicit MessageWriter(Bytes& message)
        : m_message(message)
    {
    }

protected:
    std::streamsize xsputn(char const* bytes, std::streamsize count) override
    {
        m_message.insert(m_message.end(), bytes, bytes + count);
        return count;
    }

    // The writer has no buffer of its own, so single characters come here and blocks go to
    // xsputn().
    int_type overflow(int_type byte) override
    {
        m_message.push_back(static_cast<std::uint8_t>(byte));
        return byte;
    }

private:
    Bytes& m_message;
};

/// Lets a stream read bytes where they are.
class MessageReader : public std::streambuf
{
public:
    explicit MessageReader(std::span<std::uint8_t const> message)
    {
        // setg() takes only pointers to mutable characters; the reader itself writes nothing.
        auto* const bytes = reinterpret_cast<char*>(const_cast<std::uint8_t*>(message.data()));
        setg(bytes, bytes, bytes + message.size());
    }
};

} // namespace

void append(Bytes& message, double clockReading, SlaveData const& frame)
{
    MessageWriter writer(message);
    std::ostream stream(&writer);
    stream.write(reinterpret_cast<char const*>(&clockReading), sizeof clockReading);
    stream << frame;
}

std::optional<FrameStamp> readStamp(std::span<std::uint8_t const> message)
{
    FrameStamp stamp{};
    std::uint32_t version = 0;
    // The stamp needs 8 + 4 + 4 = 16 bytes.
    if (message.size() < sizeof stamp.clockReading + sizeof version + sizeof stamp.applicationMode) {
        return {};
    }
    std::uint8_t const* const frame = message.data() + sizeof stamp.clockReading;
    std::memcpy(&stamp.clockReading, message.data(), sizeof stamp.clockReading);
    std::memcpy(&version, frame, sizeof version);
    std::memcpy(&stamp.applicationMode, frame + sizeof version, sizeof stamp.applicationMode);
    return version == SlaveData::kCurrentVersion ? std::optional(stamp) : std::nullopt;
}

std::string_view payloadOf(std::span<std::uint8_t const> message)
{
    // A message shorter than the headers gives an empty view.
    std::size_t const start = std::min(message.size(), sizeof(double) + SlaveData::kHeaderSize);
    return {reinterpret_cast<char const*>(message.data()) + start, message.size() - start};
}

bool readFrame(std::span<std::uint8_t const> message, SlaveData& frame)
{
    // The message must have at least the eight bytes of the clock reading, else subspan() has no
    // valid result.
    MessageReader reader(message.subspan(sizeof(double)));
    std::istream stream(&reader);
    stream >> frame;
    return !stream.fail();
}

} // namespace QvSim::Network
