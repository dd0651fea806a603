/*
 * Checks how an application with a network becomes master or slave, and what the two roles
 * exchange in a frame. A fake network writes its calls into a string of the fixture, and take()
 * reads and empties that string, so a check sees just what has happened since the last one. The
 * kinematic channel stores the last frame sent and gives out a waiting frame once; tests of a
 * slave therefore supply a new frame before an update that is to receive one. Switches such as
 * refuses or hasExternalTime have to be set before the extension is added, because the application
 * asks the network while adding it.
 */
#include "../events/InMemoryNetwork.h"
#include "TestApplication.h"
#include "application/ApplicationObject.h"
#include "application/ISlaveDataListener.h"
#include "application/QvSimulatorModule.h"
#include "distribution/QvExternalTimeSync.h"
#include "distribution/QvSharedKinematic.h"
#include "distribution/SlaveData.h"
#include "events/EventManager.h"

#include <gtest/gtest.h>

#include <optional>
#include <stdexcept>
#include <string>

using QvSim::eApplicationMode;
using QvSim::eCommunicationModel;
using QvSim::SlaveData;

namespace {

/// Keeps the last frame sent and hands out the next one to receive.
class OneFrameKinematic : public QvSim::QvSharedKinematic
{
public:
    SlaveData* getSlaveDataBuffer() override { return nullptr; }

    // Copies the frame, so that a test can look at it after the update has ended.
    void sendSlaveData(SlaveData* frame) override { sent = *frame; }

    // Gives the waiting frame out once. Without one it returns false and leaves the caller's frame
    // as it was, which is how a slave meets an update in which nothing arrived.
    bool receiveSlaveData(SlaveData* frame) override
    {
        if (!incoming) {
            return false;
        }
        *frame = *incoming;
        incoming.reset();
        return true;
    }

    // The time asked for is ignored: the waiting frame counts as the right one for any time.
    bool receiveSlaveDataAt(SlaveData* frame, double) override { return receiveSlaveData(frame); }

    std::int64_t getLastReceiveTime() override { return 0; }

    std::int64_t getLastSendTime() override { return 0; }

    std::optional<SlaveData> sent;
    std::optional<SlaveData> incoming;
};

/// Notes what the application does with it.
class TestNetwork : public InMemoryNetworkConfiguration
{
public:
    TestNetwork(QvSim::QvExtension* proxy, std::string& calls)
        : InMemoryNetworkConfiguration(proxy)
        , m_calls(calls)
    {
    }

    // The call is noted before the exception, so a failed start is visible in the string as well.
    bool initialize() override
    {
        m_calls += "initialize ";
        if (fails) {
            throw std::runtime_error("no network");
        }
        return true;
    }

    void disableNetwork() override { m_calls += "disableNetwork "; }

    bool enableKinematicChannel(int const& role) override
    {
        // The number is part of the expected text: the tests find 1 when the application is a
        // slave and 0 when it is a master.
        m_calls += "enable" + std::to_string(role) + " ";
        // A refusal returns false and leaves the channel closed, so that a later request for the
        // event channel fails the test.
        isEnabled = !refuses;
        return isEnabled;
    }

    QvSim::QvTimeSyncInterface* createTimeSync() override
    {
        // By default there is no external clock, and the time is left to the application.
        return hasExternalTime ? new QvSim::QvExternalTimeSync : nullptr;
    }

    void disableKinematicChannel() override
    {
        m_calls += "disable ";
        isEnabled = false;
    }

    QvSim::QvSharedEventChannel* getEventChannel() override
    {
        // Turns a request at the wrong time into a test failure: the application may ask for the
        // event channel only between a successful enable and the next disable.
        EXPECT_TRUE(isEnabled);
        return &channel;
    }

    QvSim::QvSharedKinematic* getKinematicChannel() override { return &kinematic; }

    OneFrameKinematic kinematic;
    bool fails = false;
    bool refuses = false;
    bool isEnabled = false;
    bool hasExternalTime = false;

private:
    std::string& m_calls;
};

class PlainModule : public QvSim::ISimulatorModule
{
public:
    using ISimulatorModule::ISimulatorModule;
};

class NetworkRoleTest : public testing::Test
{
protected:
    // The application already exists here, since members are made before the body of the
    // constructor runs.
    NetworkRoleTest() { QvSim::QvEventDispatcher::preUpdate(); }

    // Hands the extension back through the parameter, because the caller needs it to add and
    // remove the network, and returns the network itself for its switches and channels.
    TestNetwork& makeNetwork(Qv::QvSmartPtr<QvSim::QvExtension>& extension)
    {
        extension = new QvSim::QvExtension;
        return *new TestNetwork(extension.get(), m_calls);
    }

