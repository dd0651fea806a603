// The order of everything that a frame does.
#include "../events/InMemoryNetwork.h"
#include "Qv/QvConnection.h"
#include "Qv/QvSimQueuedConnection.h"
#include "QvData/Field.h"
#include "TestApplication.h"
#include "application/ISlaveDataListener.h"
#include "application/QvSimulatorModule.h"
#include "distribution/QvSharedKinematic.h"
#include "events/EventManager.h"
#include "extensions/IAnimation.h"
#include "extensions/IApplicationExtension.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

using QvSim::eApplicationMode;
using QvSim::EventData;

namespace {

using Note = std::function<void(std::string const&)>;

// The test and the sending channel both ask for the id by this name, so both calls have to yield
// the same value, or "events sent" would not be noted.
QvSim::EventId testEvent()
{
    return QvSim::EventManager::createEventId("FrameOrderTest");
}

// Passes the same note function to both of its channels, so that what leaves for other processes
// appears in one list with the hooks. The event channel is public because the test puts incoming
// events into it.
class NotingNetwork : public InMemoryNetworkConfiguration
{
public:
    NotingNetwork(QvSim::QvExtension* proxy, Note const& note)
        : InMemoryNetworkConfiguration(proxy)
        , events(note)
        , m_kinematic(note)
    {
    }

    QvSim::QvSharedEventChannel* getEventChannel() override { return &events; }

    QvSim::QvSharedKinematic* getKinematicChannel() override { return &m_kinematic; }

private:
    struct Events : InMemoryEventChannel
    {
        explicit Events(Note const& note)
            : m_note(note)
        {
        }

        /// The system sends events of its own in the first frames, fewer when other tests ran before.
        void sendEventsImplementation(std::vector<QvSim::QvSimEvent> const& events) override
        {
            // A batch is noted once, however many test events it holds, and a batch without one is
            // not noted.
            if (std::ranges::any_of(events, [](auto const& event) { return event.ID() == testEvent().getValue(); })) {
                m_note("events sent");
            }
        }

        Note m_note;
    };

    struct Kinematic : QvSim::QvSharedKinematic
    {
        explicit Kinematic(Note const& note)
            : m_note(note)
        {
        }

        QvSim::SlaveData* getSlaveDataBuffer() override { return nullptr; }

        void sendSlaveData(QvSim::SlaveData*) override { m_note("frame sent"); }

        bool receiveSlaveData(QvSim::SlaveData*) override { return false; }

        bool receiveSlaveDataAt(QvSim::SlaveData*, double) override { return false; }

        std::int64_t getLastReceiveTime() override { return 0; }

        std::int64_t getLastSendTime() override { return 0; }

        Note m_note;
    };

public:
    Events events;

private:
    Kinematic m_kinematic;
};

// Uses one priority for the pre-update, the update and the post-update. The name is read when a
// hook runs, because addModule sets it on the node after this object has been made.
class NotingModule : public QvSim::ISimulatorModule, public QvSim::ISlaveDataListener
{
public:
    NotingModule(QvSim::QvSimulatorModule* proxy, int priority, Note note)
        : ISimulatorModule(proxy, priority, priority, priority, 0)
        , m_note(std::move(note))
    {
    }

    void onPreUpdate(eApplicationMode) override { m_note(getName() + " pre-update"); }

    void onUpdate(eApplicationMode) override
    {
        m_note(getName() + " update");
        // The test empties this function from within, so it has to be checked in each frame.
        if (update) {
            update();
        }
    }

    void onPostUpdate(eApplicationMode) override { m_note(getName() + " post-update"); }

    void onSlaveData(QvSim::SlaveData&) override { m_note(getName() + " sees the frame"); }

    std::function<void()> update;

private:
    Note m_note;
};

// Takes part in a frame in two ways, as an application extension and as an animation, and owns the
// fields through which the test sees when a connection carries a value.
class NotingContent : public QvSim::IExtension, public QvSim::IApplicationExtension, public QvSim::IAnimation
{
public:
    NotingContent(QvSim::QvExtension* proxy, Note note)
        : IExtension(proxy, 0)
        , IAnimation(proxy)
        , output("output", 0, proxy->getOutputContainer())
        , input("input", 0, proxy->getInputContainer())
        , queuedInput("queued input", 0, proxy->getInputContainer())
        , m_note(std::move(note))
    {
        // The observer reads the field and not its argument, so the note shows the value that the
        // field holds when the observer is called.
        input.addObserver([this](auto const&) { m_note("transfer of " + std::to_string(input.getValue())); });
        queuedInput.addObserver(
            [this](auto const&) { m_note("queued transfer of " + std::to_string(queuedInput.getValue())); });
    }

    void onPreUpdate() override { m_note("extension pre-update"); }

    void onPostUpdate() override { m_note("extension post-update"); }

    void animateOnPreUpdate() override { m_note("animation pre-update"); }

    void animateOnPostUpdate() override { m_note("animation post-update"); }

    QvData::Field<int> output;
    QvData::Field<int> input;
    QvData::Field<int> queuedInput;

private:
    Note m_note;
};

} // namespace

