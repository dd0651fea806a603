/*
 * Lets masters and slaves run side by side and checks what reaches them over the network: events,
 * frames, clocks and settings. Each process makes a Member with its role and runs it until a
 * condition holds. Milestones tell the processes how far the others are, so that one keeps running
 * for as long as another still needs it. Most checks look at numbers that the sender chose so that
 * a lost, repeated or foreign message shows.
 */
#include "Member.h"
#include "Processes.h"
#include "distribution/QvTimeSyncInterface.h"
#include "events/EventManagerInternal.h"

#include <algorithm>
#include <array>
#include <memory>
#include <thread>
#include <vector>

using QvSim::eApplicationMode;
using QvSim::eCommunicationModel;
using QvSim::EventData;
using QvSim::EventManagerInternal;
using QvSim::NetworkConfiguration;

/// The thread sanitizer is not to report races inside Cyclone DDS.
extern "C" char const* __tsan_default_suppressions()
{
    return "called_from_lib:libddsc.so\n";
}

namespace {

QvSim::EventId const kHello = QvSim::EventManager::createEventId("Hello");
QvSim::EventId const kNumber = QvSim::EventManager::createEventId("Number");

void send(QvSim::EventId event, EventData const& data = {})
{
    EventManagerInternal::sendEventRemotely(event, data);
}

// Threads send at once, the simulation thread at the end of its frames.
constexpr int kThreads = 2;
constexpr int kEvents = 2000;

/// The event in the middle is large.
std::string loadOf(int number)
{
    // Numbers 0 to 999 and 1001 to 1999 have no load and number 1000 has a million bytes. Small
    // events that overtook the large one would show as a wrong number.
    return std::string(number == kEvents / 2 ? 1'000'000 : 0, 'x');
}

EventData numbered(int sender, int number)
{
    EventData data;
    // The listeners read the values in this same order.
    data << sender << number << loadOf(number);
    return data;
}

} // namespace

// Both sides send and receive at once. Each has three senders: threads 0 and 1, and the simulation
// thread as number 2. The order is checked for each sender by itself; how the three mix is open. A
// side is done after 3 * 2000 = 6000 events.
TEST(DdsNetwork, EventsArriveInTheirOrder)
{
    struct Side
    {
        // Reached by the other side when it hears this one, while hasAll is reached by this side
        // itself.
        Milestone isHeard;
        Milestone hasAll;
    };
    std::array<Side, 2> sides;

    auto const run = [&](eCommunicationModel role, Side& own, Side& other) {
        Member member(role);
        // The number that comes next from each sender, with the sender as the index.
        std::array<int, kThreads + 1> next{};
        member.listen(kHello, [&](EventData const&) { other.isHeard.reach(); });
        member.listen(kNumber, [&](EventData const& data) {
            int sender = 0;
            int number = 0;
            std::string load;
            data >> sender >> number >> load;
            // Number 0 has to find 0 and leaves 1 for the next event. A gap, a repetition or a
            // swap makes the two differ.
            EXPECT_EQ(number, next.at(sender)++);
            EXPECT_EQ(load, loadOf(number));
        });
        // The listeners were registered before, and have to get the events of the new channel too.
        member.network().recreateEventChannel();
        // Hello is sent again and again until both directions work. Only then do the numbers
        // start, so that none of them goes out before the other side listens.
        member.runUntil([&] {
            send(kHello);
            return own.isHeard.isReached() && other.isHeard.isReached();
        });
        std::vector<std::thread> threads;
        for (int thread = 0; thread < kThreads; ++thread) {
            threads.emplace_back([&, thread] {
                for (int number = 0; number < kEvents; ++number) {
                    EventManagerInternal::sendEventRemotelyImmediately(kNumber, numbered(thread, number));
                }
            });
        }
        for (int number = 0; number < kEvents; ++number) {
            send(kNumber, numbered(kThreads, number));
            // Updates come at 0, 100 and so on up to 1900. The events of the simulation thread
            // thus leave in several groups, between those of the other threads.
            if (number % 100 == 0) {
                member.application->update();
            }
        }
        // A side that has everything goes on until the other one has too: the other may still wait
        // for events from here.
        member.runUntil([&] {
            if (std::all_of(next.begin(), next.end(), [](int number) { return number == kEvents; })) {
                own.hasAll.reach();
            }
            return own.hasAll.isReached() && other.hasAll.isReached();
        });
        for (std::thread& thread : threads) {
            thread.join();
        }
    };
    // The two processes get the same pair in opposite order, so what is "own" to one is "other" to
    // the other.
    Process const master([&] { run(eCommunicationModel::kMaster, sides[0], sides[1]); });
    Process const slave([&] { run(eCommunicationModel::kSlave, sides[1], sides[0]); });
}

