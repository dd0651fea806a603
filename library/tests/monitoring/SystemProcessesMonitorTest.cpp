/*
 * Checks which processes a monitor keeps and when it gives one up as lost, and how a data summary
 * sorts, filters and clears its entries. The monitor tests hand their reports straight to
 * onProcessesAliveChanged, and the second moves time by hand.
 */
#include "monitoring/SystemProcessesMonitor.h"

#include "QvPlatform/Clock.h"
#include "monitoring/QvDataMonitorInfo.h"

#include <gtest/gtest.h>

using namespace QvSim;

TEST(SystemProcessesMonitor, KeepsTheProcessesThatWereReportedLast)
{
    auto const monitor = SystemProcessesMonitor::create();
    EXPECT_TRUE(monitor->getProcesses().empty());
    auto const self = Monitoring::QvProcessInfo::currentProcess(nullptr, 0, 0, 0);
    monitor->onProcessesAliveChanged({self, {}});
    // The second report leaves out the empty entry of the first. A monitor that merged reports
    // would still return two processes.
    monitor->onProcessesAliveChanged({self});
    EXPECT_EQ(monitor->getProcesses(), std::vector{Monitoring::QvProcessID::currentProcessID()});
}

TEST(SystemProcessesMonitor, AProcessThatEndedBeforeItWasReportedIsLostAfterAMinute)
{
    QvPlatform::ManualClock clock;
    auto const monitor = SystemProcessesMonitor::create();
    auto const self = Monitoring::QvProcessInfo::currentProcess(nullptr, 0, 0, 0);
    monitor->onProcessesAliveChanged({self});
    Monitoring::QvProcessID const unheard("screen", 7);
    EXPECT_FALSE(monitor->hasLost(unheard));
    // The limit lies between the two steps: 59 seconds are too few, 59 + 2 = 61 are enough.
    clock.advance(59);
    EXPECT_FALSE(monitor->hasLost(unheard));
    clock.advance(2);
    EXPECT_TRUE(monitor->hasLost(unheard));
    EXPECT_FALSE(monitor->hasLost(self.getProcessID()));
}

TEST(QvDataMonitorInfo, ListsTheExtensionsWithTheMostDataFirst)
{
    Monitoring::QvDataMonitorInfo info;
    info._addExtensionSize("small", 5);
    // A size of zero makes no entry, so three calls give two extensions.
    info._addExtensionSize("none", 0);
    info._addExtensionSize("large", 9);
    info._addBreakdownItem("fields", 14);
    ASSERT_EQ(info.getNumberExtensions(), 2u);
    EXPECT_EQ(info.getExtensionName(0), "large");
    EXPECT_EQ(info.getExtensionDataSize(1), 5u);
    // An index past the end gives an empty name and size zero.
    EXPECT_EQ(info.getExtensionName(7), "");
    EXPECT_EQ(info.getExtensionDataSize(7), 0u);
    EXPECT_EQ(info.getDataBreakdownItem(0), 14u);
    info.getEventInfo().sentByteCount = 3;
    info.clear();
    EXPECT_EQ(info.getNumberDataBreakdownItems(), 0u);
    EXPECT_EQ(info.getEventInfo().sentByteCount, 0u);
}