TEST(FrameOrderTest, AFrameDoesEverythingInItsTurn)
{
    TestApplication application;
    application->setCommunicationModel(QvSim::eCommunicationModel::kMaster);
    application->setSimulationFrameRate(10);

    // Each step with the frame and the tenths of a second at which it runs.
    std::vector<std::string> steps;
    // Reads frame and time at the moment of the step, not when the step was asked for. Adding 0.5
    // rounds to the nearest tenth: 0.2 s gives 2.5, cut to 2, and a sum a little below 0.2 still
    // gives 2.
    Note const note = [&](std::string const& step) {
        int const tenths = static_cast<int>(application->getSimulationTime() * 10 + 0.5);
        steps.push_back(std::to_string(application->getFrame()) + "/" + std::to_string(tenths) + " " + step);
    };
    auto const context = application->getApplicationContext();
    // The name is copied into the function, since the caller's string is gone by the time the
    // function runs. The note function is taken by reference and has to outlive the application's
    // work.
    auto const later = [&](std::string const& name) { context.executeLater([&note, name] { note(name); }); };
    QvSim::EventId const event = testEvent();
    auto const send = [&](std::string const& name) {
        context.getEventManager()->sendEvent(event, EventData() << name);
    };
    auto const listener = context.getEventManager()->registerListener(event, [&](EventData const& data) {
        std::string name;
        data >> name;
        note(name);
    });

    Qv::QvSmartPtr<QvSim::QvExtension> const networkExtension(new QvSim::QvExtension);
    auto& network = *new NotingNetwork(networkExtension.get(), note);
    application->add(networkExtension.get());
    auto const addModule = [&](char const* name, int priority) {
        Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(0, 0, 0));
        auto* const module = new NotingModule(node.get(), priority, note);
        node->setName(name);
        application->insertModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(node));
        return module;
    };
    // Inserted before "first" although its priority number is higher. The update hooks must
    // therefore follow the priority, with the animation between 50 and 200, while the frame is
    // shown to the modules in the order of insertion, "last" before "first".
    addModule("last", 200);
    NotingModule& first = *addModule("first", 50);
    Qv::QvSmartPtr<QvSim::QvExtension> const contentExtension(new QvSim::QvExtension);
    auto& content = *new NotingContent(contentExtension.get(), note);
    application->add(contentExtension.get());
    // The direct connection has to bring the 7 across before the next module updates. The queued
    // one, from the same output, holds it back until the update after that.
    Qv::QvConnection const connection(&content.output, &content.input, false);
    Qv::QvSimQueuedConnection const queuedConnection(&content.output, &content.queuedInput);
    // The first update takes the application to frame 1 at 0.1 s. Its notes are dropped, so the
    // list begins with the frame under test.
    application->update();
    steps.clear();

    // Acts in one frame only, as it empties itself: frame 3 notes "first update" without a
    // transfer after it. Emptying has to be the last statement, because it destroys the closure
    // that is running.
    first.update = [&] {
        content.output = 7;
        send("event of a hook");
        later("function of a hook");
        first.update = {};
    };
    send("event");
    // Put straight into the channel, as if it had been received, with the text already packed into
    // bytes.
    network.events.incoming.emplace_back(event.getValue(), (EventData() << "event of another process").data());
    // What a function queues does not run in the same turn. "function" is noted at 1/1, but the
    // function that it queues comes after the whole of frame 2, and its event later still.
    context.executeLater([&] {
        note("function");
        later("function of a function");
        send("event of a function");
    });
    application->update();
    // The second of the two updates delivers what the first one left waiting: the event of the
    // function, the queued transfer and the event of the hook.
    application->update();

    // Steps at the start of an update still bear the number of the frame before, since the number
    // moves on after them. The blank line marks where the third update begins: three steps at 2/2,
    // then the hooks at 3/3.
    std::vector<std::string> const expected = {
        "1/1 event",
        "1/1 event of another process",
        "1/1 function",
        "2/2 extension pre-update",
        "2/2 first pre-update",
        "2/2 animation pre-update",
        "2/2 last pre-update",
        "2/2 first update",
        "2/2 transfer of 7",
        "2/2 last update",
        "2/2 first post-update",
        "2/2 animation post-update",
        "2/2 last post-update",
        "2/2 extension post-update",
        "2/2 frame sent",
        "2/2 last sees the frame",
        "2/2 first sees the frame",
        "2/2 events sent",
        "2/2 function of a function",
        "2/2 function of a hook",

        "2/2 event of a function",
        "2/2 queued transfer of 7",
        "2/2 event of a hook",
        "3/3 extension pre-update",
        "3/3 first pre-update",
        "3/3 animation pre-update",
        "3/3 last pre-update",
        "3/3 first update",
        "3/3 last update",
        "3/3 first post-update",
        "3/3 animation post-update",
        "3/3 last post-update",
        "3/3 extension post-update",
        "3/3 frame sent",
        "3/3 last sees the frame",
        "3/3 first sees the frame",
    };
    EXPECT_THAT(steps, testing::ElementsAreArray(expected));
    application = nullptr; // Ends before `steps`, which its hooks may still use.
}