// Thirty events of a million bytes wait for the master at once. A call that reads events stops
// once it has 4 MiB, that is 4,194,304 bytes. With one event in each message, four are still below
// that, so a fifth is read and then no more. Thirty events take at least six such calls.
TEST(DdsNetwork, EventsThatHaveWaitedComeInSeveralFrames)
{
    constexpr int kLargeEvents = 30;
    Milestone isHeard;
    Milestone isSent;
    Milestone hasAll;
    Process const master([&] {
        Member member(eCommunicationModel::kMaster);
        int received = 0;
        int mostInAFrame = 0;
        member.listen(kHello, [&](EventData const&) { isHeard.reach(); });
        member.listen(kNumber, [&](EventData const&) { ++received; });
        member.runUntil([&] { return isHeard.isReached(); });
        // The master runs no frames here, so that the events pile up instead of being read as they
        // come.
        isSent.wait();
        member.runUntil([&, former = received]() mutable {
            // The events since the last call: when the count goes from 5 to 10, the exchange gives
            // back 5 and leaves 10, and the difference is 5. The lambda is mutable because it
            // keeps the former count in itself.
            mostInAFrame = std::max(mostInAFrame, received - std::exchange(former, received));
            return received == kLargeEvents;
        });
        hasAll.reach();
        // The limit is 15, well above the five of one reading, but far below the thirty that would
        // come without a limit.
        EXPECT_LT(mostInAFrame, kLargeEvents / 2);
    });
    Process const slave([&] {
        Member member(eCommunicationModel::kSlave);
        member.runUntil([&] {
            send(kHello);
            return isHeard.isReached();
        });
        EventData data;
        data << std::string(1'000'000, 'x');
        for (int i = 0; i < kLargeEvents; ++i) {
            EventManagerInternal::sendEventRemotelyImmediately(kNumber, data);
        }
        std::this_thread::sleep_for(std::chrono::seconds(1)); // Until the events are on their way.
        isSent.reach();
        // The sender stays until everything has arrived, as its channel ends with it.
        member.runUntil([&] { return hasAll.isReached(); });
    });
}

