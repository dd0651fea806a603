/*
 * Tests the life of an application from its creation through its frames to its end, including
 * hooks that throw or change the application and calls from other threads. The fixture holds an
 * application and makes modules whose behaviour a test supplies as a function; a call to update()
 * then runs one frame. Requests such as pause or a mode change take effect during a later update,
 * so the tests count updates to see when. The later tests drop the last handle, within a hook or
 * on another thread, and check that functions, events and content are still dealt with. The
 * fixture's handle may be filled again with a new application once the old one has ended.
 */
#include "application/QvApplication.h"

#include "QvPlatform/Log.h"
#include "QvPlatform/QvTimer.h"
#include "TestApplication.h"
#include "application/ApplicationObject.h"
#include "application/ISlaveDataListener.h"
#include "application/QvSimulatorModule.h"
#include "application/RemoteAccessManager.h"
#include "events/EventManager.h"
#include "events/QvEventDispatcher.h"
#include "events/QvRuntimeError.h"
#include "events/QvSimEvent.h"
#include "extensions/IApplicationExtension.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IApplicationListener.h"
#include "extensions/IApplicationSequence.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/RegisterType.h"
#include "extensions/TypeUuids.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cmath>
#include <functional>
#include <future>
#include <limits>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

using QvSim::eApplicationMode;
using QvSim::QvApplication;
using QvSim::QvExtension;
using QvSim::QvSmartInterface;

namespace {

// A module whose hooks call functions that a test can set or replace between frames. An empty
// function is skipped, since calling it would throw.
class TestModule : public QvSim::ISimulatorModule
{
public:
    explicit TestModule(QvSim::QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
    {
    }

    void onUpdate(eApplicationMode) override
    {
        if (update) {
            update();
        }
    }

    void onApplicationModeChange(eApplicationMode previous, eApplicationMode next) override
    {
        if (modeChange) {
            modeChange(previous, next);
        }
    }

    std::function<void()> update;
    std::function<void(eApplicationMode, eApplicationMode)> modeChange;
};

// Collects the reports for comparison. The application gets its plain address, so a test has to
// unregister it before it goes out of scope.
struct ErrorListener : QvSim::IApplicationListener
{
    void onError(std::string const& text) override { texts.push_back(text); }

    std::vector<std::string> texts;
};

class ApplicationTest : public testing::Test
{
protected:
    // Calls the handler of the event directly, so the mode holds at once and no update is needed.
    // The false says that the setting does not come from a master.
    void setSyncMode(QvSim::eSynchronizationMode mode)
    {
        QvSim::EventData data;
        data << static_cast<int>(mode) << false;
        m_application->_onSetSyncMode(data);
    }

    // The event waits for the next update, in contrast to the direct call in setSyncMode.
    void send(QvSim::EventId event, QvSim::EventData const& data)
    {
        m_application->getApplicationContext().getEventManager()->sendEvent(event, data);
    }

    // Sets the function before the module is inserted, so the module is complete when it meets the
    // application. Returns the handle needed to remove it.
    QvSmartInterface<QvSim::ISimulatorModule> addModule(std::function<void()> update = {})
    {
        Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(100, 100, 100));
        m_module = new TestModule(node.get());
        m_module->update = std::move(update);
        QvSmartInterface<QvSim::ISimulatorModule> const handle(node);
        m_application->insertModule(handle);
        return handle;
    }

    TestApplication m_application;
    // The module made last. A test that needs an earlier one has to keep its pointer before it
    // calls addModule again.
    TestModule* m_module = nullptr;
};

} // namespace

TEST_F(ApplicationTest, StartsWithItsOwnModulesAndNothingElse)
{
    EXPECT_EQ(m_application->getModuleCount(), 0u);
    EXPECT_EQ(m_application->getExtensionCount(), 0u);
    ASSERT_GE(m_application->getInternals().size(), 2u);
    EXPECT_EQ(m_application->getInternals()[0]->getName(), "Application Module");
    EXPECT_EQ(m_application->getInternals()[1]->getName(), "Connection Module");
    EXPECT_EQ(m_application->getApplicationMode(), eApplicationMode::kSimulating);
    EXPECT_EQ(m_application->getSimulationFrameRate(), 60.0);
    EXPECT_TRUE(m_application->isMaster());
    EXPECT_TRUE(m_application->getApplicationContext().isInApplication());
    // With nothing inserted even index 0 is out of range, and the answer is an empty handle or a
    // null pointer.
    EXPECT_FALSE(m_application->getModule(0));
    EXPECT_EQ(m_application->getExtension(0), nullptr);
}

TEST_F(ApplicationTest, AFrameMovesTheTimeUnlessItIsPaused)
{
    EXPECT_TRUE(m_application->update());
    EXPECT_EQ(m_application->getFrame(), 1u);
    EXPECT_DOUBLE_EQ(m_application->getSimulationTime(), 1.0 / 60.0);
    // The first frame has no frame before it to measure from, so its cycle time is 0.
    EXPECT_EQ(m_application->getApplicationContext().getCycleTime(), 0.0);

    m_application->pause(true);
    m_application->update(); // pauses at its start
    EXPECT_TRUE(m_application->isPaused());
    EXPECT_EQ(m_application->getFrame(), 1u);

    std::vector<bool> paused;
    // A step runs one frame and then pauses again: the first update is not paused and makes frame
    // 2, the other two stay there.
    m_application->stepOnce();
    for (int i = 0; i < 3; ++i) {
        m_application->update();
        paused.push_back(m_application->isPaused());
    }
    EXPECT_EQ(paused, (std::vector<bool>{false, true, true}));
    EXPECT_EQ(m_application->getFrame(), 2u);
}

