/*
 * Tests how a simulator learns of other processes and what follows from it: who is alive, when all
 * are ready, which one keeps the data store and when this process announces itself. The tests play
 * the other processes by handing in alive notices with receive(), which take effect within the
 * call, and let time pass with runFor(), which moves a manual clock and updates the application.
 * Results are read from the monitor, from a ProcessList or ReadyListener, or from the channel of a
 * Network. Silence means as much as a notice does, so the order of receive() and runFor() matters.
 */
#include "monitoring/ProcessMonitorModule.h"

#include "../Qv/EndDuringCall.h"
#include "../application/TestApplication.h"
#include "../events/InMemoryNetwork.h"
#include "QvPlatform/Clock.h"
#include "application/ApplicationContext.h"
#include "events/EventManagerInternal.h"
#include "events/QvRuntimeError.h"
#include "monitoring/IProcessMonitorExtension.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <ctime>
#include <functional>
#include <stdexcept>

using namespace QvSim;
using Monitoring::ProcessMonitorModule;
using Monitoring::QvProcessID;
using Monitoring::QvProcessInfo;
using testing::ElementsAre;

namespace {

/// What another process says of itself.
struct Peer
{
    // The process number is 7 for all peers, so the host alone tells them apart: host "b" becomes
    // the process "b:7".
    std::string host;
    // A process counts itself: 1 means that it has heard of nobody, 3 that it knows two others.
    std::uint64_t knownProcesses = 1;
    std::string dataStorePath = {};
    bool receivesEvents = true;
    bool isMaster = false;
    // A gap between two numbers of the same process shows that notices were lost. Tests that leave
    // this at 0 send the same number each time.
    std::uint32_t noticeNumber = 0;
};

/// An extension that keeps the last list of processes.
class ProcessList : public IExtension, public Monitoring::IProcessMonitorExtension
{
public:
    explicit ProcessList(QvExtension* proxy)
        : IExtension(proxy, 0)
    {
    }

    ~ProcessList() override = default;

    void onProcessesAliveChanged(std::vector<QvProcessInfo> const& processes) override
    {
        // Everything is written down before the exception below, so a list that fails still shows
        // what it was told.
        ++reports;
        hosts.clear();
        for (QvProcessInfo const& process : processes) {
            // The name of the machine differs from run to run, so this process gets a fixed word
            // that the tests can compare with.
            hosts.push_back(process.isCurrentProcess() ? "self" : process.getProcessID().getHostName());
        }
        if (fails) {
            throw std::runtime_error("process list");
        }
    }

    int reports = 0;
    std::vector<std::string> hosts;
    bool fails = false;
};

// Counts a call before it reacts, so a reaction that throws is counted as well.
struct ReadyListener : SimulatorMonitor::Listener
{
    void onApplicationsReady() override
    {
        ++calls;
        if (reaction) {
            reaction();
        }
    }

    int calls = 0;
    std::function<void()> reaction;
};

class Network : public InMemoryNetworkConfiguration
{
public:
    using InMemoryNetworkConfiguration::InMemoryNetworkConfiguration;

    // Only counts. The channel stays the same object, so a test can go on reading what was sent
    // through it.
    void recreateEventChannel() override { ++recreated; }

    /// What was sent with an event since the last call, which forgets all other events.
    std::vector<EventData> take(EventId id)
    {
        std::vector<EventData> taken;
        // Events sent at once become one more batch, so both kinds are searched together and both
        // are empty afterwards. Two calls for different events cannot share the same stretch of
        // time: the first one drops what the second looks for.
        channel.batches.push_back(std::exchange(channel.sentAtOnce, {}));
        for (auto const& batch : std::exchange(channel.batches, {})) {
            for (QvSimEvent const& event : batch) {
                if (EventId(event.ID()) == id) {
                    taken.emplace_back(event.constData());
                }
            }
        }
        return taken;
    }

