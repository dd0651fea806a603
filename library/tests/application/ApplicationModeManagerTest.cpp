/*
 * Takes changes of the application mode through two phases and checks when the new mode comes in.
 * The master announces a change with kPrepare and waits for kPrepared, then sends kStart and waits
 * for kCompleted before the mode changes. The fixture plays a second process: setAlive says who
 * takes part, reportAs sends that process's reports, and modeAfter lets frames pass. One test runs
 * through short sequences of such steps; the others pick single cases such as late reports, lost
 * processes and a change of role.
 */
#include "application/ApplicationModeManager.h"

#include "QvPlatform/Clock.h"
#include "TestApplication.h"
#include "events/EventManagerInternal.h"
#include "monitoring/SystemProcessesMonitor.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <utility>
#include <vector>

using QvSim::eApplicationMode;
using QvSim::Monitoring::QvProcessInfo;

namespace {

/// The master of a simulation of two processes; the test speaks for the other one.
class ApplicationModeManagerTest : public testing::Test
{
protected:
    ApplicationModeManagerTest()
    {
        for (auto const& module : m_application->getInternals()) {
            if (auto* const monitor = QvSim::implementationAs<QvSim::SystemProcessesMonitor>(module.getExtension())) {
                m_monitor = monitor;
            }
        }
        setAlive({"a", "b"});
    }

    void setAlive(std::vector<std::string> const& hosts)
    {
        std::vector<QvProcessInfo> processes;
        // The info is built by way of its event data: the host is written first, then the bytes of
        // a default info from the fifth on. That data must have at least four bytes, or the
        // unsigned subtraction wraps.
        for (std::string const& host : hosts) {
            QvSim::EventData data = QvProcessInfo().toEventData();
            QvSim::EventData named;
            named << host;
            named._insertData(data.data().data() + 4, data.data().size() - 4);
            processes.push_back(QvProcessInfo::fromEventData(named));
        }
        // The list stands for everyone alive, so leaving out "b" means that this process is gone.
        m_monitor->onProcessesAliveChanged(processes);
    }

    // Sends through the application's own event manager, as if the report had come from the other
    // process. An empty change is enough where a test reports by hand.
    void reportAs(char const* event, QvSim::EventData const& change = {})
    {
        m_application->getApplicationContext().getEventManager()->sendEvent(
            QvSim::EventManagerInternal::createInternalEventId(event), change);
    }

    // Ten frames are enough for a process that is alone, so a mode that has not come by then is
    // waiting for somebody.
    eApplicationMode modeAfter(int frames)
    {
        for (int i = 0; i < frames; ++i) {
            m_application->update();
        }
        return m_application->getApplicationMode();
    }

    /// Or the monitor would look for the other process itself, and not find it.
    QvPlatform::ManualClock const m_stoppedClock;
    // Declared after the clock, so it is built once the clock stands still and destroyed before
    // the clock is released.
    TestApplication m_application;
    QvSim::SystemProcessesMonitor* m_monitor = nullptr;
};

constexpr char kPrepare[] = "Simulator: Do Pre-Application Mode Change Action";
constexpr char kPrepared[] = "Simulator: Notify All Actions To Perform Done";
constexpr char kStart[] = "Simulator: Start Application Mode Transition";
constexpr char kCompleted[] = "Simulator: Notify Application Mode Transition Completed";

} // namespace

TEST_F(ApplicationModeManagerTest, WaitsForEveryProcess)
{
    m_application->setApplicationMode(eApplicationMode::kEditing);
    EXPECT_EQ(modeAfter(10), eApplicationMode::kSimulating);
    reportAs(kPrepared);
    EXPECT_EQ(modeAfter(10), eApplicationMode::kSimulating);
    reportAs(kCompleted);
    EXPECT_EQ(modeAfter(1), eApplicationMode::kEditing);
}