// Plays pairs of commands to a paused application and counts the frames in five updates. "step
// resume" runs in all five, "resume step" runs one frame and pauses, "step pause" runs none, and
// "step step" runs two, so steps add up unless a later command replaces them.
TEST_F(ApplicationTest, OfSeveralCommandsInAFrameTheLastOneCountsAndEachStepIsAFrame)
{
    struct Case
    {
        std::string commands;
        std::uint32_t frames;
        bool isPaused;
    };
    for (Case const& test : {Case{"step resume", 5, false}, Case{"resume step", 1, true}, Case{"step pause", 0, true},
             Case{"step step", 2, true}}) {
        SCOPED_TRACE(test.commands);
        m_application->pause(true);
        // Carries the pause out before the frames are counted, so that each case starts from rest
        // whatever the case before left.
        m_application->update();
        std::uint32_t const start = m_application->getFrame();
        std::istringstream commands(test.commands);
        for (std::string command; commands >> command;) {
            if (command == "step") {
                m_application->stepOnce();
            } else {
                m_application->pause(command == "pause");
            }
        }
        for (int i = 0; i < 5; ++i) {
            m_application->update();
        }
        EXPECT_EQ(m_application->getFrame() - start, test.frames);
        EXPECT_EQ(m_application->isPaused(), test.isPaused);
    }
}

TEST_F(ApplicationTest, AStopEndsTheRun)
{
    int frames = 0;
    addModule([&] {
        if (++frames == 3) {
            // The request comes from another thread while the frame is under way, and the frame
            // waits for that thread. A request that waited for the end of the frame would
            // therefore hang here.
            std::thread([&] { m_application->sendExitApplicationRequest(QvApplication::kExitLocal); }).join();
        }
    });
    EXPECT_EQ(m_application->run(), 0);
    // The run ends with the frame in which the request was made; a fourth frame does not begin.
    EXPECT_EQ(frames, 3);
    EXPECT_FALSE(m_application->update()); // for good
}

TEST_F(ApplicationTest, OnlyRequestsForThisProcessStopIt)
{
    // Two updates follow, so that a stop which took effect one frame late would show as well.
    m_application->sendExitApplicationRequest(QvApplication::kExitRemote);
    EXPECT_TRUE(m_application->update());
    EXPECT_TRUE(m_application->update());
    m_application->sendExitApplicationRequest(QvApplication::kExitAll);
    EXPECT_FALSE(m_application->update());
}

// The module throws whenever it is shown a frame, so every update here fails in the same place.
// The run has to go on, the listener has to get the text of the exception, and a later stop must
// still be obeyed.
TEST_F(ApplicationTest, AnExceptionEndsTheFrameButNeitherTheRunNorAStop)
{
    struct Breaking : QvSim::ISimulatorModule, QvSim::ISlaveDataListener
    {
        explicit Breaking(QvSim::QvSimulatorModule* proxy)
            : ISimulatorModule(proxy, 0)
        {
        }

        void onSlaveData(QvSim::SlaveData&) override { throw std::runtime_error("boom"); }
    };

    Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(100, 100, 100));
    new Breaking(node.get());
    m_application->insertModule(QvSmartInterface<QvSim::ISimulatorModule>(node));

    ErrorListener listener;
    m_application->registerListener(&listener);
    EXPECT_TRUE(m_application->update());
    // The mark has to be taken back although the exception cut the frame short.
    EXPECT_FALSE(m_application->getApplicationContext().isProcessingUpdate());
    EXPECT_EQ(listener.texts, std::vector<std::string>{"Stopping simulation because of exception: boom\n"});
    m_application->sendExitApplicationRequest(QvApplication::kExitAll);
    EXPECT_FALSE(m_application->update());
    m_application->unregisterListener(&listener);
}

// Values that are not above zero, and NaN, become 0.0001, and infinity becomes the largest finite
// double. A rate of 0 would give a frame of endless length and an infinite rate one of no length.
TEST_F(ApplicationTest, TheFrameRateIsAlwaysOneThatTimeCanMoveWith)
{
    struct Case
    {
        double requested;
        double result;
    };

    for (Case const& test : {Case{30, 30}, Case{0, 0.0001}, Case{std::nan(""), 0.0001}, Case{-5, 0.0001},
             Case{std::numeric_limits<double>::infinity(), std::numeric_limits<double>::max()}, Case{50, 50}}) {
        QvSim::EventData data;
        data << test.requested;
        send(QvApplication::kRequestChangeFrameRateEvent, data);
        m_application->update();
        EXPECT_EQ(m_application->getSimulationFrameRate(), test.result) << test.requested;
        // The context has to show the corrected rate, not the one requested.
        EXPECT_EQ(m_application->getApplicationContext().getSimulationFrameRate(), test.result) << test.requested;
    }
}

