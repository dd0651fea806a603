/*
 * Checks that a channel counts events and payload bytes while debugging is on, and that fetching
 * the counts starts them again from zero.
 */
#include "distribution/QvSharedEventChannel.h"

#include "../events/InMemoryNetwork.h"

#include <gtest/gtest.h>

using QvSim::QvSimEvent;

TEST(QvSharedEventChannel, CountsItsTrafficWhileDebugging)
{
    InMemoryEventChannel channel;
    channel.setDebugging(true);
    channel.sendEvent(QvSimEvent(7, std::vector<std::uint8_t>(10)));
    // Payloads of 10, 0 and 5 bytes make 3 events and 15 bytes under id 7.
    channel.sendEvents({QvSimEvent(7), QvSimEvent(7, std::vector<std::uint8_t>(5))});

    std::vector<QvSimEvent> events(4, QvSimEvent(1));
    channel.receiveEvents(events);
    EXPECT_EQ(channel.mLastReceiveTime, 0);
    channel.incoming = {QvSimEvent(8), QvSimEvent(9)};
    channel.receiveEvents(events);
    EXPECT_GT(channel.mLastReceiveTime, 0);

    auto const info = channel.getDebugInfo();
    EXPECT_EQ(info.sentEventCount, 3u);
    EXPECT_EQ(info.sentByteCount, 15u);
    EXPECT_EQ(info.sentByEventId.at(7).eventCount, 3u);
    EXPECT_EQ(info.sentByEventId.at(7).byteCount, 15u);
    EXPECT_EQ(info.receivedEventCount, 2u);
    EXPECT_EQ(info.receivedByEventId.size(), 2u);
    EXPECT_EQ(channel.getDebugInfo().sentEventCount, 0u);

    // Leaves a count behind, so the empty map below shows that switching debugging off and on
    // clears it.
    channel.sendEvent(QvSimEvent(7));
    channel.setDebugging(false);
    channel.setDebugging(true);
    EXPECT_TRUE(channel.getDebugInfo().sentByEventId.empty());
}