TEST_F(ApplicationModeManagerTest, LateReportsCountForNothing)
{
    // Two processes take part, so two stale reports would complete a phase if they counted.
    reportAs(kCompleted);
    reportAs(kPrepared);
    reportAs(kPrepared);
    modeAfter(1);
    m_application->setApplicationMode(eApplicationMode::kEditing);
    modeAfter(10);
    reportAs(kCompleted); // still in the first phase
    reportAs(kCompleted);
    EXPECT_EQ(modeAfter(10), eApplicationMode::kSimulating);
}

TEST_F(ApplicationModeManagerTest, AChangeStartsOverWithoutAProcessThatIsGone)
{
    m_application->setApplicationMode(eApplicationMode::kEditing);
    modeAfter(10);
    m_application->setApplicationMode(eApplicationMode::kPlayback); // dropped: a change is on its way
    EXPECT_EQ(modeAfter(10), eApplicationMode::kSimulating);
    setAlive({"a"});
    // Without "b" the change starts again and ends in editing mode, the first request. The dropped
    // one does not come back.
    EXPECT_EQ(modeAfter(10), eApplicationMode::kEditing);
}

TEST_F(ApplicationModeManagerTest, EditingModeReplacesAChangeThatIsHeldBack)
{
    // In the second pair the application is in editing mode already, yet the request matters: it
    // has to clear away the held change, or simulating mode would come in once "b" is gone.
    for (auto const& [current, held] : {std::pair(eApplicationMode::kSimulating, eApplicationMode::kPlayback),
             std::pair(eApplicationMode::kEditing, eApplicationMode::kSimulating)}) {
        m_application->_setApplicationMode(current);
        // The former pair left "a" alone. "b" has to be back to hold the next change up.
        setAlive({"a", "b"});
        m_application->setApplicationMode(held);
        modeAfter(10);
        m_application->setApplicationMode(eApplicationMode::kEditing);
        modeAfter(10);
        setAlive({"a"});
        EXPECT_EQ(modeAfter(10), eApplicationMode::kEditing);
    }
}

/// All short sequences of requests, of steps that the other process makes late, and of its restarts.
TEST_F(ApplicationModeManagerTest, NoModeComesWithoutTheOthersNorStaysAwayForGood)
{
    struct Step
    {
        char const* report;
        QvSim::EventData change;
        std::int32_t mode;
    };
    // Reports that the other process still owes. The action answer sends one at a time, so they
    // can arrive many frames late or after another request.
    std::deque<Step> waiting;
    Step prepared{};
    // The mode whose completion the other process reported last, or -1 after a different report or
    // a restart.
    std::int32_t agreed = -1;
    auto const hear = [this](char const* event, std::function<void(QvSim::EventData const&)> const& call) {
        return m_application->getApplicationContext().getEventManager()->registerListener(
            QvSim::EventManagerInternal::createInternalEventId(event), call);
    };
    auto const preparing = hear(kPrepare, [&](QvSim::EventData const& data) {
        std::int32_t mode = -1;
        QvSim::QvUuid change;
        // The event holds the mode first, then the id of the change. Both reports carry the id
        // back, which ties them to this change and not to a later one.
        data >> mode >> change;
        QvSim::EventData report;
        report << change;
        prepared = {kCompleted, report, mode};
        waiting.push_back({kPrepared, report, mode});
    });
    auto const agreeing = hear(kStart, [&](QvSim::EventData const&) { waiting.push_back(prepared); });

    auto const answer = [&] {
        if (!waiting.empty()) {
            // Copied before it is removed, because listeners may add to the queue while the report
            // is sent. The comparison below is one of addresses, which works since the pointer was
            // taken from the same constant.
            auto const [report, change, mode] = waiting.front();
            waiting.pop_front();
            agreed = report == kCompleted ? mode : -1;
            reportAs(report, change);
        }
    };
    int restarts = 0;
    std::function<void()> const actions[] = {
        answer,
        [&] { m_application->setApplicationMode(eApplicationMode::kEditing); },
        [&] { m_application->setApplicationMode(eApplicationMode::kPlayback); },
        [&] {
            // A new name, "b1", then "b2", makes it another process for the monitor. What the
            // former one still owed is gone with it.
            setAlive({"a", "b" + std::to_string(++restarts)});
            waiting.clear();
            agreed = -1;
        },
    };
    auto const run = [&](std::function<void()> const& action) {
        eApplicationMode const former = m_application->getApplicationMode();
        action();
        eApplicationMode const mode = modeAfter(1);
        // Within one frame the mode stays as it was or becomes the one that the other process has
        // reported complete.
        ASSERT_TRUE(mode == former || agreed == static_cast<std::int32_t>(mode));
    };
    auto const settle = [&](eApplicationMode mode) {
        // Finishes what the sequence left behind, since a request made during a change may be
        // dropped. The ten frames after the request are for the new change alone.
        for (int frame = 0; frame < 20; ++frame) {
            run(answer);
        }
        m_application->setApplicationMode(mode);
        for (int frame = 0; frame < 10; ++frame) {
            run(answer);
        }
        ASSERT_EQ(m_application->getApplicationMode(), mode);
    };
    constexpr int kLength = 6;
    // Two bits choose one of four actions, so six steps give 4096 sequences. Number 27, for
    // example, has the lowest pairs 3, 2 and 1: a restart, playback, editing, then three answers.
    for (int sequence = 0; sequence < 1 << (2 * kLength); ++sequence) {
        SCOPED_TRACE(sequence);
        for (int step = 0; step < kLength; ++step) {
            run(actions[(sequence >> (2 * step)) & 3]);
        }
        settle(eApplicationMode::kEditing);
        // Also brings back the mode in which the next sequence has to start.
        settle(eApplicationMode::kSimulating);
        // A failed ASSERT leaves just the lambda it stands in, so the test has to stop itself.
        if (HasFatalFailure()) {
            return;
        }
    }
}