    std::vector<QvProcessInfo> takeNotices()
    {
        std::vector<QvProcessInfo> notices;
        for (EventData const& data : take(ProcessMonitorModule::kSpontaneousAliveNoticeEvent)) {
            notices.push_back(QvProcessInfo::fromEventData(data));
        }
        return notices;
    }

    int recreated = 0;
};

class ProcessMonitorTest : public testing::Test
{
protected:
    ProcessMonitorTest() { m_application->add(m_list->getProxy()); }

    SimulatorMonitor& monitor() { return *m_application->getApplicationContext().getSimulatorMonitor(); }

    // Writes the fields in the order in which QvProcessInfo::fromEventData() reads them; a field
    // added there needs its place here too. The module hears of the peer before this returns,
    // without an update of the application.
    static void receive(Peer const& peer)
    {
        EventData data;
        data << peer.host << 7 << "simulator" << peer.isMaster << 0 << false << 0.0 << "" << true << peer.receivesEvents
             << peer.knownProcesses << std::int64_t(0) << peer.dataStorePath;
        for (int i = 0; i < 20; ++i) {
            data << 0.0;
        }
        data << peer.noticeNumber;
        EventManagerInternal::sendEventLocallyImmediately(ProcessMonitorModule::kSpontaneousAliveNoticeEvent, data);
    }

    // Updates once for each quarter of a second, after the clock has moved: 0.5 gives two updates
    // and 2.75 gives eleven. A quarter is exact in binary, so the sum does not drift and a limit
    // of whole seconds is met precisely.
    void runFor(double seconds)
    {
        constexpr double kStep = 0.25;
        for (double time = 0; time < seconds; time += kStep) {
            m_clock.advance(kStep);
            m_application->update();
        }
    }

    // The local pointer ends with this call, so the reference is good only while the application
    // keeps the extension. A test that removes the network again has to hold a pointer of its own.
    Network& addNetwork()
    {
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        auto& network = *new Network(extension.get());
        m_application->add(extension.get());
        return network;
    }

    // The order of these members matters. The clock exists before the application, which thus
    // starts on manual time, and the application goes first at the end, while the clock and the
    // list are still there.
    QvPlatform::ManualClock m_clock;
    Qv::QvSmartPtr<QvExtension> m_listExtension{new QvExtension};
    ProcessList* m_list = new ProcessList(m_listExtension.get());
    TestApplication m_application;
};

} // namespace

TEST_F(ProcessMonitorTest, AProcessAloneIsReadyAtOnce)
{
    EXPECT_TRUE(monitor().areAllApplicationsReady());
    EXPECT_TRUE(monitor().isMaster());
    EXPECT_TRUE(monitor().isDataStoreNode());
    EXPECT_EQ(monitor().getDataStoreNode(), "");
    EXPECT_THAT(m_list->hosts, ElementsAre("self"));

    ReadyListener listener;
    ReadyListener gone;
    monitor().registerListener(&listener);
    monitor().registerListener(&gone);
    monitor().unregisterListener(&gone);
    // Being ready is not enough for a call: listeners are told during an update, which leaves time
    // to take one out again.
    EXPECT_EQ(listener.calls, 0);
    runFor(1);
    EXPECT_EQ(listener.calls, 1);
    EXPECT_EQ(gone.calls, 0);
    // The listeners have been told by now. A new count is refused with an exception and the old
    // one stays.
    EXPECT_THROW(monitor().setApplicationCount(2), QvRuntimeError);
    EXPECT_EQ(monitor().getApplicationCount(), 1u);
}

