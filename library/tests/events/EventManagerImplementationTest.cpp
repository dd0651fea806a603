/*
 * Checks how callbacks are registered for an event, called and ended, on one thread and across
 * several. Registering gives a handle, sending queues a payload and a dispatch runs the callbacks,
 * which leave their trace in a string or a counter that the test then compares. The fixture holds
 * external control of the dispatcher, so its queued events wait for the test to dispatch them.
 * Where threads meet, latches make sure that a call is running while its handle is ended. Some
 * callbacks own a shared integer that they read after the end of their handle, so captures
 * released too early would be noticed.
 */
#include "events/EventManagerImplementation.h"

#include "../Qv/EndDuringCall.h"
#include "CountedAllocations.h"
#include "Qv/SharedListeners.h"
#include "Qv/YieldingLock.h"
#include "RecordedLog.h"
#include "events/EventListenerList.h"
#include "events/EventManagerInternal.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"

#include <gtest/gtest.h>

#include <atomic>
#include <ctime>
#include <latch>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using QvSim::EventData;
using QvSim::EventId;
using QvSim::EventListener;
using QvSim::EventManagerImplementation;
using QvSim::QvEventDispatcher;

namespace {

// The handles are locals of the tests, so they are gone before the fixture's members. A callback
// may therefore use m_heard for as long as it is registered.
class EventManagerTest : public testing::Test
{
protected:
    EventManagerTest() { QvEventDispatcher::_enableExternalControl(true); }

    // This body runs before the members are destroyed, so m_manager still exists while the
    // dispatcher empties its queues on giving the control back.
    ~EventManagerTest() override { QvEventDispatcher::_enableExternalControl(false); }

    // Builds a callback that appends its name and the received number, so name 'a' and payload 1
    // give "a1". It captures the fixture by pointer and the name by value.
    QvSim::EventManager::Callback note(char name)
    {
        return [this, name](EventData const& data) {
            // No test sends -1, so a payload that leaves the value untouched would show in
            // m_heard.
            int value = -1;
            data >> value;
            m_heard += name + std::to_string(value);
        };
    }

    // Queues the number and dispatches on the same thread, so the callbacks have run by the time
    // this returns.
    void send(int value)
    {
        EventData data;
        data << value;
        m_manager.sendEvent(m_id, data);
        m_manager.dispatchLocally();
    }

    EventManagerImplementation m_manager;
    EventId m_id = EventManagerImplementation::createInternalEventId("EventManagerTest: Event");
    std::string m_heard;
};

} // namespace

// Both callbacks extract from the same payload, and b has to find the 1 again after a has read it.
// The inner scope then ends the handle of b, so the second event adds just "a2".
TEST_F(EventManagerTest, CallbacksRunInOrderOnTheWholePayload)
{
    EventListener const first = m_manager.registerListener(m_id, note('a'));
    {
        EventListener const second = m_manager.registerListener(m_id, note('b'));
        send(1);
    }
    send(2);
    EXPECT_EQ(m_heard, "a1b1a2");
}

TEST_F(EventManagerTest, ARegistrationLivesAsLongAsAHandle)
{
    QvSim::EventListenerList list;
    {
        EventListener const listener = m_manager.registerListener(m_id, note('a'));
        // The list now holds a copy of the first handle, which outlives the scope, and the only
        // handle of the second registration. Both registrations therefore still hear event 1 and
        // end with list.unregister().
        list << listener << m_manager.registerListener(m_id, note('b'));
    }
    send(1);
    list.unregister();
    send(2);
    EXPECT_EQ(m_heard, "a1b1");
}

TEST_F(EventManagerTest, CallbacksMayChangeTheRegistrations)
{
    EventListener own;
    EventListener next;
    EventListener late;
    // The callback captures the handles by reference, its own included, so they have to be
    // declared before it. Event 1 gives "own " and nothing from n or l. For event 2 only the late
    // callback is left, which gives "l2".
    own = m_manager.registerListener(m_id, [&](EventData const&) {
        m_heard += "own ";
        next.unregister();                                  // is not called any more
        late = m_manager.registerListener(m_id, note('l')); // is called from the next event on
        own.unregister();                                   // finishes this call
    });
    next = m_manager.registerListener(m_id, note('n'));
    send(1);
    send(2);
    EXPECT_EQ(m_heard, "own l2");
}