// Measures that software synchronization holds frames back, then which modes and roles wait at
// all. The checks bound sums over several frames, since the length of a single one depends on the
// load of the machine.
TEST_F(ApplicationTest, FramesWaitForTheirTurn)
{
    setSyncMode(QvSim::eSynchronizationMode::kSWSync);
    m_application->setSimulationFrameRate(200);
    // A busy machine may hold this thread up anywhere: single frames may seem shorter than their period.
    Qv::QvTimer const timer;
    m_application->update();
    double const firstEnd = timer.getTime();
    double lastStart = firstEnd;
    double cycles = 0;
    for (int i = 0; i < 5; ++i) {
        lastStart = timer.getTime();
        m_application->update();
        cycles += m_application->getApplicationContext().getCycleTime();
    }
    // Six updates at 200 Hz span at least five periods of 5 ms, so 25 ms must have passed.
    EXPECT_GE(timer.getTime(), 5 * 0.005);
    // The five cycle times together reach at least from the end of the first update to the start
    // of the last, and at most over the whole time measured.
    EXPECT_GE(cycles, lastStart - firstEnd);
    EXPECT_LE(cycles, timer.getTime());
    // Tells whether one frame out of 20 waited. To answer false it has to run all 20.
    auto const isWaiting = [&] {
        // On a busy machine a frame may come too late to wait.
        for (int i = 0; i < 20; ++i) {
            m_application->update();
            if (m_application->getApplicationContext().getWaitTime() > 0) {
                return true;
            }
        }
        return false;
    };
    EXPECT_TRUE(isWaiting());
    setSyncMode(QvSim::eSynchronizationMode::kVSync);
    EXPECT_FALSE(isWaiting());

    // The screen holds the frames of a slave only.
    setSyncMode(QvSim::eSynchronizationMode::kSWAndVSync);
    // A period of 50 ms leaves time to wait even on a slow machine, so a frame without waiting is
    // due to the mode and not to lateness.
    m_application->setSimulationFrameRate(20);
    // Says that the graphics module already waits for the screen. A master waits on its own all
    // the same; a slave leaves it to the screen.
    m_application->getApplicationObject()->m_syncDoneByGraphicsModule = true;
    EXPECT_TRUE(isWaiting());
    m_application->setCommunicationModel(QvSim::eCommunicationModel::kSlave);
    EXPECT_FALSE(isWaiting());
}

// The second value in the data tells whether a master sent the request. A master ignores such
// requests and a slave takes them, here mode 1, kVSync. The unknown mode 77 changes nothing in
// either role.
TEST_F(ApplicationTest, TheSynchronizationModeOfTheMasterIsForItsSlaves)
{
    QvSim::EventData wrong;
    wrong << 77 << false;
    send(QvApplication::kRequestSetSyncModeEvent, wrong);
    QvSim::EventData fromMaster;
    fromMaster << 1 << true;
    send(QvApplication::kRequestSetSyncModeEvent, fromMaster);
    m_application->update();
    EXPECT_EQ(m_application->getSyncMode(), QvSim::eSynchronizationMode::kSyncOff);

    m_application->setCommunicationModel(QvSim::eCommunicationModel::kSlave);
    send(QvApplication::kRequestSetSyncModeEvent, wrong);
    send(QvApplication::kRequestSetSyncModeEvent, fromMaster);
    m_application->update();
    EXPECT_EQ(m_application->getSyncMode(), QvSim::eSynchronizationMode::kVSync);
}

TEST_F(ApplicationTest, ModulesAndExtensionsHaveTheirOwnDoors)
{
    auto const module = addModule();
    EXPECT_EQ(m_application->getModule(0), module);
    // A module comes and goes through insertModule and removeModule; the doors for extensions
    // refuse it and return false.
    EXPECT_FALSE(m_application->add(module.getExtension()));
    EXPECT_FALSE(m_application->remove(module.getExtension()));

    Qv::QvSmartPtr<QvSim::QvObject> const object(new QvSim::QvObject);
    Qv::QvSmartPtr<QvExtension> const child(new QvExtension);
    object->setName("same");
    object->add(child.get());
    child->setName("same");
    EXPECT_TRUE(m_application->add(object.get()));
    // The child belongs to the object, not directly to the application, so it cannot be removed
    // here.
    EXPECT_FALSE(m_application->remove(child.get()));
    // With false the search stays at the top level and finds just the parent. With true it goes
    // into the children and lists the parent first.
    EXPECT_EQ(m_application->findExtensionsByName("same", false).size(), 1u);
    auto const found = m_application->findExtensionsByName("same", true);
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0], object.get());
    Qv::QvSmartPtr<QvExtension> const second(new QvExtension);
    Qv::QvSmartPtr<QvExtension> const third(new QvExtension);
    m_application->add(second.get());
    m_application->add(third.get());
    EXPECT_TRUE(m_application->remove(object.get()));
    EXPECT_EQ(m_application->getExtensionCount(), 2u);
    // Removing the first one closes the gap and keeps the order of the others.
    EXPECT_EQ(m_application->getExtension(0), second.get());
    EXPECT_EQ(m_application->getExtension(1), third.get());

    m_application->removeModule(module);
    EXPECT_EQ(m_application->getModuleCount(), 0u);
    // The handle keeps the module alive after its removal, but it must no longer point to the
    // application.
    EXPECT_EQ(module->getApplication(), nullptr);
}

