/*
 * Turns a frame for the slaves into bytes and back. Both operators go through the same members in
 * the same order as raw memory, without any change of byte order, so a change to one of them needs
 * the same change in the other. The version comes first, because the reader decides by it whether
 * to go on, and the length of the extensions stands before their bytes. mFullVectorsBuffer does
 * not travel here.
 */
#include "distribution/SlaveData.h"

#include "QvData/VectorBase.h"
#include "QvPlatform/Log.h"
#include "distribution/SlaveDataDebugInfo.h"

#include <algorithm>
#include <istream>
#include <ostream>

namespace QvSim {

std::vector<SlaveDataDebugInfo::ExtensionInfo> SlaveDataDebugInfo::sExtensionInfos;
std::map<std::pair<std::uint64_t, std::uint64_t>, std::uint64_t> SlaveDataDebugInfo::sExtensionDataUsage;

namespace {

/// What the statistics count for the header.
constexpr std::uint32_t kHeaderBytes = 29;

template <class T>
void write(std::ostream& stream, T const& value)
{
    if (stream.good()) {
        stream.write(reinterpret_cast<char const*>(&value), sizeof value);
    }
}

template <class T>
void read(std::istream& stream, T& value)
{
    // After an earlier failure the value stays as it was.
    if (!stream.fail()) {
        stream.read(reinterpret_cast<char*>(&value), sizeof value);
    }
}

/// The length comes from another process: memory is taken only as the bytes arrive.
void readPayload(std::istream& stream, SlaveData& frame, std::uint32_t length)
{
    // 150000 bytes come in steps of 65536, 65536 and 18928.
    constexpr std::size_t kStep = 65536;
    StringStreamBuffer& buffer = frame.mExtensionsBuffer;
    buffer.rewind();
    char bytes[kStep];
    // When the stream ends within a step, read fails and the bytes of that step are dropped; the
    // stream stays failed for the caller to see.
    while (length > 0 && stream.read(bytes, static_cast<std::streamsize>(std::min<std::size_t>(length, kStep)))) {
        buffer.sputn(bytes, stream.gcount());
        length -= static_cast<std::uint32_t>(stream.gcount());
    }
    frame.mExtensionsBytes = buffer.psize();
    buffer.rewind();
}

} // namespace

SlaveData& SlaveData::operator=(SlaveData const& other) = default;

std::uint32_t SlaveData::totalBytes() const
{
    return static_cast<std::uint32_t>(mExtensionsBytes) + kHeaderBytes;
}

std::string SlaveData::bytesDetails() const
{
    return "Total: " + std::to_string(totalBytes()) +
           " bytes\n\textensions: " + std::to_string(static_cast<std::uint32_t>(mExtensionsBytes)) + " bytes\n";
}

std::ostream& operator<<(std::ostream& stream, SlaveData const& frame)
{
    try {
        write(stream, SlaveData::kCurrentVersion);
        write(stream, frame.mApplicationMode);
        // One byte, whatever the size of a bool is; the reader takes any value but 0 as true.
        write(stream, static_cast<std::uint8_t>(frame.mPaused));
        write(stream, frame.mFrame);
        write(stream, frame.mSimulationTime);
        write(stream, frame.mTimestamp);
        write(stream, frame.mSequence);
        write(stream, frame.mReserved);
        // Taken from the buffer and not from mExtensionsBytes, so that the length fits the bytes
        // written after it.
        std::size_t const length = frame.mExtensionsBuffer.psize();
        write(stream, static_cast<std::uint32_t>(length));
        if (stream.good()) {
            stream.write(frame.mExtensionsBuffer.c_str(), static_cast<std::streamsize>(length));
        }
    } catch (std::exception const&) {
        Qv::LogDebug("SlaveData: Failed to serialize slave data.\n");
    }
    return stream;
}

std::istream& operator>>(std::istream& stream, SlaveData& frame)
{
    try {
        read(stream, frame.mVersion);
        if (frame.mVersion != SlaveData::kCurrentVersion) {
            Qv::LogWarn("SlaveData: Invalid SlaveData version %d, cannot deserialize. Returning empty data.\n",
                static_cast<int>(frame.mVersion));
            // Nothing after the version is read, so the stream is left in the middle of the frame.
            frame = SlaveData();
            return stream;
        }
        std::uint8_t paused = 0;
        std::uint32_t length = 0;
        read(stream, frame.mApplicationMode);
        read(stream, paused);
        read(stream, frame.mFrame);
        read(stream, frame.mSimulationTime);
        read(stream, frame.mTimestamp);
        read(stream, frame.mSequence);
        read(stream, frame.mReserved);
        read(stream, length);
        frame.mPaused = paused != 0;
        // After a failed read the length means nothing; 0 then leaves the extensions empty.
        readPayload(stream, frame, stream.fail() ? 0 : length);
    } catch (std::exception const&) {
        Qv::LogDebug("SlaveData: Failed to deserialize slave data. Returning empty data.\n");
        frame = SlaveData();
    }
    return stream;
}

} // namespace QvSim