TEST_F(ProcessMonitorTest, TheSimulatorIsReadyWhenEveryProcessKnowsAllOthers)
{
    int announcements = 0;
    auto const announced = m_application->getApplicationContext().getEventManager()->registerListener(
        QvApplication::kNewNetworkApplicationAddedEvent, [&](EventData const& data) {
            std::uint32_t process = 0;
            data >> process;
            EXPECT_EQ(process, static_cast<std::uint32_t>(QvProcessID::currentProcessID().getProcessID()));
            ++announcements;
        });
    ReadyListener first;
    ReadyListener second;
    // Both listeners throw, so whichever is told first would keep the other from its call if the
    // exception got through.
    first.reaction = second.reaction = [] { throw std::runtime_error("listener"); };
    monitor().registerListener(&first);
    monitor().registerListener(&second);
    monitor().setApplicationCount(3);

    // Process c knows all three, but b has heard of only two, so the simulator is not ready yet.
    receive({"b", 2});
    receive({"c", 3});
    EXPECT_FALSE(monitor().areAllApplicationsReady());
    EXPECT_EQ(first.calls + second.calls, 0);
    // Now b knows all three, which is enough to be ready. It does not receive events yet, though,
    // and an announcement would be lost on it, so none goes out until the notices below say that
    // it listens.
    receive({"b", 3, "", false});
    EXPECT_TRUE(monitor().areAllApplicationsReady());
    EXPECT_EQ(first.calls, 1);
    EXPECT_EQ(second.calls, 1);
    runFor(0.5);
    EXPECT_EQ(announcements, 0);
    receive({"c", 3});
    receive({"b", 3});
    runFor(0.5);
    EXPECT_EQ(announcements, 1);
}

/// A process that is heard of only after it has announced itself gets what it has missed.
TEST_F(ProcessMonitorTest, AProcessThatIsHeardOfLateCountsAsJustAnnounced)
{
    int announcements = 0;
    auto const announced = m_application->getApplicationContext().getEventManager()->registerListener(
        QvApplication::kNewNetworkApplicationAddedEvent, [&](EventData const&) { ++announcements; });
    receive({"b"}); // This process announces itself.
    // This one starts to receive events before the announcement has gone out, so a single
    // announcement serves it and "b".
    receive({"in time", 1, "", false});
    receive({"in time"});
    runFor(0.5);
    EXPECT_EQ(announcements, 1);
    // The announcement went out before this process was known. Its two notices bring one more, not
    // two.
    receive({"late"});
    receive({"late"});
    runFor(0.5);
    EXPECT_EQ(announcements, 2);
}

/// As when a process applies its setup again.
TEST_F(ProcessMonitorTest, WithANewNetworkAProcessJoinsAnew)
{
    int announcements = 0;
    auto const announced = m_application->getApplicationContext().getEventManager()->registerListener(
        QvApplication::kNewNetworkApplicationAddedEvent, [&](EventData const&) { ++announcements; });
    // The count runs on through both rounds: two announcements in the first network and three more
    // in the second make five.
    for (int const expected : {2, 5}) {
        Qv::QvSmartPtr<QvExtension> const network(addNetwork().getProxy());
        receive({"b"});
        receive({"late"});
        receive({"b"});
        // In the first network it is about to announce itself; the second time it has done so.
        receive({"slow", 1, "", false});
        receive({"slow"});
        // The name differs in each round, "new 2" and then "new 5", so the process is unknown both
        // times.
        std::string const newcomer = "new " + std::to_string(expected); // will announce itself
        receive({newcomer, 1, "", false});
        receive({newcomer});
        runFor(0.5);
        EXPECT_EQ(announcements, expected);
        m_application->remove(network.get());
    }
}

