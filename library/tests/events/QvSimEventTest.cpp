/*
 * Tests an event's plain values and its done signal. Size, delay and typed reads are checked on
 * one thread, while the signal is checked with a waiter and a second thread that signals through a
 * copy of the event. The signal is prepared before the copy or the assignment is made, because
 * those tests are about what the two operations carry over.
 */
#include "events/QvSimEvent.h"

#include "RecordedLog.h"

#include <gtest/gtest.h>

#include <thread>

using QvSim::QvSimEvent;

TEST(QvSimEvent, KnowsItsSenderAndItsSize)
{
    QvSimEvent const own(7, {1, 2, 3});
    EXPECT_TRUE(own.isFromMe());
    EXPECT_EQ(own.bytes(), QvSimEvent::me().size() + 3 + 12);

    QvSimEvent other(7, "elsewhere:1", {});
    EXPECT_FALSE(other.isFromMe());
    other.setSender(QvSimEvent::me());
    EXPECT_TRUE(other.isFromMe());
}

TEST(QvSimEvent, ANegativeDelayIsNone)
{
    QvSimEvent event(7);
    event.setDelay(-1);
    EXPECT_EQ(event.getDelay(), 0);
    event.setDelay(0.5);
    EXPECT_EQ(event.getDelay(), 0.5);
}

TEST(QvSimEvent, ATypedReadWantsTheExactSize)
{
    RecordedLog const log;
    // Four bytes match an int, and the 1 comes first because the value is read in little-endian
    // order.
    QvSimEvent const event(7, {1, 0, 0, 0});
    int value = 0;
    EXPECT_TRUE(event.getValue(value));
    EXPECT_EQ(value, 1);
    double wrong = 2.0;
    EXPECT_FALSE(event.getValue(wrong));
    // The refused read leaves its target as it was.
    EXPECT_EQ(wrong, 2.0);
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "QvSimEvent: Invalid Type requested (d) that is 8 bytes, but we have 4 bytes.\n");
}

TEST(QvSimEvent, TheDoneSignalOutlivesTheWaiter)
{
    QvSimEvent event(7);
    event.prepareDoneSignal();
    QvSimEvent const copy(event);
    EXPECT_TRUE(copy.isDoneSignalAutomatic());

    std::thread signaller([&] { copy.signalDone(); });
    event.waitForDoneSignal();
    signaller.join();
    // A listener may signal by hand after the automatic signal has freed the waiter.
    copy.signalDone();
    event.waitForDoneSignal(); // nothing left to wait for
}

TEST(QvSimEvent, AssignmentLeavesTheDoneSignalAlone)
{
    QvSimEvent waiting(7);
    waiting.prepareDoneSignal();
    QvSimEvent other(8, {1});
    other = waiting;
    EXPECT_EQ(other.ID(), 7);
    EXPECT_TRUE(other.constData().empty());
    EXPECT_FALSE(other.isDoneSignalAutomatic());
}
