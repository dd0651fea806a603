#include "application/ApplicationModeManager.h"

#include "QvPlatform/Clock.h"
#include "TestApplication.h"
#include "events/EventManagerInternal.h"
#include "monitoring/SystemProcessesMonitor.h"

#include <gtest/gtest.h>

#include <string>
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
        for (std::string const& host : hosts) {
            QvSim::EventData data = QvProcessInfo().toEventData();
            QvSim::EventData named;
            named << host;
            named._insertData(data.data().data() + 4, data.data().size() - 4);
            processes.push_back(QvProcessInfo::fromEventData(named));
        }
        m_monitor->onProcessesAliveChanged(processes);
    }

    void reportAs(char const* event)
    {
        m_application->getApplicationContext().getEventManager()->sendEvent(
            QvSim::EventManagerInternal::createInternalEventId(event), QvSim::EventData());
    }

    eApplicationMode modeAfter(int frames)
    {
        for (int i = 0; i < frames; ++i) {
            m_application->update();
        }
        return m_application->getApplicationMode();
    }

    /// Or the monitor would look for the other process itself, and not find it.
    QvPlatform::ManualClock const m_stoppedClock;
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

TEST_F(ApplicationModeManagerTest, ARequestStartsOverOnceAProcessIsGone)
{
    m_application->setApplicationMode(eApplicationMode::kEditing);
    modeAfter(10);
    m_application->setApplicationMode(eApplicationMode::kPlayback); // dropped: a change is on its way
    EXPECT_EQ(modeAfter(10), eApplicationMode::kSimulating);
    setAlive({"a"});
    EXPECT_EQ(modeAfter(10), eApplicationMode::kSimulating);
    m_application->setApplicationMode(eApplicationMode::kPlayback);
    EXPECT_EQ(modeAfter(10), eApplicationMode::kPlayback);
}

TEST_F(ApplicationModeManagerTest, AProcessThatJoinsMeanwhileTakesPart)
{
    setAlive({"a"});
    m_application->setApplicationMode(eApplicationMode::kEditing);
    EXPECT_EQ(modeAfter(4), eApplicationMode::kSimulating); // about to report that all have agreed
    auto const answer = [this](char const* request, char const* report) {
        return m_application->getApplicationContext().getEventManager()->registerListener(
            QvSim::EventManagerInternal::createInternalEventId(request),
            [this, report](QvSim::EventData const&) { reportAs(report); });
    };
    auto const preparing = answer(kPrepare, kPrepared);
    auto const agreeing = answer(kStart, kCompleted);
    setAlive({"a", "b"});
    EXPECT_EQ(modeAfter(10), eApplicationMode::kEditing);
}

TEST_F(ApplicationModeManagerTest, AMasterThatWasASlaveMeanwhileLeadsNewChanges)
{
    setAlive({"a"});
    m_application->setApplicationMode(eApplicationMode::kEditing);
    modeAfter(2);
    m_application->setCommunicationModel(QvSim::eCommunicationModel::kSlave);
    modeAfter(1); // misses its own report
    m_application->setCommunicationModel(QvSim::eCommunicationModel::kMaster);
    EXPECT_EQ(modeAfter(10), eApplicationMode::kSimulating);
    m_application->setApplicationMode(eApplicationMode::kPlayback);
    EXPECT_EQ(modeAfter(10), eApplicationMode::kPlayback);
}