    // The creation key has to be set before the module is inserted, as the application chooses its
    // role from the type of the module on insertion. Each module gets a VSync output, though just
    // the test of the graphics module uses it.
    QvSim::QvSmartInterface<QvSim::ISimulatorModule> addModule(char const* type)
    {
        Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(100, 100, 100));
        new PlainModule(node.get(), 0);
        node->_setCreationKey({QvSim::QvUuid(type), "", "Module", ""});
        node->addOutput("VSync", QvData::Types::kBooleanType, QvSim::QvExtension::kLastIndex);
        QvSim::QvSmartInterface<QvSim::ISimulatorModule> const module(node);
        m_application->insertModule(module);
        return module;
    }

    // Returns the calls noted so far and leaves an empty string for the next check.
    std::string take() { return std::exchange(m_calls, {}); }

    // Declared before the application and so destroyed after it: a network that the application
    // closes at its end still writes here.
    std::string m_calls;
    TestApplication m_application;
};

// Types for addModule. A module of the first makes a process lead that would otherwise follow, and
// the VSync output of the second reaches the application object.
constexpr char kDynamicsEngine[] = "3a6c7474-6a01-5f06-ac36-c3a0d7cad4bf";
constexpr char kGraphicsModule[] = "bf5b2902-675c-5b1d-b7f7-88d16c78db5a";

} // namespace

// Without a network the application is its own master; with one it follows until it gets the
// engine. A change of role closes the channel before it opens it again in the new role, hence
// "disable enable0 " and later "disable enable1 ". Removing the extension closes the channel and
// then the network.
TEST_F(NetworkRoleTest, TheProcessWithTheDynamicsEngineLeads)
{
    EXPECT_TRUE(m_application->isMaster());
    Qv::QvSmartPtr<QvSim::QvExtension> extension;
    makeNetwork(extension);
    m_application->add(extension.get());
    EXPECT_TRUE(m_application->isSlave());
    EXPECT_EQ(take(), "initialize enable1 ");
    auto const engine = addModule(kDynamicsEngine);
    EXPECT_TRUE(m_application->isMaster());
    EXPECT_EQ(take(), "disable enable0 ");
    m_application->removeModule(engine);
    EXPECT_TRUE(m_application->isSlave());
    EXPECT_EQ(take(), "disable enable1 ");
    m_application->remove(extension.get());
    EXPECT_TRUE(m_application->isMaster());
    EXPECT_EQ(take(), "disable disableNetwork ");
}

// The exception from initialize must not come out of add, and the application has to stay a master
// as if it had no network.
TEST_F(NetworkRoleTest, ANetworkThatFailsIsNone)
{
    Qv::QvSmartPtr<QvSim::QvExtension> extension;
    makeNetwork(extension).fails = true;
    m_application->add(extension.get());
    EXPECT_TRUE(m_application->isMaster());
}

TEST_F(NetworkRoleTest, AnOlderConfigurationLeavesTheCurrentOneAlone)
{
    Qv::QvSmartPtr<QvSim::QvExtension> older;
    Qv::QvSmartPtr<QvSim::QvExtension> current;
    makeNetwork(older);
    TestNetwork& network = makeNetwork(current);
    m_application->add(older.get());
    m_application->add(current.get());
    // Drops the calls made while both were added. The two networks write into the same string, so
    // the next check also proves that the current one is not closed along with the older one.
    take();
    m_application->remove(older.get());
    EXPECT_EQ(take(), "disable disableNetwork ");
    EXPECT_TRUE(m_application->isSlave());
    // One event and one update have to give exactly one batch in the channel of the network that
    // is still there.
    m_application->getApplicationContext().getEventManager()->sendEvent(QvSim::EventId(1), QvSim::EventData());
    m_application->update();
    EXPECT_EQ(network.channel.batches.size(), 1u);
}

TEST_F(NetworkRoleTest, ANetworkThatHasLeftIsAskedForNothing)
{
    Qv::QvSmartPtr<QvSim::QvExtension> older;
    Qv::QvSmartPtr<QvSim::QvExtension> current;
    TestNetwork const& network = makeNetwork(older);
    // The second network refuses to open its channel, so the first one stays in use although it is
    // older. Once that is removed neither channel is open, and the last update would fail in
    // getEventChannel if it asked for one.
    makeNetwork(current).refuses = true;
    m_application->add(older.get());
    m_application->add(current.get());
    m_application->update(); // The older one still carries the events.
    m_application->remove(older.get());
    EXPECT_FALSE(network.isEnabled);
    m_application->update();
}