/// Each costs the same however many there are. Looking through all of them each time would take far longer.
TEST_F(EventManagerTest, ManyCallbacksOfOneEventRegisterAndGo)
{
    constexpr int kCallbacks = 50000;
    // Processor time is measured instead of elapsed time, so waiting for other processes on a busy
    // machine does not count against the limit.
    std::clock_t const start = std::clock();
    int heard = 0;
    std::vector<EventListener> listeners;
    for (int i = 0; i < kCallbacks; ++i) {
        listeners.push_back(m_manager.registerListener(m_id, [&](EventData const&) { ++heard; }));
        // Ends a registration while i + 1 others of the same event stay, so a search through all
        // of them would become slower with each pass.
        m_manager.registerListener(m_id, note('x')).unregister();
    }
    EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
    send(1);
    EXPECT_EQ(heard, kCallbacks);
}

// The first callback throws a std::exception, whose text goes into the log message. The second
// throws an int, which has no text and gets the general message. The third must still hear the
// event.
TEST_F(EventManagerTest, ACallbackThatThrowsIsLoggedAndTheNextOneRuns)
{
    RecordedLog const log(Qv::eLogWarn);
    QvSim::EventListenerList list;
    list << m_manager.registerListener(m_id, [](EventData const&) { throw std::runtime_error("boom"); })
         << m_manager.registerListener(m_id, [](EventData const&) { throw 1; })
         << m_manager.registerListener(m_id, note('c'));
    send(3);
    EXPECT_EQ(m_heard, "c3");
    // Stops the test on a wrong count, because the next checks index into the messages.
    ASSERT_EQ(log.messages().size(), 2u);
    EXPECT_EQ(log.messages()[0].text,
        "EventManager: Exception thrown when processing event 'EventManagerTest: Event': boom.\n");
    EXPECT_EQ(log.messages()[1].text,
        "EventManager: Unhandled exception thrown when processing event 'EventManagerTest: Event'.\n");
}

// Each pass of each thread sends one blocking and one queued event, so the listener hears 2 * 4 *
// 100 = 800. The blocking ones need this thread to keep dispatching, so it may not simply join.
TEST_F(EventManagerTest, ThreadsSendRegisterAndWaitWhileFramesRun)
{
    constexpr int kThreads = 4;
    constexpr int kEvents = 100;
    // A plain int is enough as long as both kinds of event are delivered on the dispatching
    // thread.
    int heard = 0;
    EventListener const listener = m_manager.registerListener(m_id, [&](EventData const&) { ++heard; });
    std::atomic<int> running = kThreads;
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) {
        threads.emplace_back([&] {
            for (int event = 0; event < kEvents; ++event) {
                // Changes the registrations of the event in every pass, while the other thread may
                // be delivering it.
                EventListener const shortLived = m_manager.registerListener(m_id, [](EventData const&) {});
                QvEventDispatcher::sendEventLocallyImmediatelyBlocking(QvSim::QvSimEvent(m_id.getValue()));
                m_manager.sendEvent(m_id, EventData());
            }
            --running;
        });
    }
    while (running > 0) {
        m_manager.dispatchLocally();
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // A thread may queue its last event and count itself out just after the loop's last dispatch.
    // That event is still waiting here.
    m_manager.dispatchLocally();
    EXPECT_EQ(heard, 2 * kThreads * kEvents);
}

TEST_F(EventManagerTest, AMemberFunctionCanListen)
{
    struct Receiver
    {
        void onEvent(EventData const& data) { data >> value; }

        int value = 0;
    } receiver;

    EventListener const listener = m_manager.registerListener(m_id, &receiver, &Receiver::onEvent);
    send(9);
    EXPECT_EQ(receiver.value, 9);
}

// After four frames of warming up, one more frame of 10 events may allocate at most 10 times,
// which is once per event. All five frames deliver, so the sum is 5 * 10 * 1 = 50.
TEST_F(EventManagerTest, SendingAndDeliveringTakesMemoryOnce)
{
    int sum = 0;
    EventListener const listener = m_manager.registerListener(m_id, [&](EventData const& data) {
        int value = 0;
        data >> value;
        sum += value;
    });
    EventData data;
    data << 1;
    auto const frame = [&] {
        for (int i = 0; i < 10; ++i) {
            m_manager.sendEvent(m_id, data);
        }
        m_manager.dispatchLocally();
        QvEventDispatcher::postUpdate();
    };
    for (int i = 0; i < 4; ++i) {
        frame(); // the queues grow to their size
    }
    std::size_t const before = sAllocations;
    frame();
    EXPECT_LE(sAllocations - before, 10);
    EXPECT_EQ(sum, 50);
}