// A module changes the lists of the application while the application is updating its modules.
// What is added and removed in the same hook must leave no trace, so just the calling module
// remains after the first frame.
TEST_F(ApplicationTest, WhatAModuleAddsItMayTakeOutAgainInTheSameUpdate)
{
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension), last(new QvExtension);
    Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule);
    new TestModule(node.get());
    QvSmartInterface<QvSim::ISimulatorModule> const guest(node);
    auto const module = addModule([&] {
        EXPECT_TRUE(m_application->add(extension.get()));
        EXPECT_TRUE(m_application->remove(extension.get()));
        m_application->insertModule(guest);
        m_application->removeModule(guest);
    });
    m_application->update();
    EXPECT_EQ(m_application->getExtensionCount(), 0u);
    EXPECT_EQ(m_application->getModuleCount(), 1u);

    // Now the module removes everything, itself included, while its own hook runs. The handle in
    // the test keeps it alive until the hook returns, and the extension added after the clearing
    // has to stay.
    m_module->update = [&] {
        m_application->add(extension.get());
        m_application->insertModule(guest);
        m_application->removeAllExtensions();
        m_application->removeAllModules();
        m_application->add(last.get());
    };
    m_application->update();
    EXPECT_EQ(m_application->getExtensionCount(), 1u);
    EXPECT_EQ(m_application->getExtension(0), last.get());
    EXPECT_EQ(m_application->getModuleCount(), 0u);
}

// The type marks itself as internal by its interface, and that alone has to make add refuse it.
TEST_F(ApplicationTest, NobodyAddsAnInternalModuleByHand)
{
    struct Internal : QvSim::IExtension, QvSim::IApplicationInternal
    {
        explicit Internal(QvExtension* proxy)
            : IExtension(proxy, 0)
        {
        }
    };

    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    new Internal(extension.get());
    EXPECT_FALSE(m_application->add(extension.get()));
}

TEST_F(ApplicationTest, TheCommunicationModelIsFixedByTheFirstModule)
{
    m_application->setCommunicationModel(QvSim::eCommunicationModel::kSlave);
    EXPECT_TRUE(m_application->isSlave());
    addModule();
    // Changing the model after a module is in has to throw and to leave the old model in force.
    EXPECT_THROW(m_application->setCommunicationModel(QvSim::eCommunicationModel::kMaster), QvSim::QvRuntimeError);
    EXPECT_TRUE(m_application->isSlave());
}

// A mode change first announces itself, then asks for consent once a frame until it gets it.
// Without a refusal it takes five frames and the calls "pc"; three refusals cost three more
// frames, 5 + 3 = 8.
TEST_F(ApplicationTest, AModeChangeWaitsForTheConsentOfAll)
{
    struct Sequence : QvSim::IExtension, QvSim::IApplicationSequence
    {
        explicit Sequence(QvExtension* proxy)
            : IExtension(proxy, 0)
            , IApplicationSequence(proxy)
        {
        }

        void doPreApplicationModeChangeAction(eApplicationMode, eApplicationMode) override { calls += 'p'; }

        bool canApplicationModeChange(eApplicationMode, eApplicationMode) override
        {
            calls += 'c';
            // With refusals at 3 the first three questions get false and the fourth gets true; at
            // 0 the first one already gets true.
            return ++asked > refusals;
        }

        std::string calls;
        int asked = 0;
        int refusals = 0;
    };

    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    auto& sequence = *new Sequence(extension.get());
    m_application->add(extension.get());

    // Returns the number of updates until the mode is reached. The limit of 20 ends the loop if
    // the change never comes, and the comparison then fails instead of hanging.
    auto const framesUntil = [&](eApplicationMode mode) {
        EXPECT_TRUE(m_application->setApplicationMode(mode));
        int frames = 0;
        while (m_application->getApplicationMode() != mode && frames < 20) {
            m_application->update();
            ++frames;
        }
        return frames;
    };
    EXPECT_EQ(framesUntil(eApplicationMode::kEditing), 5);
    EXPECT_EQ(sequence.calls, "pc");
    EXPECT_EQ(m_application->getApplicationContext().getApplicationMode(), eApplicationMode::kEditing);
    sequence.asked = 0;
    sequence.refusals = 3;
    EXPECT_EQ(framesUntil(eApplicationMode::kPlayback), 8);
    // The value 3 stands for no mode, so the request is refused at once.
    EXPECT_FALSE(m_application->setApplicationMode(static_cast<eApplicationMode>(3)));
}

