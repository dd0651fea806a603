/*
 * Checks the clocks that the factory makes for each mode and the packets that master and slave
 * exchange over a loopback group. One test listens to a real master, the other plays the master
 * and sends packets to a real slave. Time comes from a manual clock, so it moves by exact steps,
 * while packets arrive whenever the network delivers them; the tests therefore poll for arrival
 * and compare times exactly or nearly so.
 */
#include "distribution/QvTimeSyncFactory.h"

#include "../application/TestApplication.h"
#include "LoopbackGroup.h"
#include "QvPlatform/Clock.h"
#include "application/ApplicationObject.h"
#include "distribution/QvTimeSyncConfig.h"
#include "distribution/UdpChannelFactory.h"
#include "distribution/UdpDataHandler.h"
#include "distribution/UdpRxChannelInterface.h"
#include "distribution/UdpTxChannelInterface.h"
#include "extensions/IExtension.h"
#include "monitoring/IProfilingDataCollector.h"
#include "monitoring/ProfilerModule.h"
#include "monitoring/QvProfilingSection.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

using namespace LoopbackGroup;
using QvSim::QvTimeSyncFactory;
using QvSim::QvTimeSyncInterface;

namespace {

/// What travels between the clocks.
struct Packet
{
    // Packets are sent and received as raw memory, so order and types of these two members are
    // part of the format.
    double masterTime;
    double totalOffset;
};

QvSim::QvTimeSyncConfig config(std::uint32_t mode)
{
    return {.mode = mode,
        .channelAddress = kGroup,
        .port = kPort,
        .interfaceAddress = kInterface,
        .offset = 0.05,
        .period = 0.0025,
        .record = false};
}

// The caller owns the clock; mode 0 gives an empty pointer.
std::unique_ptr<QvTimeSyncInterface> makeClock(bool isMaster, std::uint32_t mode, QvSim::Profiler* profiler = nullptr)
{
    return std::unique_ptr<QvTimeSyncInterface>(
        QvTimeSyncFactory::createTimeSync(isMaster, config(mode), profiler, 1.0 / 60));
}

/// Keeps the values that were last measured.
class Collector : public QvSim::IExtension, public QvSim::IProfilingDataCollector
{
public:
    explicit Collector(QvSim::QvExtension* proxy)
        : IExtension(proxy, 0)
        , IProfilingDataCollector(proxy)
    {
    }

    // Takes the last section and overwrites what was kept before, so values must be looked at
    // before the next collection.
    void collectProfilingData(std::uint64_t, Qv::QvArray<QvSim::QvProfilingSection*> const& sections) override
    {
        values = sections.back()->getValues();
    }

    QvSim::QvProfilingSection::Values values;
};

} // namespace

TEST(QvTimeSyncFactory, MakesTheClockOfTheMode)
{
    EXPECT_EQ(makeClock(true, 0), nullptr);
    EXPECT_EQ(makeClock(true, 1)->getType(), 1);
    EXPECT_EQ(makeClock(false, 1)->getType(), 1);
    auto const external = makeClock(false, 2);
    EXPECT_EQ(external->getType(), 2);
    external->setTime(7.5);
    EXPECT_EQ(external->getTime(), 7.5);
}