// Creating it with a null manager logs one error. Afterwards sendEvent() reports failure, while
// the immediate local send still reaches a listener that was registered through another manager.
TEST(EventManagerInternal, WithoutAManagerItStillSends)
{
    RecordedLog const log(Qv::eLogError);
    QvSim::EventManagerInternal internal(nullptr);
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "EventManagerInternal: created with an invalid EventManager object\n");

    EventManagerImplementation manager;
    EventId const id = EventManagerImplementation::createInternalEventId("EventManagerInternal: Event");
    int calls = 0;
    EventListener const listener = manager.registerListener(id, [&](EventData const&) { ++calls; });
    EXPECT_FALSE(internal.sendEvent(id, EventData()));
    EXPECT_TRUE(internal.sendEventLocallyImmediately(id, EventData()));
    EXPECT_EQ(calls, 1);
}

TEST_F(EventManagerTest, NoOtherThreadIsInACallbackWhoseHandleHasGone)
{
    EventListener listener;
    EndDuringCall end([&] { listener.unregister(); });
    // The number is read after end() has had the handle unregistered, so the callable and its
    // captures must last until the call returns. The second event finds no callback, which leaves
    // a single "5".
    listener = m_manager.registerListener(m_id, [&, what = std::make_shared<int>(5)](EventData const&) {
        end();
        m_heard += std::to_string(*what);
    });
    send(1);
    EXPECT_TRUE(end.hasWaited());
    send(2);
    EXPECT_EQ(m_heard, "5");
}

/// A callback ends what another thread is calling, while that call ends the callback's handle. Neither waits for the
/// other.
TEST_F(EventManagerTest, CallsOnTwoThreadsMayEndEachOther)
{
    struct Listener
    {
    };
    EventId const otherId = EventManagerImplementation::createInternalEventId("EventManagerTest: Other event");
    // In the first round the other call is an event callback, in the second it is a call through
    // SharedListeners.
    for (bool const otherIsEvent : {true, false}) {
        std::latch bothRun(2);
        std::atomic<int> finished = 0;
        Qv::SharedListeners<Listener> others;
        Listener other;
        others.add(&other);
        EventListener otherEvent;
        EventListener event = m_manager.registerListener(m_id, [&, what = std::make_shared<int>(1)](EventData const&) {
            // Both calls are running before either of them ends the other. Without the latch one
            // could be over too early, and nothing would be tested.
            bothRun.arrive_and_wait();
            otherIsEvent ? otherEvent.unregister() : others.remove(&other);
            finished += *what;
        });
        auto const endEvent = [&, what = std::make_shared<int>(1)] {
            bothRun.arrive_and_wait();
            event.unregister();
            finished += *what;
        };
        // The callback gets its own copy of endEvent. In the second round this registration is
        // never sent to, and the thread runs endEvent through the list instead.
        otherEvent = m_manager.registerListener(otherId, [endEvent](EventData const&) { endEvent(); });
        std::thread thread([&] {
            if (otherIsEvent) {
                EventManagerImplementation::sendEventLocallyImmediately(otherId, EventData());
            } else {
                others.call(&other, [&](Listener*) { endEvent(); });
            }
        });
        EventManagerImplementation::sendEventLocallyImmediately(m_id, EventData());
        thread.join();
        EXPECT_EQ(finished, 2);
    }
}

/// As when a constructor of content ends a handle, and the callback makes content itself.
TEST_F(EventManagerTest, ACallbackGetsTheLockUnderWhichItsHandleEnds)
{
    QvPlatform::Mutex mutex;
    std::latch bothInside(2);
    EventListener listener = m_manager.registerListener(m_id, [&](EventData const&) {
        bothInside.arrive_and_wait();
        Qv::YieldingLock const lock(mutex);
        m_heard += "locked";
    });
    std::thread ending([&] {
        Qv::YieldingLock const lock(mutex);
        // Arriving with the mutex held makes sure that the callback finds it taken. unregister()
        // then waits for the callback while the callback waits for the mutex, which ends only if
        // the waiting thread lets go of its lock.
        bothInside.arrive_and_wait();
        listener.unregister();
    });
    send(1);
    ending.join();
    EXPECT_EQ(m_heard, "locked");
}

TEST_F(EventManagerTest, ManagersEndWhileAnotherThreadSends)
{
    std::atomic<int> heard = 0;
    // The thread is declared after the counter, so it is stopped and joined before the counter
    // goes. The counter is atomic because the callbacks run on this thread while the loop below
    // reads it.
    std::jthread const sending([&](std::stop_token const& stop) {
        while (!stop.stop_requested()) {
            EventManagerImplementation::sendEventLocallyImmediately(m_id, EventData());
        }
    });
    while (heard < 1000) {
        EventManagerImplementation manager;
        // The handle goes before its manager in each pass, and either may happen in the middle of
        // a delivery.
        EventListener const listener = manager.registerListener(m_id, [&](EventData const&) { ++heard; });
    }
}