/// It may be new, or have been there with another network and have missed how the change began.
TEST_F(ApplicationModeManagerTest, AProcessThatJoinsMeanwhileTakesPart)
{
    auto const answer = [this](char const* request, char const* report) {
        // The inner function runs long after this call, so it copies the pointer to the report's
        // name instead of referring to the parameter.
        return m_application->getApplicationContext().getEventManager()->registerListener(
            QvSim::EventManagerInternal::createInternalEventId(request),
            [this, report](QvSim::EventData const&) { reportAs(report); });
    };
    for (bool const isNew : {true, false}) {
        SCOPED_TRACE(isNew);
        m_application->_setApplicationMode(eApplicationMode::kSimulating);
        setAlive(isNew ? std::vector<std::string>{"a"} : std::vector<std::string>{"a", "b"});
        m_application->setApplicationMode(eApplicationMode::kEditing);
        EXPECT_EQ(modeAfter(4), eApplicationMode::kSimulating); // when alone, about to report that all have agreed
        // The other process begins to listen after four frames and has missed kPrepare. The change
        // can end only if the master asks again.
        auto const preparing = answer(kPrepare, kPrepared);
        auto const agreeing = answer(kStart, kCompleted);
        if (isNew) {
            setAlive({"a", "b"});
        } else {
            m_application->getApplicationContext().getEventManager()->sendEvent(
                QvSim::QvApplication::kNewNetworkApplicationAddedEvent, QvSim::EventData() << 0u);
        }
        EXPECT_EQ(modeAfter(10), eApplicationMode::kEditing);
    }
}

TEST_F(ApplicationModeManagerTest, AMasterThatWasASlaveMeanwhileLeadsNewChanges)
{
    setAlive({"a"});
    m_application->setApplicationMode(eApplicationMode::kEditing);
    modeAfter(2);
    m_application->setCommunicationModel(QvSim::eCommunicationModel::kSlave);
    modeAfter(1); // misses its own report
    m_application->setCommunicationModel(QvSim::eCommunicationModel::kMaster);
    // The change that was cut short is dropped and not resumed. It must not linger as a change
    // under way either, or the request for playback would be refused.
    EXPECT_EQ(modeAfter(10), eApplicationMode::kSimulating);
    m_application->setApplicationMode(eApplicationMode::kPlayback);
    EXPECT_EQ(modeAfter(10), eApplicationMode::kPlayback);
}