/// The network drops events for a process that does not answer for long, alive notices as well.
TEST_F(ProcessMonitorTest, WhenANoticeIsMissingTwoProcessesTellEachOtherEverythingOnce)
{
    Network& network = addNetwork();
    EventId const meetAgain = EventManagerInternal::createInternalEventId("Application: Meet Again");
    int announcements = 0;
    auto const announced = m_application->getApplicationContext().getEventManager()->registerListener(
        QvApplication::kNewNetworkApplicationAddedEvent, [&](EventData const&) { ++announcements; });
    // Plays one notice, gives the module two updates to answer and returns the announcements made
    // since the last call, so each expectation below stands for itself.
    auto const hear = [&](std::uint32_t noticeNumber, bool receivesEvents = true, char const* host = "b") {
        receive({.host = host, .receivesEvents = receivesEvents, .noticeNumber = noticeNumber});
        runFor(0.5);
        return std::exchange(announcements, 0);
    };
    EXPECT_EQ(hear(7), 1) << "This process announces itself.";
    // Ten times as long as a process may be silent before it counts as gone. Still, notice 8
    // follows 7 directly, so nothing was lost and nothing is told again.
    runFor(30);
    EXPECT_EQ(hear(8), 0) << "One of the two has hung, but missed nothing.";
    // Notices 9 to 11 are missing, but the process does not receive events at the moment. The
    // answer has to wait for notice 13, which says that it does.
    EXPECT_EQ(hear(12, false), 0);
    EXPECT_EQ(network.take(meetAgain).size(), 0u);
    EXPECT_EQ(hear(13), 1);
    EXPECT_EQ(hear(14), 0);
    EXPECT_EQ(network.take(meetAgain).size(), 1u);

    QvProcessID const self = QvProcessID::currentProcessID();
    // The event names its sender, then the process it is meant for, and ends with 19, so that
    // notice 20 follows without a gap. The announcement after it is due to this event alone.
    EventManagerInternal::sendEventLocallyImmediately(
        meetAgain, EventData() << "b" << 7 << self.getHostName() << self.getProcessID() << 19u);
    EXPECT_EQ(hear(20), 1) << "The other one has noticed it first.";
    hear(2, true, "has just started");
    // This covers the time since the last take() too, so the event from the other process was not
    // answered with one of the same kind, which could go back and forth for ever.
    EXPECT_EQ(network.take(meetAgain).size(), 0u);
    // A first notice with the number 2 passes for a fresh start, while a 9 means that earlier ones
    // never arrived.
    hear(9, true, "has started during the outage");
    EXPECT_EQ(network.take(meetAgain).size(), 1u);
}

TEST_F(ProcessMonitorTest, AProcessThatWasStartedAgainCountsAnew)
{
    monitor().setApplicationCount(3);
    receive({"b", 2});
    receive({"b again", 2}); // knows this process and itself: the first one is no more
    EXPECT_FALSE(monitor().areAllApplicationsReady());
    // All three expected places are filled, but "b again" still knows only two processes. Its next
    // notice decides, although the first "b" never got beyond two and no time has passed in which
    // it could fall silent.
    receive({"c", 3});
    EXPECT_FALSE(monitor().areAllApplicationsReady());
    receive({"b again", 3});
    EXPECT_TRUE(monitor().areAllApplicationsReady());
}

/// A process alone is ready, until its host says that there are more.
TEST_F(ProcessMonitorTest, ListenersAreToldOnceAndNotTooEarly)
{
    ReadyListener listener;
    monitor().registerListener(&listener);
    // This has to come before the first update, which would otherwise tell the listener that a
    // process alone is ready.
    monitor().setApplicationCount(2);
    runFor(0.5);
    EXPECT_EQ(listener.calls, 0);
    ReadyListener late;
    // Registers a listener from within a call to another, so the module must bear a change of its
    // listeners while it tells them. The new one still gets its call.
    listener.reaction = [&] { monitor().registerListener(&late); };
    receive({"b", 2});
    runFor(0.5);
    EXPECT_EQ(listener.calls, 1);
    EXPECT_EQ(late.calls, 1);
}

TEST_F(ProcessMonitorTest, AListenerStaysWhileItIsToldThoughAnotherThreadTakesItOut)
{
    ReadyListener listener;
    // The other thread unregisters the listener in the middle of its call and has to wait for the
    // end of it. If it did not, an owner could destroy a listener that is still running.
    EndDuringCall end([&] { monitor().unregisterListener(&listener); });
    listener.reaction = [&] { end(); };
    monitor().registerListener(&listener);
    runFor(0.5);
    EXPECT_TRUE(end.hasWaited());
}

