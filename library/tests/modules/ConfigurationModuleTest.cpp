/*
 * Runs a ConfigurationModule in one process and plays the other processes for it. The fixture
 * picks the module and the process monitor out of the application's internals, sets the number of
 * processes, feeds in reports with report() and reads from an in-memory network what was sent. As
 * long as it is not a slave, the module holds back the change to simulating until the other
 * processes report the same active configurations. As a slave it sends its own status and follows
 * the restored states that it receives.
 */
#include "modules/ConfigurationModule.h"

#include "../events/InMemoryNetwork.h"
#include "ConfiguredApplication.h"
#include "QvPlatform/Clock.h"
#include "QvPlatform/Process.h"
#include "application/ApplicationObject.h"
#include "events/EventManagerInternal.h"
#include "monitoring/SystemProcessesMonitor.h"

#include <string>
#include <vector>

using QvSim::eApplicationMode;
using QvSim::EventData;

namespace {

// These names have to match those of the module's events, or takeSent() finds nothing and the
// events sent by the tests are not heard.
QvSim::EventId const kRequest =
    QvSim::EventManagerInternal::createInternalEventId("ConfigurationModule: Synchronization Request");
QvSim::EventId const kStatus =
    QvSim::EventManagerInternal::createInternalEventId("ConfigurationModule: Synchronization Status");
QvSim::EventId const kRestored =
    QvSim::EventManagerInternal::createInternalEventId("ConfigurationModule: Restored Configurations");

/// One process of a simulation. The test sends the events of the other processes.
class ConfigurationModuleTest : public ConfiguredApplication
{
protected:
    ConfigurationModuleTest()
    {
        for (auto const& module : m_application->getInternals()) {
            QvSim::QvExtension* const extension = module.getExtension();
            if (auto* const monitor = QvSim::implementationAs<QvSim::SystemProcessesMonitor>(extension)) {
                m_monitor = monitor;
            }
            if (auto* const own = QvSim::implementationAs<QvContent::ConfigurationModule>(extension)) {
                m_module = own;
            }
        }
    }

    // The count includes this process: with 3, two others have to report, and with 1 nobody has
    // to. The entries themselves are left at their defaults.
    void setProcessCount(std::size_t count)
    {
        m_monitor->onProcessesAliveChanged(std::vector<QvSim::Monitoring::QvProcessInfo>(count));
    }

    // The order of the fields matters in both directions: report() feeds this layout to the
    // module, and the slave's own payload is compared with it. The flag activate is what was
    // requested, activated what has been reached.
    static void appendRecord(EventData& data, QvSim::QvContentID const& id, bool activate, bool activated)
    {
        auto const [first, second] = id.getRuntimeIDAsWords();
        data << first << second << activate << activated;
    }

    /// Receives a slave's status of the configuration, after that of a configuration that is unknown here.
    void report(char const* process, bool activate, bool activated)
    {
        EventData data;
        // The count has to equal the number of records appended below.
        data << std::uint64_t(2) << process;
        appendRecord(data, QvSim::QvContentID::createUnique(), true, true);
        appendRecord(data, m_night.extension->getContentID(), activate, activated);
        m_module->_processSynchronizationEvents(data);
    }

    bool canChange()
    {
        // The change from editing to simulating is the one that waits for the other processes.
        return m_module->canApplicationModeChange(eApplicationMode::kEditing, eApplicationMode::kSimulating);
    }

    /// The payloads that have left for the other processes since the last call.
    std::vector<EventData> takeSent(QvSim::EventId id)
    {
        // The update lets pending events go out first. The batches are then taken as a whole, so
        // events with other ids are lost to later calls, too.
        m_application->update();
        std::vector<EventData> sent;
        for (auto const& batch : std::exchange(m_network.channel().batches, {})) {
            for (QvSim::QvSimEvent const& event : batch) {
                if (event.ID() == id.getValue()) {
                    sent.emplace_back(event.constData());
                }
            }
        }
        return sent;
    }

    /// Or the monitor would look for the other processes itself, and not find them.
    QvPlatform::ManualClock const m_stoppedClock;
    InMemoryNetwork m_network;
    QvSim::SystemProcessesMonitor* m_monitor = nullptr;
    QvContent::ConfigurationModule* m_module = nullptr;
    Configuration m_night = makeConfiguration("Night");
};

} // namespace