TEST(DdsNetwork, ASlaveFollowsItsMaster)
{
    Milestone follows;
    Milestone isEditing;
    Milestone isPaused;
    auto const separateFrames = [](NetworkConfiguration& network) {
        network.m_kinematicChannel.m_address = "239.193.1.1:1";
    };
    Process const master([&] {
        Member member(eCommunicationModel::kMaster, Member::kSimulationID, separateFrames);
        // A start far from 0 shows that the slave takes over the master's number. Once it is
        // there, it has to follow for about a hundred frames more to get beyond 1100.
        member.application->setFrame(1000);
        member.runUntil([&] { return follows.isReached(); });
        // Each change waits until the slave has shown the one before, so a failure can be told by
        // the milestone that is missing.
        member.application->_setApplicationMode(eApplicationMode::kEditing);
        member.runUntil([&] { return isEditing.isReached(); });
        member.application->pause(true);
        member.runUntil([&] { return isPaused.isReached(); });
        member.application->sendExitApplicationRequest(QvSim::QvApplication::kExitRemote);
    });
    Process const slave([&] {
        Member member(eCommunicationModel::kSlave, Member::kSimulationID, separateFrames);
        auto const& application = member.application;
        std::uint32_t last = 0;
        member.runUntil([&] {
            // The number may stay the same when no new frame has come, but it must not go back.
            EXPECT_GE(application->getFrame(), last);
            last = application->getFrame();
            return last > 1100;
        });
        EXPECT_GT(application->getSimulationTime(), 1);
        follows.reach();
        member.runUntil([&] { return application->getApplicationMode() == eApplicationMode::kEditing; });
        isEditing.reach();
        member.runUntil([&] { return application->isPaused(); });
        isPaused.reach();
        bool isRunning = true;
        member.runUntil([&] {
            // The result of update() tells that the exit request has come, so the condition calls
            // it itself.
            isRunning = application->update();
            return !isRunning;
        });
    });
}

TEST(DdsNetwork, AKilledSlaveHoldsUpNobody)
{
    Milestone isFollowed;
    Milestone isKilled;
    Milestone hasSentMuch;
    Milestone isReplaced;
    Process const master([&] {
        Member member(eCommunicationModel::kMaster);
        EventData data;
        data << std::string(1'000'000, 'x');
        int sentAfterwards = 0;
        auto last = std::chrono::steady_clock::now();
        std::chrono::duration<double> longestFrame(0);
        member.runUntil([&] {
            auto const now = std::chrono::steady_clock::now();
            // The time from one call of the condition to the next holds a whole frame, with any
            // wait for the network in it.
            longestFrame = std::max<std::chrono::duration<double>>(longestFrame, now - last);
            last = now;
            // In all more than may wait for the answer of one process.
            if (isKilled.isReached() && sentAfterwards < 30) {
                send(kNumber, data);
                // One large event goes out in each round, thirty in all. The first round after
                // them takes the other branch and reaches the milestone; before the kill the count
                // is 0 and neither branch is taken.
                ++sentAfterwards;
            } else if (sentAfterwards > 0) {
                hasSentMuch.reach();
            }
            send(kHello);
            return isReplaced.isReached();
        });
        EXPECT_LT(longestFrame.count(), 5);
    });
    auto const run = [&](Milestone& isDone) {
        Member member(eCommunicationModel::kSlave);
        bool isGreeted = false;
        member.listen(kHello, [&](EventData const&) { isGreeted = true; });
        // A slave has joined when both channels work: it has heard an event and shown a frame.
        member.runUntil([&] { return isGreeted && member.application->getFrame() > 0; });
        isDone.reach();
    };
    Process slave([&] {
        run(isFollowed);
        pause();
    });
    isFollowed.wait();
    slave.kill();
    isKilled.reach();
    hasSentMuch.wait();
    Process const next([&] { run(isReplaced); });
}

