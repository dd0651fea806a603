/*
 * Asks an ApplicationContext what it answers when parts of an application are absent: with no
 * data, with data but no services, and with just a queue for functions. Values fall back to
 * defaults, and missing services log messages. Functions passed to executeLater run at once unless
 * a manager is there to queue them. Tests that expect messages hold a RecordedLog during the calls
 * and compare the texts in order. The last test reads from a second thread while a real
 * application changes its name.
 */
#include "application/ApplicationContext.h"

#include "QvPlatform/QvThread.h"
#include "RecordedLog.h"
#include "TestApplication.h"
#include "application/ExecuteLaterManager.h"
#include "application/RemoteAccessManager.h"
#include "application/RenderingService.h"
#include "application/SimulatorMonitor.h"
#include "events/EventManager.h"
#include "extensions/ISimulatorModule.h"
#include "modules/KeyFrameList.h"
#include "monitoring/KinematicRecorder.h"
#include "monitoring/UnitSystem.h"
#include "stations/RoleSeatManager.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using QvSim::ApplicationContext;
using QvSim::eApplicationMode;

namespace {

std::vector<std::string> textsOf(RecordedLog const& log)
{
    std::vector<std::string> texts;
    for (auto const& message : log.messages()) {
        texts.push_back(message.text);
    }
    return texts;
}

} // namespace

TEST(ApplicationContext, DetachedItAnswersDefaults)
{
    ApplicationContext const context;
    EXPECT_FALSE(context.isInApplication());
    EXPECT_EQ(context.getSimulationFrameRate(), 60.0);
    // The time step is the reciprocal of the default rate, about 0.0167.
    EXPECT_EQ(context.getSimulationTimeStep(), 1.0 / 60.0);
    EXPECT_EQ(context.getFrame(), 0u);
    EXPECT_EQ(context.getApplicationMode(), eApplicationMode::kEditing);
    EXPECT_EQ(context.getSyncMode(), QvSim::eSynchronizationMode::kSyncOff);
    EXPECT_FALSE(context.isPaused());
    EXPECT_FALSE(context.isSimulationRunning());
    EXPECT_FALSE(context.isProcessingUpdate());
    // With no application, the thread that asks counts as the simulation thread.
    EXPECT_EQ(context.getSimulationThreadID(), Qv::QvThreadGetID());
    EXPECT_EQ(context.getNodeName(), "");
    EXPECT_EQ(context.getProfiler(), nullptr);
    EXPECT_EQ(context.getData(), nullptr);
}

TEST(ApplicationContext, TheSimulationRunsInSimulatingModeOnly)
{
    auto const data = std::make_shared<QvSim::ApplicationContextData>();
    // The context shares this data, so the writes in the loop show through it although the context
    // itself is const.
    ApplicationContext const context(data);
    for (auto const mode : {eApplicationMode::kSimulating, eApplicationMode::kEditing, eApplicationMode::kPlayback}) {
        data->m_applicationMode = mode;
        data->m_paused = false;
        // Three modes, paused or not, make six cases, and one of them is true: simulating and not
        // paused.
        EXPECT_EQ(context.isSimulationRunning(), mode == eApplicationMode::kSimulating);
        data->m_paused = true;
        EXPECT_FALSE(context.isSimulationRunning());
    }
}

TEST(ApplicationContext, MissingServicesLogAndDoNothing)
{
    // There is data, but no service has been set in it. The getters still return something that
    // can be called, as the calls below do without a test for null.
    ApplicationContext const context(std::make_shared<QvSim::ApplicationContextData>());
    QvSim::EventId const id = QvSim::EventManager::createEventId("Missing");
    RecordedLog const log;

    // Held to the end of the test, so a listener that could not be registered must also go away
    // without trouble.
    QvSim::EventListener const listener = context.getEventManager()->registerListener(id, [](auto const&) {});
    EXPECT_FALSE(context.getEventManager()->sendEvent(id, QvSim::EventData()));

    auto* const keyFrames = context.getKeyFrameManager();
    EXPECT_FALSE(keyFrames->setGlobalPath("/frames"));
    EXPECT_FALSE(keyFrames->createKeyFrameList("list", false));
    keyFrames->removeKeyFramesList("list");
    EXPECT_EQ(keyFrames->getGlobalPath(), "");

    context.getKinematicRecorder()->play();
    EXPECT_EQ(context.getKinematicRecorder()->getStatus().real1, 1.0);
    context.getSimulatorMonitor()->setApplicationCount(2);
    EXPECT_FALSE(context.getSimulatorMonitor()->isMaster());
    EXPECT_TRUE(context.getRoleSeatManager()->getRoles().empty());
    context.getRemoteAccessManager()->enableServer(true);
    // The answer is 0.0 and not the 5.0 that was passed in, so a caller cannot take it for an
    // unconverted value.
    EXPECT_EQ(context.getUnitSystem()->convertToPreferred(5.0, Qv::QvPhysicalDimension::kLength, {}), 0.0);
    EXPECT_EQ(context.getRenderingService()->overrideDefaultTypefaceName("Sans"), "");

    // Fourteen calls give eleven messages, in the order of the calls; isMaster, for one, answers
    // silently. The texts must match to the last character, and some end with a line break while
    // others do not.
    EXPECT_EQ(textsOf(log),
        (std::vector<std::string>{
            "EventManager: the event manager is not in the application, a listener for 'User Event: Missing' cannot be "
            "registered.\n",
            "EventManager: the event manager is not in the application, the event 'User Event: Missing' cannot be "
            "sent.\n",
            "KeyFrameManager: the key frame manager is not in the application. The path cannot be set to '/frames'.\n",
            "KeyFrameManager: the key frame manager is not in the application. It cannot create KeyFrameList object "
            "'list'.\n",
            "KeyFrameManager: the key frame manager is not in the application.\n",
            "KinematicRecorder: the Kinematic Recorder is not in the application.\n",
            "SimulatorMonitor: Cannot set the application count when not in application.",
            "RoleSeat: Roles and Seats are not in the application.\n",
            "RemoteAccessManager: there is no application to connect.",
            "UnitSystem is not in the application.",
            "RenderingService is not in the application.",
        }));
}