TEST_F(ProcessMonitorTest, AProcessIsAliveUntilItIsSilentForThreeSeconds)
{
    monitor().setApplicationCount(2);
    receive({"b", 2});
    EXPECT_THAT(m_list->hosts, ElementsAre("b", "self"));
    // Eleven updates bring the silence to 2.75 seconds, and the one after them to exactly 3, when
    // the process is dropped.
    runFor(2.75);
    EXPECT_THAT(m_list->hosts, ElementsAre("b", "self"));
    int const reports = m_list->reports;
    runFor(0.25);
    EXPECT_THAT(m_list->hosts, ElementsAre("self"));
    // The loss of a process is reported once, and it does not take back that all were ready.
    EXPECT_EQ(m_list->reports, reports + 1);
    EXPECT_TRUE(monitor().areAllApplicationsReady());
    EXPECT_FALSE(monitor().isDataStoreNode());
}

TEST_F(ProcessMonitorTest, AnExtensionThatFailsKeepsNoOtherFromHearing)
{
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    auto const& second = *new ProcessList(extension.get());
    m_application->add(extension.get());
    // The list of the fixture joined the application before the second one, and it throws on each
    // report from here on.
    m_list->fails = true;
    receive({"b", 2});
    EXPECT_THAT(second.hosts, ElementsAre("b", "self"));
}

TEST_F(ProcessMonitorTest, AProcessThatWasNotExpectedIsAliveAllTheSame)
{
    monitor().setApplicationCount(2);
    receive({"b", 1});
    receive({"c", 1, "/data"});
    // Three processes are there where two were expected, but the number alone does not count: each
    // peer says that it knows only itself.
    EXPECT_FALSE(monitor().areAllApplicationsReady());
    EXPECT_THAT(m_list->hosts, ElementsAre("b", "c", "self"));
    EXPECT_EQ(monitor().getDataStoreNode(), "c:7");
}

TEST_F(ProcessMonitorTest, AMasterWithADataStoreIsTheNode)
{
    // An exclamation mark sorts before letters and digits, so this process would come first if the
    // order of names decided. The master becomes the node all the same once it has a path.
    receive({"!first", 2, "/data"});
    EXPECT_FALSE(monitor().isDataStoreNode());
    m_application->setDataStorePath(testing::TempDir());
    EXPECT_TRUE(monitor().isDataStoreNode());
    receive({"!first", 2, "/data"});
    EXPECT_TRUE(monitor().isDataStoreNode());
}

TEST_F(ProcessMonitorTest, ASlaveWithADataStoreIsTheNodeWhenNoOtherComesBefore)
{
    std::string const self = QvProcessID::currentProcessID().toString();
    m_application->setCommunicationModel(eCommunicationModel::kSlave);
    m_application->setDataStorePath(testing::TempDir());
    Peer const master{"master", 2, "/data", true, true};
    // The cases build on each other, so their order matters. A slave names no node until it has
    // heard from the master. As the master has no store at first, the first name in order wins:
    // this process before "~last", then "!first" before this process. Once the master offers a
    // store it wins, and "!first" cannot take over again.
    struct
    {
        Peer heard;
        std::string node;
    } const cases[] = {
        {{"~last", 2, "/data"}, ""}, // The master may have one.
        {{"master", 2, "", true, true}, self},
        {{"!first", 2, "/data"}, "!first:7"},
        {master, "master:7"},
        {{"!first", 2, "/data"}, "master:7"},
    };
    for (auto const& [heard, node] : cases) {
        receive(heard);
        EXPECT_EQ(monitor().getDataStoreNode(), node) << heard.host;
        EXPECT_EQ(monitor().isDataStoreNode(), node.empty() || node == self) << heard.host;
    }
    // The master is now silent for longer than the three seconds a process is given, but it keeps
    // its role; another slave in its place could lead to two stores.
    runFor(4);
    receive({"!first", 2, "/data"});
    EXPECT_EQ(monitor().getDataStoreNode(), "master:7") << "The master is busy.";
}