TEST(DdsNetwork, TheOthersHearEachOtherWhenOneIsKilledAndStartedAgain)
{
    // The first belongs to the neighbour, the second to the slave that is killed and the third to
    // the one that takes its place.
    std::array<Milestone, 3> isHeard;
    Milestone isStartedAgain;
    Milestone isOver;
    Process const master([&] {
        Member member(eCommunicationModel::kMaster);
        EventData data;
        data << std::string(1000, 'x');
        member.runUntil([&] {
            send(kHello, data);
            return isOver.isReached();
        });
    });
    auto const listen = [&](Milestone& isDone) {
        Member member(eCommunicationModel::kSlave);
        member.listen(kHello, [&](EventData const&) { isDone.reach(); });
        member.runUntil([&] { return isOver.isReached(); });
    };
    Process const neighbour([&] {
        Member member(eCommunicationModel::kSlave);
        int heardAfterwards = 0;
        auto last = std::chrono::steady_clock::now();
        std::chrono::duration<double> longestSilence(0);
        member.listen(kHello, [&](EventData const&) {
            auto const now = std::chrono::steady_clock::now();
            // The first silence counts from the start of listening, so it includes the time until
            // the master is found.
            longestSilence = std::max<std::chrono::duration<double>>(longestSilence, now - last);
            last = now;
            isHeard[0].reach();
            // Only what is heard after the restart counts. More than 200 events show that the
            // connection lasts and was not just about to break.
            heardAfterwards += isStartedAgain.isReached() ? 1 : 0;
        });
        member.runUntil([&] { return heardAfterwards > 200; });
        EXPECT_LT(longestSilence.count(), 5);
        // This ends all the others. It cannot come before the kill, because the count starts only
        // with isStartedAgain.
        isOver.reach();
    });
    Process slave([&] { listen(isHeard[1]); });
    // The slave is killed only when it and the neighbour both hear the master, so that there are
    // connections to break.
    isHeard[0].wait();
    isHeard[1].wait();
    slave.kill();
    Process const next([&] { listen(isHeard[2]); });
    isHeard[2].wait();
    isStartedAgain.reach();
}

// The first master's clock starts at 1000 seconds and the next one's at 0. A slave whose clock
// still shows about 1000 is more than a second ahead of readings near 0, so the buffer gives out
// the new frames without comparing times. If it compared them, they would all seem long overdue.
TEST(DdsNetwork, ASlaveFollowsTheNextMaster)
{
    Milestone isFirstFollowed;
    Milestone isNextFollowed;
    auto const lead = [](int frame, double clockReading, Milestone const& isFollowed) {
        Member member(eCommunicationModel::kMaster);
        std::unique_ptr<QvSim::QvTimeSyncInterface> const clock(member.network().createTimeSync());
        // The clock is set before the first frame is sent, so that the frames carry readings from
        // this start.
        clock->setTime(clockReading);
        member.application->setFrame(frame);
        member.runUntil([&] { return isFollowed.isReached(); });
        // The process stays here with its member until it is killed, so the master goes without
        // closing its network.
        pause();
    };
    Process first([&] { lead(1'000'000, 1000, isFirstFollowed); });
    Process const slave([&] {
        Member member(eCommunicationModel::kSlave);
        member.runUntil([&] { return member.application->getFrame() > 1'000'000; });
        isFirstFollowed.reach();
        // The first master would need a million frames to get this far, so such a number comes
        // from the next one.
        member.runUntil([&] { return member.application->getFrame() > 2'000'000; });
        isNextFollowed.reach();
    });
    isFirstFollowed.wait();
    first.kill();
    Process next([&] { lead(2'000'000, 0, isNextFollowed); });
    isNextFollowed.wait();
    next.kill();
}