// The first module removes the second before its turn, so the second must not be called, and then
// throws. The error is reported once, and the mode change is carried through all the same.
TEST_F(ApplicationTest, AModuleMayLeaveDuringAModeChange)
{
    std::string calls;
    auto const first = addModule();
    // Kept because the next addModule makes m_module point to the second module.
    TestModule* const firstModule = m_module;
    auto const second = addModule();
    m_module->modeChange = [&](auto, auto) { calls += "second"; };
    firstModule->modeChange = [&](eApplicationMode previous, eApplicationMode next) {
        calls += std::to_string(static_cast<int>(previous)) + std::to_string(static_cast<int>(next));
        m_application->removeModule(second);
        throw std::runtime_error("boom");
    };
    ErrorListener listener;
    m_application->registerListener(&listener);
    m_application->_setApplicationMode(eApplicationMode::kEditing);
    // The mode is already kEditing, so this call must not reach the modules: the calls stay at
    // "01", from mode 0 to mode 1.
    m_application->_setApplicationMode(eApplicationMode::kEditing);
    EXPECT_EQ(calls, "01");
    EXPECT_EQ(listener.texts.size(), 1u);
    m_application->unregisterListener(&listener);
}

// A failure inside onError is itself an error to report, which could go on for ever. The count has
// to stop at 2: the original report and one more.
TEST_F(ApplicationTest, AListenerThatFailsOnEveryReportIsToldOnceMore)
{
    struct Failing : QvSim::IApplicationListener
    {
        void onError(std::string const&) override
        {
            ++calls;
            throw std::runtime_error("boom");
        }

        int calls = 0;
    } listener;

    m_application->registerListener(&listener);
    // Registering the same listener again must not make it hear a report twice.
    m_application->registerListener(&listener);
    EXPECT_THROW(Qv::LogError("broken"), QvSim::QvRuntimeError);
    EXPECT_EQ(listener.calls, 2);
    m_application->unregisterListener(&listener);
}

TEST_F(ApplicationTest, ApplicationExtensionsHearOfEachFrame)
{
    struct Guest : QvSim::IExtension, QvSim::IApplicationExtension
    {
        explicit Guest(QvExtension* proxy)
            : IExtension(proxy, 0)
        {
        }

        void onAddToApplication(QvApplication*) override { calls += '+'; }

        void onRemoveFromApplication(QvApplication*) override { calls += '-'; }

        void onPreUpdate() override { calls += '('; }

        void onPostUpdate() override { calls += ')'; }

        std::string calls;
    };

    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    auto& guest = *new Guest(extension.get());
    m_application->add(extension.get());
    EXPECT_TRUE(extension->isActive());
    m_application->update();
    m_application->remove(extension.get());
    m_application->update();
    // Added, one frame with its start and end, removed. The update after the removal adds nothing.
    EXPECT_EQ(guest.calls, "+()-");
}

// Lets nearly every kind of hook throw while it adds or removes modules, extensions or listeners.
// Three updates must still succeed, a change made before a throw has to last, and the others have
// to get their turn.
TEST_F(ApplicationTest, HooksMayThrowAndChangeTheApplication)
{
    struct PauseListener : QvSim::IApplicationListener
    {
        void onSimulationPauseChanged(bool) override
        {
            ++calls;
            pauseChanged();
            throw std::runtime_error("pause");
        }

        std::function<void()> pauseChanged;
        int calls = 0;
    };

    int framesOfOther = 0;
    addModule([&] { ++framesOfOther; });
    std::string calls;
    Qv::QvSmartPtr<QvExtension> const content(new QvExtension);
    auto const leaving = addModule();
    m_module->update = [&] {
        calls += "leaving ";
        addModule([&] {
            calls += "new ";
            // Not a std::exception, so a handler for that type alone would let it through.
            throw 1;
        });
        m_application->add(content.get());
        m_application->removeModule(leaving);
        throw std::runtime_error("update");
    };
    PauseListener first;
    PauseListener second;
    // Changes the list of listeners while it is being gone through: the first leaves for good, and
    // the second leaves and comes back. The second must still be told exactly once.
    first.pauseChanged = [&] {
        m_application->unregisterListener(&first);
        m_application->unregisterListener(&second);
        m_application->registerListener(&second);
    };
    second.pauseChanged = [&] { m_application->unregisterListener(&second); };
    m_application->registerListener(&first);
    m_application->registerListener(&second);

    auto const context = m_application->getApplicationContext();
    // The first function throws, and the one queued after it has to run nevertheless.
    context.executeLater([] { throw std::runtime_error("function"); });
    context.executeLater([&] { calls += "function "; });
    m_application->pause(true);
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(m_application->update());
    }
    // The inserted module does not join the frame that inserts it but the two after it, hence
    // "new" twice. The leaving module runs once, and the pause does not keep the modules from
    // being updated.
    EXPECT_EQ(calls, "function leaving new new ");
    EXPECT_EQ(framesOfOther, 3);
    EXPECT_EQ(first.calls, 1);
    EXPECT_EQ(second.calls, 1);
    // The module that counts frames and the inserted one remain; the leaving one has gone although
    // it threw after its removal.
    EXPECT_EQ(m_application->getModuleCount(), 2u);
    EXPECT_EQ(content->getOwner(), m_application->getApplicationObject()->getObjectProxy());
}