TEST(QvTimeSyncFactory, TheMasterSendsItsTime)
{
    struct Listener : QvSim::UdpDataHandler<Packet>
    {
        void handlePacket(Packet const& packet) override
        {
            // Packets may arrive while the test is asking hasHeard, so both take the lock.
            std::lock_guard const lock(mutex);
            packets.push_back(packet);
        }

        bool hasHeard(double masterTime)
        {
            std::lock_guard const lock(mutex);
            return !packets.empty() && packets.back().masterTime == masterTime;
        }

        std::mutex mutex;
        std::vector<Packet> packets;
    } listener;

    // Nobody is handed this clock, yet advancing it moves the time of the master; it has to exist
    // before the master is made.
    QvPlatform::ManualClock clock;
    std::unique_ptr<QvSim::UdpRxChannelInterface> const channel(
        QvSim::UdpChannelFactory().createRxChannel(kGroup, kPort, kInterface));
    channel->registerHandler(&listener);
    {
        auto const master = makeClock(true, 1);
        // Waiting here makes sure that a packet with time 0 is sent before the time is set to 10,
        // which the check of the first packet relies on.
        EXPECT_TRUE(becomesTrue([&] { return listener.hasHeard(0); }));
        master->setTime(10);
        for (double const time : {10.5, 11.0}) {
            clock.advance(0.5);
            EXPECT_DOUBLE_EQ(master->getTime(), time);
            EXPECT_TRUE(becomesTrue([&] { return listener.hasHeard(master->getTime()); }));
        }
    }
    // The handler is removed first because the packets are read without the lock from here on.
    channel->unregisterHandler(&listener);
    EXPECT_EQ(listener.packets.front().masterTime, 0);
    // The offset sent is the configured one plus the frame time: 0.05 + 1/60, about 0.0667.
    EXPECT_DOUBLE_EQ(listener.packets.front().totalOffset, 0.05 + 1.0 / 60);
}

TEST(QvTimeSyncFactory, ASlaveFollowsTheMasterButNeverGoesBack)
{
    TestApplication application;
    Qv::QvSmartPtr<QvSim::QvExtension> const extension(new QvSim::QvExtension);
    auto& collector = *new Collector(extension.get());
    extension->getInput("Enable Profiling Data Collecting").setValue(true);
    application->add(extension.get());
    QvSim::ProfilerModule& profiler = *application->getApplicationObject()->getProfilerModule();

    QvPlatform::ManualClock clock;
    auto const slave = makeClock(false, 1, &profiler);
    std::unique_ptr<QvSim::UdpTxChannelInterface> const channel(
        QvSim::UdpChannelFactory().createTxChannel(kGroup, kPort, kInterface));
    double time = 0;
    // The order matters: the settings are updated before the clock is read, and the collector gets
    // the measured values only with the notification after it.
    auto const readClock = [&] {
        profiler.updateProfilingSettings();
        time = slave->getTime();
        profiler.notifyDataCollected();
        EXPECT_EQ(collector.values["Time"], time);
    };
    // Sends the packets and reads the clock until they have been counted. The count covers a
    // single reading, so it is summed over the polls. The offset 0.0625 is exact in binary, which
    // allows comparing times with EXPECT_EQ.
    auto const hear = [&](std::vector<double> const& masterTimes) {
        for (double const masterTime : masterTimes) {
            Packet packet{masterTime, 0.0625};
            channel->send(reinterpret_cast<char*>(&packet), sizeof packet);
        }
        double count = 0;
        EXPECT_TRUE(becomesTrue([&] {
            readClock();
            count += collector.values["Received Sync Count"];
            return count >= static_cast<double>(masterTimes.size());
        }));
        EXPECT_EQ(count, masterTimes.size());
    };

    readClock();
    EXPECT_EQ(time, 0);
    EXPECT_EQ(collector.values["Master Sync Time"], 0);
    // The slave takes the master time less the offset: 10 - 0.0625 = 9.9375. Without new packets
    // it then runs on with the local clock to 10.4375.
    hear({10});
    EXPECT_EQ(time, 9.9375);
    clock.advance(0.5);
    readClock();
    EXPECT_EQ(time, 10.4375);
    EXPECT_EQ(collector.values["Received Sync Count"], 0);

    // 10.25 - 0.0625 = 10.1875 lies behind the 10.4375 already given out, so the slave holds its
    // time and reports the case.
    hear({10.25});
    EXPECT_EQ(time, 10.4375);
    EXPECT_EQ(collector.values["Master Sync Time"], 10.1875);
    EXPECT_EQ(collector.values["Almost Went Back In Time"], 1);
    // Setting the time has no effect on a slave. The old time 0 does not pull it back either, and
    // the newest packet decides: 12 - 0.0625 = 11.9375.
    slave->setTime(99);
    hear({0, 11, 12});
    EXPECT_EQ(time, 11.9375);
    EXPECT_EQ(collector.values["Almost Went Back In Time"], 0);
}