/// "Stop all", for instance, as the last thing that a host does.
TEST_F(NetworkRoleTest, EventsForTheOthersLeaveBeforeTheApplicationEnds)
{
    Qv::QvSmartPtr<QvSim::QvExtension> extension;
    TestNetwork& network = makeNetwork(extension);
    m_application->add(extension.get());
    m_application->update();
    // Removes what the first frame sent, so that the batch counted below can only come from the
    // end of the application.
    network.channel.batches.clear();
    m_application->sendExitApplicationRequest(QvSim::QvApplication::kExitRemote);
    // No update follows the request, so the end itself has to send the waiting event. The test
    // still holds the extension, which is why the channel can be read afterwards.
    m_application = nullptr;
    ASSERT_EQ(network.channel.batches.size(), 1u);
    EXPECT_EQ(network.channel.batches[0].back().ID(), QvSim::QvApplication::kStopApplicationEvent.getValue());
}

// Follows three updates of a slave: one without a frame, one with a valid frame and one with an
// unknown mode. The slave has to take over mode, pause, frame number and time from the valid one,
// and must not send a frame itself.
TEST_F(NetworkRoleTest, ASlaveFollowsTheMastersFrame)
{
    struct FrameListener : PlainModule, QvSim::ISlaveDataListener
    {
        explicit FrameListener(QvSim::QvSimulatorModule* proxy)
            : PlainModule(proxy, 0)
        {
        }

        void onSlaveData(SlaveData& frame) override { sequences.push_back(frame.mSequence); }

        std::vector<std::uint64_t> sequences;
    };

    Qv::QvSmartPtr<QvSim::QvExtension> extension;
    TestNetwork& network = makeNetwork(extension);
    m_application->setCommunicationModel(eCommunicationModel::kSlave);
    m_application->add(extension.get());
    Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(100, 100, 100));
    auto& listener = *new FrameListener(node.get());
    m_application->insertModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(node));

    m_application->update(); // nothing arrived
    EXPECT_EQ(m_application->getApplicationMode(), eApplicationMode::kSimulating);
    SlaveData frame;
    frame.mApplicationMode = 1;
    frame.mPaused = true;
    frame.mFrame = 7;
    frame.mSimulationTime = 0.5f;
    frame.mSequence = 42;
    network.kinematic.incoming = frame;
    m_application->update();
    EXPECT_EQ(m_application->getApplicationMode(), eApplicationMode::kEditing);
    EXPECT_TRUE(m_application->isPaused());
    EXPECT_EQ(m_application->getFrame(), 7u);
    // Compared exactly, because 0.5 has the same value as a float and as a double.
    EXPECT_EQ(m_application->getSimulationTime(), 0.5);

    // No mode has this number, so the slave keeps kEditing. The frame still reaches the listener,
    // which is why 42 appears twice; the update without a frame adds nothing.
    frame.mApplicationMode = 77;
    network.kinematic.incoming = frame;
    m_application->update();
    EXPECT_EQ(m_application->getApplicationMode(), eApplicationMode::kEditing);
    EXPECT_EQ(listener.sequences, (std::vector<std::uint64_t>{42, 42}));
    EXPECT_FALSE(network.kinematic.sent);
}