TEST(ApplicationContext, WithoutAnApplicationFunctionsRunAtOnce)
{
    RecordedLog const log;
    int calls = 0;
    ApplicationContext const context;
    context.executeLater([&] { ++calls; });
    EXPECT_EQ(calls, 1);
    // Exceptions stop inside executeLater. A std::exception is logged with its what(), anything
    // else, such as the int, with a general message. An empty function belongs to the first kind:
    // calling it throws std::bad_function_call, whose text is up to the standard library.
    context.executeLater([] { throw std::runtime_error("boom"); });
    context.executeLater([] { throw 1; });
    context.executeLater({});
    EXPECT_EQ(textsOf(log),
        (std::vector<std::string>{"ApplicationContext: Exception thrown when executing a function: boom.\n",
            "ApplicationContext: Unhandled exception thrown when executing a function.\n",
            "ApplicationContext: Exception thrown when executing a function: bad_function_call.\n"}));
}

TEST(ExecuteLaterManager, RunsWhatWasQueuedAndLeavesTheRestForTheNextTime)
{
    RecordedLog const log(Qv::eLogWarn);
    auto const manager = QvSim::ExecuteLaterManager::create();
    auto const data = std::make_shared<QvSim::ApplicationContextData>();
    // The context finds the queue through its data, so functions now wait instead of running at
    // once.
    data->m_executeLaterManager = manager.get();
    ApplicationContext const context(data);

    std::string calls;
    context.executeLater([&] {
        calls += 'a';
        // Queued while the queue is being run, so it has to wait for the next run. Otherwise a
        // function that queues itself again could keep a run from ending.
        context.executeLater([&] { calls += 'A'; });
    });
    // This one and the empty one stand between 'a' and 'b' to show that a failure does not keep
    // later functions from running.
    context.executeLater([] { throw std::runtime_error("boom"); });
    context.executeLater({});
    context.executeLater([&] { calls += 'b'; });
    EXPECT_EQ(calls, "");
    manager->executeFunctionsInPreModuleSequence();
    EXPECT_EQ(calls, "ab");
    // Both sequences draw on the same queue: 'A' was queued during the first and runs in the
    // second. The repeated call adds nothing, since a function leaves the queue once it has run.
    manager->executeFunctionsInPostModuleSequence();
    manager->executeFunctionsInPostModuleSequence();
    EXPECT_EQ(calls, "abA");
    EXPECT_EQ(textsOf(log),
        (std::vector<std::string>{"ApplicationContext: Exception thrown when executing a delayed function: boom.\n",
            "ApplicationContext: Exception thrown when executing a delayed function: bad_function_call.\n"}));
}

TEST(ApplicationContext, AnyThreadMayReadTheNameOfTheNodeWhileItChanges)
{
    // The names differ in length and in letter, so a read that mixes them equals neither. Both are
    // too long for the buffer that common std::string implementations keep inside the object.
    std::string const names[] = {std::string(40, 'a'), std::string(200, 'b')};
    TestApplication application;
    // Must come before the reader starts, or its first read could find a name that is neither of
    // the two.
    application->_setNodeName(names[0]);
    std::atomic<bool> isOver = false;
    // The context is copied into the thread, but the names and the flag are used by reference, so
    // the thread has to be joined before they go out of scope.
    std::thread reader([&, context = application->getApplicationContext()] {
        while (!isOver) {
            std::string const name = context.getNodeName();
            EXPECT_TRUE(name == names[0] || name == names[1]);
        }
    });
    for (int i = 0; i < 5000; ++i) {
        application->_setNodeName(names[i % 2]);
    }
    // The flag comes before join, which would otherwise wait for a loop that does not end.
    isOver = true;
    reader.join();
}
