/*
 * Checks that frame rate and synchronization mode agree between processes while masters come and
 * go; five processes run, and at most three of them are joined at a time. ask() makes a request in
 * one process, runFrames() lets the events go around, and expectEverywhere() compares the outcome
 * in those joined. The cases build on each other: each begins with the setting and the processes
 * that the one before has left.
 */
#include "application/SharedSetting.h"
#include "JoinedApplications.h"

using namespace QvSim;

TEST(JoinedSharedSettingTest, AllHaveTheSameFrameRateAndSynchronizationMode)
{
    JoinedApplications::run(5, [](JoinedApplications& processes) {
        QvApplication& application = processes.application();
        auto const ask = [&](double hertz, eSynchronizationMode mode) {
            EventData data;
            data << hertz;
            application.getApplicationContext().getEventManager()->sendEvent(
                QvApplication::kRequestChangeFrameRateEvent, data);
            application.setSyncMode(mode);
        };
        auto const runFrames = [&] {
            for (int frame = 0; frame < 4; ++frame) {
                processes.frame();
            }
        };
        // The newcomer sends the event about a new application itself, after join() has connected
        // it; before that its events would reach nobody.
        auto const joinLate = [&](int newcomer) {
            processes.join(newcomer);
            processes.in(newcomer, [&] {
                application.getApplicationContext().getEventManager()->sendEvent(
                    QvApplication::kNewNetworkApplicationAddedEvent, EventData() << 0u);
            });
            runFrames();
        };
        auto const expectEverywhere = [&](double hertz, eSynchronizationMode mode) {
            processes.everywhere([&] {
                EXPECT_EQ(application.getSimulationFrameRate(), hertz);
                EXPECT_EQ(application.getSyncMode(), mode);
            });
        };

        // There is no master yet.
        processes.join(1);
        processes.in(1, [&] { ask(20, eSynchronizationMode::kVSync); });
        joinLate(2);
        expectEverywhere(20, eSynchronizationMode::kVSync);
        joinLate(0);
        expectEverywhere(20, eSynchronizationMode::kVSync);

        // Two processes ask at once: the master hears the second one last.
        processes.in(1, [&] { ask(30, eSynchronizationMode::kVSync); });
        processes.in(2, [&] { ask(50, eSynchronizationMode::kSyncOff); });
        runFrames();
        expectEverywhere(50, eSynchronizationMode::kSyncOff);

        // The next master hears of the setting from the slaves.
        processes.crash(0);
        // Process 3 becomes master before it joins and makes no request of its own, so it can
        // learn of the 50 from processes 1 and 2 alone.
        processes.in(3, [&] { application.setCommunicationModel(eCommunicationModel::kMaster); });
        joinLate(3);
        expectEverywhere(50, eSynchronizationMode::kSyncOff);
        processes.in(1, [&] { ask(25, eSynchronizationMode::kVSync); });
        runFrames();
        expectEverywhere(25, eSynchronizationMode::kVSync);

        // The decision of a master counts as the last one also when this master has not heard of the former ones yet.
        processes.crash(3);
        // Process 4 asks before it is connected. Its 40 reaches the others when it joins, and must
        // win over the 25 on which they have agreed.
        processes.in(4, [&] {
            application.setCommunicationModel(eCommunicationModel::kMaster);
            ask(40, eSynchronizationMode::kSyncOff);
            application.update();
        });
        joinLate(4);
        expectEverywhere(40, eSynchronizationMode::kSyncOff);
    });
}