TEST_F(ProcessMonitorTest, SlavesChooseANodeWhenNoMasterComes)
{
    m_application->setCommunicationModel(eCommunicationModel::kSlave);
    receive({"b", 2, "/data"});
    EXPECT_EQ(monitor().getDataStoreNode(), "");
    // Long enough to stop waiting for a master. The choice is then made with the next notice.
    // Unlike a master, a slave that falls silent loses the role, as "c" shows below.
    runFor(4);
    receive({"b", 2, "/data"});
    EXPECT_EQ(monitor().getDataStoreNode(), "b:7");
    runFor(4);
    receive({"c", 2, "/data"});
    EXPECT_EQ(monitor().getDataStoreNode(), "c:7") << "The former node has gone.";
}

TEST_F(ProcessMonitorTest, TellsTheOthersHowItRunsEveryTwoSeconds)
{
    Network& network = addNetwork();
    runFor(2.5);
    auto notices = network.takeNotices();
    ASSERT_EQ(notices.size(), 1u);
    EXPECT_TRUE(notices[0].isCurrentProcess());
    EXPECT_EQ(notices[0].getKnownProcessesCount(), 1u);
    EXPECT_FALSE(notices[0].isReceivingEvents());
    EXPECT_FALSE(notices[0].isDataChannelAlive());

    // This time is compared with the real clock, not with the manual one, so it has to lie ahead
    // in real seconds.
    network.channel.mLastReceiveTime = std::time(nullptr) + 60; // not yet silent, however slow the machine is
    m_application->setFrame(m_application->getFrame() + 5);     // the master sends no frames after it
    runFor(2.25);
    notices = network.takeNotices();
    ASSERT_EQ(notices.size(), 1u);
    EXPECT_TRUE(notices[0].isReceivingEvents());
    // A jump by five frames passes over the four in between. It is the only jump, so the maximum
    // equals the total.
    EXPECT_EQ(notices[0].getSkippedFramesMeasurements().getTotal(), 4);
    EXPECT_EQ(notices[0].getSkippedFramesMeasurements().getMaximum(), 4);
    EXPECT_EQ(notices[0].getRepeatedFramesMeasurements().getTotal(), 8);
}

/// The very first notice is lost where processes take a moment to find each other.
TEST_F(ProcessMonitorTest, TellsTheOthersWhoItIsAsSoonAsItHearsOfThem)
{
    Network& network = addNetwork();
    receive({"b"});
    // The second process brings no further notice. The one that was sent went out when "b" was
    // heard, so it counts two processes, this one and "b", and not "c".
    receive({"c"});
    auto const notices = network.takeNotices();
    ASSERT_EQ(notices.size(), 1u);
    EXPECT_TRUE(notices[0].isCurrentProcess());
    EXPECT_EQ(notices[0].getKnownProcessesCount(), 2u);
}

TEST_F(ProcessMonitorTest, MakesTheEventChannelAnewWhileItHearsOfNobody)
{
    monitor().setApplicationCount(2);
    Network& network = addNetwork();
    // One more process is expected and none is heard. The channel is made anew somewhere between 9
    // and 12 seconds.
    runFor(9);
    EXPECT_EQ(network.recreated, 0);
    runFor(3);
    EXPECT_EQ(network.recreated, 1);
    receive({"b", 2});
    // A single notice is enough to end this: twelve more seconds pass without a new channel,
    // though "b" has long been silent.
    runFor(12);
    EXPECT_EQ(network.recreated, 1);
}