// The listener throws when it is told of its own extension and stays quiet for other content. The
// application's list has to change all the same, both on adding and on removing.
TEST_F(ApplicationTest, ListsItsContentWhateverAListenerThrows)
{
    struct Failing : QvSim::QvContentDispatcher::Listener
    {
        ~Failing() override = default;

        void onExtensionAdded(QvExtension* added) override { fail(added); }

        void onExtensionRemoved(QvExtension* removed) override { fail(removed); }

        void fail(QvExtension const* told) const
        {
            if (told == extension.get()) {
                throw std::runtime_error("listener");
            }
        }

        Qv::QvSmartPtr<QvExtension> extension{new QvExtension};
    };

    Qv::QvSmartPtr<Failing> const listener(new Failing);
    m_application->getContentDispatcher()->registerListener(listener.get());
    auto const& extension = listener->extension;
    m_application->add(extension.get());
    EXPECT_EQ(m_application->getExtensionCount(), 1u);
    m_application->remove(extension.get());
    EXPECT_EQ(m_application->getExtensionCount(), 0u);
}

// Both guests leave within the call that tells them of their arrival. The application must then
// not go on as if they were there: no further hook is called, the lists are empty and the manage
// count of their fields is back at 0.
TEST_F(ApplicationTest, WhatIsAddedMayLeaveFromItsFirstHook)
{
    struct ShyModule : QvSim::ISimulatorModule
    {
        explicit ShyModule(QvSim::QvSimulatorModule* proxy)
            : ISimulatorModule(proxy, 0)
        {
        }

        void onAddToApplication(QvApplication* application) override
        {
            // Leaves through the object of the application and not through removeModule, so this
            // way out has to keep the list of modules correct too.
            application->getApplicationObject()->getObjectProxy()->remove(getProxy());
        }

        void onExtensionAdded(QvExtension*) override { ++calls; }

        void onUpdate(eApplicationMode) override { ++calls; }

        int calls = 0;
    };

    struct ShyExtension : QvSim::IExtension, QvSim::IApplicationExtension
    {
        explicit ShyExtension(QvExtension* proxy)
            : IExtension(proxy, 0)
        {
        }

        void onAddToApplication(QvApplication* application) override { application->remove(getProxy()); }

        void onPreUpdate() override { ++calls; }

        int calls = 0;
    };

    Qv::QvSmartPtr<QvSim::QvSimulatorModule> const module(new QvSim::QvSimulatorModule(100, 100, 100));
    auto const& shyModule = *new ShyModule(module.get());
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    auto const& shyExtension = *new ShyExtension(extension.get());
    m_application->insertModule(QvSmartInterface<QvSim::ISimulatorModule>(module));
    m_application->add(extension.get());
    m_application->update();
    EXPECT_EQ(m_application->getModuleCount(), 0u);
    EXPECT_EQ(m_application->getExtensionCount(), 0u);
    EXPECT_EQ(shyModule.calls, 0);
    EXPECT_EQ(shyExtension.calls, 0);
    EXPECT_EQ(module->getFieldsContainer()->getManageCount(), 0);
    EXPECT_EQ(extension->getFieldsContainer()->getManageCount(), 0);
}

// The extension leaves and returns while the outer add is still under way, so both calls try to
// finish the same arrival. It has to be listed once, get one pre-update per frame and hold a
// manage count of 1.
TEST_F(ApplicationTest, WhatReturnsFromItsFirstHookIsThereOnce)
{
    struct Restless : QvSim::IExtension, QvSim::IApplicationExtension
    {
        explicit Restless(QvExtension* proxy)
            : IExtension(proxy, 0)
        {
        }

        void onAddToApplication(QvApplication* application) override
        {
            // The mark is set before anything moves, because the inner add calls this hook again.
            // Otherwise the calls would nest without end.
            if (!std::exchange(hasMoved, true)) {
                application->remove(getProxy());
                application->add(getProxy());
            }
        }

        void onPreUpdate() override { ++frames; }

        bool hasMoved = false;
        int frames = 0;
    };

    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    auto const& restless = *new Restless(extension.get());
    m_application->add(extension.get());
    m_application->update();
    EXPECT_EQ(restless.frames, 1);
    EXPECT_EQ(m_application->getExtensionCount(), 1u);
    EXPECT_EQ(extension->getFieldsContainer()->getManageCount(), 1);
    m_application->remove(extension.get());
    EXPECT_EQ(extension->getFieldsContainer()->getManageCount(), 0);
}

// One thread sends requests of many kinds and ends the run, while another queues functions before,
// during and after the end of the application. No function may be lost, and the context has to
// stay usable throughout.
TEST_F(ApplicationTest, OtherThreadsSendRequestsUntilAfterItsEnd)
{
    constexpr int kRequests = 200;
    std::atomic<int> functions = 0;
    std::atomic<int> calls = 0;
    std::atomic<bool> hasEnded = false;
    auto const context = m_application->getApplicationContext();
    std::thread requests([&] {
        for (int i = 0; i < kRequests; ++i) {
            m_application->pause(i % 2 == 0);
            m_application->stepOnce();
            m_application->setSyncMode(QvSim::eSynchronizationMode::kSyncOff);
            m_application->setApplicationMode(static_cast<eApplicationMode>(i % 3));
            context.executeLater([&] { ++functions; });
            EXPECT_THROW(Qv::LogError("request %d", i), QvSim::QvRuntimeError);
        }
        // Sent after the 200 functions have been queued, so the run may not end without having
        // called them.
        m_application->sendExitApplicationRequest(QvApplication::kExitAll);
    });
    int queued = 0;
    // Goes on until after the application is gone. Its count is a plain int, since the test reads
    // it only after joining the thread.
    std::thread work([&] {
        for (; !hasEnded; ++queued) {
            context.executeLater([&] { ++calls; });
            EXPECT_GE(context.getSimulationTime(), 0.0);
        }
    });
    EXPECT_EQ(m_application->run(), 0);
    requests.join();
    EXPECT_EQ(functions, kRequests);
    // The last owner may be any thread.
    std::thread([&] { m_application = nullptr; }).join();
    // Set after the application has ended, so the other thread also meets the time after it. Each
    // function queued must then have been called, whether by the application or without it.
    hasEnded = true;
    work.join();
    EXPECT_EQ(calls, queued);
}