TEST(DdsNetwork, TwoSimulationsOnOneMachineKeepApart)
{
    struct Simulation
    {
        int id;
        int firstFrame;
        Milestone isFollowed;
    };
    // The ids are 0x8000 = 32768 apart and have the same lower 15 bits. If only those were used to
    // tell simulations apart, the two would meet.
    Simulation simulations[] = {
        {Member::kSimulationID, 1'000'000, {}}, {Member::kSimulationID + 0x8000, 2'000'000, {}}};
    // All four processes run until both slaves have followed, so each simulation has the other
    // beside it all the time.
    auto const areFollowed = [&] {
        return simulations[0].isFollowed.isReached() && simulations[1].isFollowed.isReached();
    };
    auto const lead = [&](Simulation& simulation) {
        Member member(eCommunicationModel::kMaster, simulation.id);
        std::unique_ptr<QvSim::QvTimeSyncInterface> const clock(member.network().createTimeSync());
        // Clock and frame number start at the same value, and their millions tell which simulation
        // they belong to.
        clock->setTime(simulation.firstFrame);
        member.application->setFrame(simulation.firstFrame);
        EventData data;
        data << simulation.id;
        member.runUntil([&] {
            send(kNumber, data);
            return areFollowed();
        });
    };
    auto const follow = [&](Simulation& simulation) {
        Member member(eCommunicationModel::kSlave, simulation.id);
        std::unique_ptr<QvSim::QvTimeSyncInterface> const clock(member.network().createTimeSync());
        int events = 0;
        member.listen(kNumber, [&](EventData const& data) {
            int id = 0;
            data >> id;
            EXPECT_EQ(id, simulation.id);
            ++events;
        });
        member.runUntil([&] {
            int const frame = static_cast<int>(member.application->getFrame());
            int const time = static_cast<int>(clock->getTime());
            // Frame 2,000,150 gives 2, as does the second simulation's first frame 2,000,000.
            // Before any frame has come the number is 0.
            EXPECT_TRUE(frame == 0 || frame / 1'000'000 == simulation.firstFrame / 1'000'000) << frame;
            bool const isClockSet = time >= 1'000'000; // The master's runs from 0 until then.
            EXPECT_TRUE(!isClockSet || time / 1'000'000 == simulation.firstFrame / 1'000'000) << time;
            // Events, frames and clock each have to arrive from the own master, as each could go
            // astray by itself.
            if (events > 100 && frame > simulation.firstFrame + 100 && isClockSet) {
                simulation.isFollowed.reach();
            }
            return areFollowed();
        });
    };
    Process const firstMaster([&] { lead(simulations[0]); });
    Process const firstSlave([&] { follow(simulations[0]); });
    Process const secondMaster([&] { lead(simulations[1]); });
    Process const secondSlave([&] { follow(simulations[1]); });
}

TEST(DdsNetwork, AnExternalTimeReachesTheSlaves)
{
    Milestone isFollowed;
    auto const setMode = [](NetworkConfiguration& network) {
        network.m_timeSynchronisation.m_mode = NetworkConfiguration::eTimeSyncMode::kExternalTimeSync;
    };
    Process const master([&] {
        Member member(eCommunicationModel::kMaster, Member::kSimulationID, setMode);
        double time = 5;
        member.runUntil([&] {
            // The time goes on by half a second in each round for as long as the slave needs, so
            // one that joins late still sees it move. Beginning at 5, it passes 30 in round 51.
            member.application->setSimulationTime(time += 0.5);
            return isFollowed.isReached();
        });
    });
    Process const slave([&] {
        Member member(eCommunicationModel::kSlave, Member::kSimulationID, setMode);
        // Three marks in turn show that the time keeps coming; a single one could be passed by one
        // lucky frame.
        for (double const time : {10, 20, 30}) {
            member.runUntil([&] { return member.application->getSimulationTime() > time; });
        }
        isFollowed.reach();
    });
}

TEST(DdsNetwork, SettingsThatCannotBeReadLeaveTheProcessAlone)
{
    Process const process([] {
        // In turn: nothing at all, no port, an address outside the multicast range, text after the
        // port, and a port above 65535.
        for (char const* const address :
            {"", "239.192.1.1", "10.1.1.1:2", "239.192.1.1:2</Tag>", "239.192.1.1:70000"}) {
            Member member(eCommunicationModel::kAutomatic, Member::kSimulationID,
                [&](NetworkConfiguration& network) { network.m_eventChannel.m_address = address; });
            // Without a network an automatic process finds nobody and leads itself.
            EXPECT_TRUE(member.application->isMaster()) << address;
            member.application->update();
        }
        // The same role with untouched settings gives a slave, so it was the address that made the
        // processes above masters.
        Member const member(eCommunicationModel::kAutomatic);
        EXPECT_TRUE(member.application->isSlave());
        EXPECT_EQ(member.network().m_localAddress.getValue(), "127.0.0.1");
    });
}