/// After a month a float tells the time in steps of a quarter of a second.
TEST_F(NetworkRoleTest, TheTimeOfASlaveFlowsAlsoAfterAMonth)
{
    // One stretch of the master's run. Stretches follow one another in the same application, so
    // each starts with the time and the frame number that the one before it left, unless it jumps.
    struct Step
    {
        char const* what;
        int frames;
        /// How far the master is ahead in the next frame that the slave gets: 0 in a pause.
        int advance = 1;
        double hertz = 60;
        /// The master goes on from there, as after a key frame.
        double jump = 0;
    };
    // That is 2,592,000 s, between 2^21 and 2^22, where neighbouring floats lie 0.25 apart. At 60
    // Hz about 15 frames in a row carry the same time. Two months exceed 2^22, and the step there
    // is 0.5.
    constexpr double kMonth = 30 * 86400;
    Step const steps[] = {
        {"joins", 60, 1, 60, kMonth + 0.1},
        {"goes on", 100},
        {"is paused", 10, 0},
        {"goes on after the pause", 100},
        {"skips frames", 50, 3},
        {"is faster", 100, 1, 100},
        {"is slower", 100, 1, 25},
        {"goes back a little", 100, 1, 60, kMonth + 1},
        {"starts anew", 100, 1, 60, 1},
        {"is in the second month", 100, 1, 60, 2 * kMonth},
    };
    Qv::QvSmartPtr<QvSim::QvExtension> extension;
    TestNetwork& network = makeNetwork(extension);
    m_application->setCommunicationModel(eCommunicationModel::kSlave);
    m_application->add(extension.get());
    SlaveData frame;
    // The first stretch brings the number to 10 below the highest, so the 11th frame of the second
    // stretch is number 0.
    frame.mFrame = 0xFFFFFFFF - 70; // The number starts again at 0 on the way.
    double time = 0;
    for (Step const& step : steps) {
        SCOPED_TRACE(step.what);
        m_application->setSimulationFrameRate(step.hertz);
        // The time by which the master moves on between two frames that arrive: 3 / 60 = 0.05 s
        // when frames are skipped, 0 in a pause.
        double const period = step.advance / step.hertz;
        time = step.jump > 0 ? step.jump : time;
        double former = m_application->getSimulationTime();
        for (int i = 0; i < step.frames; ++i) {
            time += period;
            frame.mFrame += step.advance;
            frame.mSimulationTime = static_cast<float>(time);
            network.kinematic.incoming = frame;
            m_application->update();
            double const now = m_application->getSimulationTime();
            // A quarter of a second is the largest rounding error of the float in the second
            // month, half of its step of 0.5.
            EXPECT_NEAR(now, time, 0.25);
            // Once the float has taken its next value, the slave knows the time exactly.
            if (step.jump == 0 || i * period > 0.5) {
                // This limit is far finer than the steps of the float, so a slave that just copied
                // the time from the frame would fail. After a jump the check starts once half a
                // second has passed, about 30 frames at 60 Hz.
                EXPECT_NEAR(now - former, period, 1e-6) << i;
            }
            former = now;
        }
    }
}

TEST_F(NetworkRoleTest, TheMastersFrameTellsWhatItsSlavesFollow)
{
    Qv::QvSmartPtr<QvSim::QvExtension> extension;
    TestNetwork& network = makeNetwork(extension);
    m_application->setCommunicationModel(eCommunicationModel::kMaster);
    m_application->add(extension.get());
    m_application->setFrame(7);
    m_application->setSimulationTime(0.5);
    m_application->_setApplicationMode(eApplicationMode::kEditing);
    // The pause takes effect at the start of the update, before the time moves, so the frame sent
    // still has number 7 and time 0.5.
    m_application->pause(true);
    m_application->update();
    ASSERT_TRUE(network.kinematic.sent);
    SlaveData const& frame = *network.kinematic.sent;
    EXPECT_EQ(frame.mApplicationMode, 1u);
    EXPECT_TRUE(frame.mPaused);
    EXPECT_EQ(frame.mFrame, 7u);
    EXPECT_EQ(frame.mSimulationTime, 0.5f);
}

TEST_F(NetworkRoleTest, AnExternalClockSetsTheTime)
{
    Qv::QvSmartPtr<QvSim::QvExtension> extension;
    TestNetwork& network = makeNetwork(extension);
    // Set before the extension is added, so that the clock is there when the application asks for
    // it.
    network.hasExternalTime = true;
    m_application->setCommunicationModel(eCommunicationModel::kMaster);
    m_application->add(extension.get());
    m_application->setSimulationTime(5.0);
    m_application->update();
    m_application->update();
    // Frames and sequence are still counted, but the time stays at 5.0. The application's own
    // clock would have added the length of two frames.
    EXPECT_EQ(m_application->getFrame(), 2u);
    EXPECT_EQ(m_application->getSimulationTime(), 5.0);
    ASSERT_TRUE(network.kinematic.sent);
    EXPECT_EQ(network.kinematic.sent->mSequence, 2u);
    EXPECT_EQ(network.kinematic.sent->mTimestamp, 5.0f);
}

TEST_F(NetworkRoleTest, TheGraphicsModuleTellsWhoWaitsForTheScreen)
{
    auto const graphics = addModule(kGraphicsModule);
    auto const& isSynchronized = m_application->getApplicationObject()->m_syncDoneByGraphicsModule;
    EXPECT_FALSE(isSynchronized.getValue());
    graphics.getExtension()->getOutput("VSync").setValue(true);
    EXPECT_TRUE(isSynchronized.getValue());
    // The output was last true, so removing the module has to reset the flag. Otherwise the
    // application would go on believing that the screen holds its frames.
    m_application->removeModule(graphics);
    EXPECT_FALSE(isSynchronized.getValue());
}