/// While it answers one of them, the other one asks again.
TEST_F(ApplicationTest, ItEndsAlthoughOtherThreadsGoOnAsking)
{
    std::atomic<bool> hasEnded = false;
    // Holds a context of its own, because the fixture's handle is emptied while the threads still
    // ask.
    auto const ask = [&, context = m_application->getApplicationContext()] {
        while (!hasEnded) {
            // Shared with the queued function, so that the promise lives until both sides are done
            // with it.
            auto const answer = std::make_shared<std::promise<void>>();
            context.executeLater([answer] {
                // Gives the other thread time to queue its next question, so the queue is hardly
                // ever empty. An end that waited for an empty queue would not come.
                std::this_thread::sleep_for(std::chrono::milliseconds(5));
                answer->set_value();
            });
            // Every question has to be answered, even one asked during or after the end; otherwise
            // the thread would wait for ever and join would hang.
            answer->get_future().wait();
        }
    };
    std::thread one(ask);
    std::thread other(ask);
    for (int i = 0; i < 5; ++i) {
        m_application->update();
    }
    m_application = nullptr;
    hasEnded = true;
    one.join();
    other.join();
}

// Each delivery queues the same event again, so an end that delivered until nothing was left would
// not finish. Afterwards the count must stand still, even when a new application runs a frame.
TEST_F(ApplicationTest, ItEndsWithAListenerThatSendsItsEventAgain)
{
    static QvSim::EventId const tick = QvSim::EventManager::createEventId("ApplicationTest: Tick");
    QvSim::EventManager& events = *m_application->getApplicationContext().getEventManager();
    int ticks = 0;
    auto const sendAgain = [&](QvSim::EventData const&) {
        ++ticks;
        events.sendEvent(tick, {});
    };
    auto const clock = events.registerListener(tick, sendAgain);
    events.sendEvent(tick, {});
    m_application->update();
    m_application = nullptr;
    // Read after the end, which may itself have delivered a last tick or more.
    int const lastTick = ticks;
    // Other threads may still hold the manager, but the listener has ended with the application.
    EXPECT_TRUE(events.sendEvent(tick, {}));
    m_application = QvApplication::create();
    m_application->update();
    EXPECT_EQ(ticks, lastTick);
}

/// Another thread drops the last handle, while the connections may be in use here.
TEST_F(ApplicationTest, WhatWasInItEndsOnItsThread)
{
    Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
    Qv::QvWeakPtr<QvExtension> const weak(extension.get());
    QvSim::QvContentID const id = extension->getContentID();
    m_application->add(extension.get());
    m_application->remove(extension.get());
    std::thread([last = std::move(extension)]() mutable { last = nullptr; }).join();
    // The extension can still be found by its id although no handle of the test is left. The new
    // handle has to keep it through the next update.
    Qv::QvSmartPtr<QvExtension> found(QvSim::QvContentRegistry::getExtension(id));
    m_application->update();
    EXPECT_TRUE(weak.valid());
    std::thread([last = std::move(found)]() mutable { last = nullptr; }).join();
    // Dropping the handle on the other thread must not destroy the extension there; the update
    // below does it here.
    EXPECT_TRUE(weak.valid());
    m_application->update();
    EXPECT_FALSE(weak.valid());
}

/// They wait for no delivery by the thread that made the application.
TEST_F(ApplicationTest, BlockingEventsReachListenersOnWhateverThreadItRunsAndEnds)
{
    static QvSim::EventId const question = QvSim::EventManager::createEventId("ApplicationTest: Question");
    auto const context = m_application->getApplicationContext();
    int heard = 0;
    auto const listener =
        context.getEventManager()->registerListener(question, [&](QvSim::EventData const&) { ++heard; });
    auto const ask = [] {
        QvSim::QvEventDispatcher::sendEventLocallyImmediatelyBlocking(QvSim::QvSimEvent(question.getValue()));
    };
    context.executeLater(ask);
    // This thread waits in join while the other one runs the frame. A blocking event that needed
    // this thread for its delivery would hang.
    std::thread([&] { m_application->update(); }).join();
    context.executeLater(ask);
    std::thread([&] { m_application = nullptr; }).join();
    // One question was asked in the update and one at the end of the application, each on a thread
    // that did not make it.
    EXPECT_EQ(heard, 2);
}

