/*
 * Sends frames through string streams and checks the 37-byte header, the payload and the handling
 * of damaged input. The helpers fill and read the extensions buffer together with its separate
 * byte count. The second test damages one serialized frame step by step, so later cases still
 * carry the earlier damage.
 */
#include "distribution/SlaveData.h"

#include "RecordedLog.h"

#include <gtest/gtest.h>

#include <cstring>
#include <sstream>
#include <string>

using QvSim::SlaveData;

namespace {

SlaveData frameWith(std::string const& payload)
{
    SlaveData frame;
    frame.mExtensionsBuffer.sputn(payload.data(), static_cast<std::streamsize>(payload.size()));
    frame.mExtensionsBytes = payload.size();
    return frame;
}

std::string payloadOf(SlaveData const& frame)
{
    return {frame.mExtensionsBuffer.c_str(), frame.mExtensionsBytes};
}

} // namespace

TEST(SlaveData, TravelsAsHeaderAndPayload)
{
    std::stringstream empty;
    empty << SlaveData();
    EXPECT_EQ(empty.str().size(), 37u);

    SlaveData frame = frameWith(std::string(3000, 'x'));
    frame.mApplicationMode = 2;
    frame.mPaused = true;
    frame.mFrame = 3;
    frame.mSimulationTime = 1.5f;
    frame.mTimestamp = 2.5f;
    frame.mSequence = 1ull << 40;
    frame.mReserved = 7;
    std::stringstream stream;
    stream << frame;
    // Starts with a payload of its own to show that reading replaces it instead of appending.
    SlaveData result = frameWith("old");
    stream >> result;
    EXPECT_EQ(result.mApplicationMode, 2u);
    EXPECT_TRUE(result.mPaused);
    EXPECT_EQ(result.mFrame, 3u);
    EXPECT_EQ(result.mSimulationTime, 1.5f);
    EXPECT_EQ(result.mTimestamp, 2.5f);
    EXPECT_EQ(result.mSequence, 1ull << 40);
    EXPECT_EQ(result.mReserved, 7u);
    EXPECT_EQ(payloadOf(result), std::string(3000, 'x'));
    // This total counts 29 bytes besides the payload, not the 37 that the stream carries.
    EXPECT_EQ(result.totalBytes(), 3029u);
    EXPECT_EQ(frameWith(std::string(100, 'x')).bytesDetails(), "Total: 129 bytes\n\textensions: 100 bytes\n");
}

TEST(SlaveData, ABrokenFrameHoldsNothingThatDidNotArrive)
{
    std::stringstream stream;
    stream << frameWith("payload");
    std::string bytes = stream.str();

    // Takes away the last three of the seven payload bytes.
    std::stringstream cut(bytes.substr(0, bytes.size() - 3));
    SlaveData result;
    cut >> result;
    EXPECT_TRUE(cut.fail());

    std::uint32_t const huge = 0xFFFFFFF0;
    // The payload length is the last four bytes of the header, 33 to 36. It now announces almost 4
    // GiB, yet the buffer may not grow beyond 1 MiB.
    std::memcpy(bytes.data() + 33, &huge, sizeof huge);
    std::stringstream lying(bytes);
    lying >> result;
    EXPECT_LE(result.mExtensionsBuffer.capacity(), 1u << 20);

    RecordedLog const log(Qv::eLogWarn);
    // The version comes first in the stream. A foreign one must leave an empty frame, an invalid
    // version and one warning.
    bytes[0] = 1;
    std::stringstream otherVersion(bytes);
    otherVersion >> result;
    EXPECT_EQ(result.mExtensionsBytes, 0u);
    EXPECT_EQ(result.mVersion, 0xFFFFFFFF);
    ASSERT_EQ(log.messages().size(), 1u);
}