TEST_F(ConfigurationModuleTest, TheModeChangesWhenAllProcessesHaveTheSameActive)
{
    EXPECT_EQ(takeSent(kRequest).size(), 1u);
    // Another update alone does not repeat the request.
    EXPECT_EQ(takeSent(kRequest).size(), 0u);
    setProcessCount(1);
    EXPECT_TRUE(canChange());
    setProcessCount(3);
    EXPECT_FALSE(canChange());
    report("visual1:1", false, false);
    EXPECT_FALSE(canChange());
    report("visual2:1", false, false);
    EXPECT_TRUE(canChange());

    m_night->getActivateField() = true;
    // The reports so far speak of an inactive configuration, so the agreement ends with the
    // request itself, even before an update.
    EXPECT_FALSE(canChange());
    m_application->update();
    EXPECT_FALSE(canChange());
    report("visual1:1", true, true);
    // This process knows of the request but has not carried it out, which is not enough for the
    // change.
    report("visual2:1", true, false);
    EXPECT_FALSE(canChange());
    report("visual2:1", true, true);
    EXPECT_TRUE(canChange());
}

TEST_F(ConfigurationModuleTest, ARequestOutsideEditingModeHoldsNoModeBack)
{
    m_application->update();
    setProcessCount(2);
    report("visual:1", false, false);
    // The processes agree at first, so the open request below is all that could hold a mode back.
    ASSERT_TRUE(canChange());
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    activate(m_night); // This request has to wait, and the slaves are not told of it.
    EXPECT_TRUE(m_module->canApplicationModeChange(eApplicationMode::kSimulating, eApplicationMode::kEditing));
    EXPECT_TRUE(m_module->canApplicationModeChange(eApplicationMode::kSimulating, eApplicationMode::kPlayback));
}

TEST_F(ConfigurationModuleTest, AProcessThatIsGoneStopsNoModeChange)
{
    setProcessCount(3);
    report("visual1:1", false, false);
    report("visual2:1", false, false);
    // Empties the network, so that the request counted below can only come from the change in the
    // number of processes.
    takeSent(kRequest);
    setProcessCount(2);
    // The earlier reports no longer count once a process is gone. The module asks again, and the
    // change waits until the remaining process has answered.
    EXPECT_FALSE(canChange());
    EXPECT_EQ(takeSent(kRequest).size(), 1u);
    EXPECT_FALSE(canChange());
    report("visual2:1", false, false);
    EXPECT_TRUE(canChange());
}

TEST_F(ConfigurationModuleTest, ASlaveTellsWhatIsActiveHere)
{
    setProcessCount(2);
    m_application->getApplicationObject()->m_communicationModel = QvSim::eCommunicationModel::kSlave;
    takeSent(kStatus);
    // A slave holds the change back for nobody, although there are two processes and no report has
    // come in.
    EXPECT_TRUE(canChange());
    EXPECT_EQ(takeSent(kStatus).size(), 0u);
    m_night->getActivateField() = true;

    // One record for Night, both requested and active. The payloads are compared as a whole, so
    // the 64-bit type of the count matters as well.
    EventData expected;
    expected << std::uint64_t(1) << QvSim::Process::getHostNameProcessID();
    appendRecord(expected, m_night.extension->getContentID(), true, true);
    auto const sent = takeSent(kStatus);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].data(), expected.data());

    // A request is answered even if nothing has changed since the last status, and the step before
    // a mode change sends the status again.
    m_application->getApplicationContext().getEventManager()->sendEvent(kRequest, EventData());
    EXPECT_EQ(takeSent(kStatus).size(), 1u);
    m_module->doPreApplicationModeChangeAction(eApplicationMode::kEditing, eApplicationMode::kSimulating);
    EXPECT_EQ(takeSent(kStatus).size(), 1u);
}

/// A state that the master restores may show an object again that was hidden: the slaves hear of it later.
TEST_F(ConfigurationModuleTest, ASlaveFollowsWhatWasRestoredAlsoWhenTheConfigurationComesLater)
{
    m_application->update();
    m_application->getApplicationObject()->m_communicationModel = QvSim::eCommunicationModel::kSlave;
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    // Day is not in the application yet, so its id in the event below cannot be found when the
    // event arrives.
    Configuration const day = makeUnusedConfiguration("Day");
    EventData restored;
    for (Configuration const& configuration : {m_night, day}) {
        auto const [first, second] = configuration.extension->getContentID().getRuntimeIDAsWords();
        // Unlike a status, this payload starts with no count and has a single flag for each
        // configuration.
        restored << first << second << true;
    }
    m_application->getApplicationContext().getEventManager()->sendEvent(kRestored, restored);
    m_application->update();
    // Night is switched on although the mode is simulating, where a user's request would have to
    // wait.
    EXPECT_TRUE(m_night.isActivated());
    // The module must have kept the restored state of Day, since the event is not sent again.
    m_application->add(day);
    m_application->update();
    EXPECT_TRUE(day.isActivated());
}
