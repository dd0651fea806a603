/*
 * Tests the values that describe a process to others: its ID, its measurements and the whole
 * record, which is sent as event data and read back.
 */
#include "monitoring/QvProcessInfo.h"

#include "events/EventData.h"

#include <gtest/gtest.h>

#include <ctime>

using QvSim::EventData;
using QvSim::ProcessMeasurements;
using QvSim::Monitoring::QvProcessID;
using QvSim::Monitoring::QvProcessInfo;

TEST(QvProcessID, NamesAProcessWhateverTheCaseOfItsHost)
{
    EXPECT_EQ(QvProcessID("Node-A", 4242).toString(), "node-a:4242");
    EXPECT_EQ(QvProcessID("Node-A", 1), QvProcessID("node-a", 1));
    // The host decides first and the number only among equal hosts, so "a" with 9 comes before
    // "ab" with 0. Comparing neighbours is enough to check the order.
    QvProcessID const sorted[] = {{"a", 1}, {"a", 9}, {"ab", 0}, {"b", 1}};
    for (int index = 1; index < 4; ++index) {
        EXPECT_LT(sorted[index - 1], sorted[index]);
    }
}

TEST(ProcessMeasurements, PublishesWhatWasGatheredSinceTheReset)
{
    ProcessMeasurements measurements;
    measurements.generate();
    EXPECT_EQ(measurements.getMaximum(), 0.0);
    for (double const value : {1.0, 3.0, 2.0}) {
        measurements.accumulate(value);
    }
    // The getters show what the last generate() has published, so reset() only clears what is
    // being gathered: 1, 3 and 2 still give a total of 6 and a mean of 2. The next generate()
    // finds nothing and publishes zeros.
    measurements.generate();
    measurements.reset();
    EXPECT_EQ(measurements.getMaximum(), 3.0);
    EXPECT_EQ(measurements.getMinimum(), 1.0);
    EXPECT_EQ(measurements.getMean(), 2.0);
    EXPECT_EQ(measurements.getTotal(), 6.0);
    measurements.generate();
    EXPECT_EQ(measurements.getMinimum(), 0.0);
}

TEST(QvProcessInfo, TravelsWhole)
{
    std::int64_t const now = std::time(nullptr);
    QvProcessInfo sent = QvProcessInfo::currentProcess(nullptr, now - 60, now + 60, 5);
    ProcessMeasurements measurements;
    measurements.accumulate(7);
    measurements.generate();
    sent.setWaitMeasurements(measurements);

    EventData const data = sent.toEventData();
    // Only the two names vary in length. A field added to the record changes the fixed part, and
    // with it what other processes have to read.
    EXPECT_EQ(data.data().size(), 212 + sent.getProcessID().getHostName().size() + sent.getProcessName().size());
    QvProcessInfo const received = QvProcessInfo::fromEventData(data);
    EXPECT_TRUE(received.isCurrentProcess());
    EXPECT_EQ(received.getProcessName(), "monitoringTests");
    EXPECT_FALSE(received.isDataChannelAlive());
    EXPECT_TRUE(received.isReceivingEvents());
    EXPECT_EQ(received.getKnownProcessesCount(), 5u);
    // The time was taken before the record was made, so it is the lower bound.
    EXPECT_GE(received.getLastUpdateTime(), now);
    EXPECT_EQ(received.getCycleMeasurements().getTotal(), 0.0);
    EXPECT_EQ(received.getWaitMeasurements().getTotal(), 7.0);
}