/// They concern the same content. One that waits for another thread holds this thread up for a moment only.
TEST_F(ApplicationTest, AfterItsEndFunctionsAreCalledOneAtATime)
{
    auto const context = m_application->getApplicationContext();
    m_application = nullptr;
    std::atomic<int> underWay = 0;
    auto const call = [&] {
        context.executeLater([&] {
            EXPECT_EQ(++underWay, 1);
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            --underWay;
        });
    };
    std::thread one(call);
    std::thread other(call);
    one.join();
    other.join();
    bool isCalled = false;
    // The outer function waits for a thread that hands over an inner one. Holding the inner one
    // back until the outer ends would block both for good, so it has to go ahead after a while.
    context.executeLater([&] { std::thread([&] { context.executeLater([&] { isCalled = true; }); }).join(); });
    EXPECT_TRUE(isCalled);
}

TEST_F(ApplicationTest, ItMayBeMadeAgain)
{
    auto const context = m_application->getApplicationContext();
    addModule();
    m_application = nullptr;
    // A context outlives its application. It has to say so and give a null profiler instead of a
    // pointer to something that has ended.
    EXPECT_FALSE(context.isInApplication());
    EXPECT_EQ(context.getProfiler(), nullptr);
    m_application = QvApplication::create();
    EXPECT_TRUE(m_application->update());
}

// A module drops the last handle during its own update. The application has to stay alive until
// that frame is over and be gone when the call returns, both for run() and for a single update().
TEST_F(ApplicationTest, ItEndsWithTheFrameInWhichItsLastHandleGoes)
{
    for (bool const runs : {false, true}) {
        auto const context = m_application->getApplicationContext();
        addModule([&] { m_application = nullptr; });
        runs ? m_application->run() : m_application->update();
        EXPECT_FALSE(context.isInApplication());
        // Gives the second round, and the end of the fixture, an application to work with.
        m_application = QvApplication::create();
    }
}

/// Whatever its end brings in leaves a living application as well.
TEST_F(ApplicationTest, ItsEndTakesOutWhatHooksBringIn)
{
    struct Successor : QvSim::ISimulatorModule
    {
        Successor(QvSim::QvSimulatorModule* proxy, std::vector<QvApplication*>& left)
            : ISimulatorModule(proxy, 0)
            , m_left(left)
        {
        }

        void onRemoveFromApplication(QvApplication* application) override
        {
            m_left.push_back(application);
            if (next) {
                application->insertModule(QvSmartInterface<QvSim::ISimulatorModule>(next));
            }
        }

        Qv::QvSmartPtr<QvSim::QvSimulatorModule> next;

    private:
        std::vector<QvApplication*>& m_left;
    };

    std::vector<QvApplication*> left;
    Qv::QvSmartPtr<QvSim::QvSimulatorModule> const first(new QvSim::QvSimulatorModule);
    Qv::QvSmartPtr<QvSim::QvSimulatorModule> const second(new QvSim::QvSimulatorModule);
    new Successor(second.get(), left);
    (new Successor(first.get(), left))->next = second;
    // Serves to insert the module and later as a value to compare with; it is not followed once
    // the handle is empty.
    QvApplication* const application = m_application.get();
    application->insertModule(QvSmartInterface<QvSim::ISimulatorModule>(first));
    m_application = nullptr;
    EXPECT_EQ(left, std::vector({application, application}));
}

TEST_F(ApplicationTest, ASecondOneIsRefusedAndLeavesTheFirstWhole)
{
    // The refusal is expected, so the log is silenced for it and set back before the last check,
    // which needs errors to be handled again.
    Qv::LogSetLevel(Qv::eLogOff);
    EXPECT_THROW(QvApplication::create(), QvSim::QvRuntimeError);
    Qv::LogSetLevel(Qv::eLogError);
    EXPECT_TRUE(m_application->update());
    // The failed attempt must not have taken away the first application's hold on the log: an
    // error still has to throw.
    EXPECT_THROW(Qv::LogError("still hooked"), QvSim::QvRuntimeError);
}

TEST(ApplicationPlugins, AServiceThatFailsToStartIsAbsent)
{
    // Takes the place of the service under the key of the real type. Its constructor logs an
    // error, which throws while an application listens to the log, so the service cannot be made.
    struct RemoteAccess : QvSim::IExtension, QvSim::IApplicationInternal
    {
        explicit RemoteAccess(QvExtension* proxy)
            : IExtension(proxy, 0)
        {
            Qv::LogError("The port is taken.\n");
        }
    };
    QvSim::QvFactoryKey const key{
        QvSim::QvUuid(QvSim::TypeUuids::kRemoteAccessModule), "Application", "Remote Access Module", ""};
    // Registered before the application is made, so that it is found at the start. The inner
    // parentheses keep the comma of the template arguments from splitting the argument of the
    // macro.
    ASSERT_TRUE((QvSim::registerType<QvExtension, RemoteAccess>(key)));
    {
        TestApplication application;
        application->update();
        // The manager can still be asked and answers that no server is running.
        EXPECT_FALSE(application->getApplicationContext().getRemoteAccessManager()->isServerRunning());
    }
    // The application has ended with the block above, so nothing uses the type any more, and later
    // tests do not meet it.
    QvSim::QvExtensionFactory::unregisterType(key);
}
