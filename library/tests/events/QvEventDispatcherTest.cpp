/*
 * Checks when and in which order the dispatcher delivers events, to local listeners and to other
 * processes. Listeners append their name and the payload to a string, so the string shows the
 * whole course of a delivery. Under external control, preUpdate() delivers queued local events and
 * then the received ones, while postUpdate() sends the remote events as one batch. The later tests
 * deal with listeners that throw or end others, with the end of external control, and with senders
 * on other threads that block until their event is done.
 */
#include "events/QvEventDispatcher.h"

#include "InMemoryNetwork.h"
#include "Qv/SharedListeners.h"
#include "Qv/YieldingLock.h"
#include "QvPlatform/Clock.h"
#include "events/QvSimEventListener.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <latch>
#include <stdexcept>
#include <string>
#include <thread>

using QvSim::QvEventDispatcher;
using QvSim::QvSimEvent;

namespace {

constexpr std::int32_t kEvent = 4711;

// Registered for exactly as long as it lives. It notes its name and the first payload byte, so 'L'
// hearing '1' gives "L1", and then runs the optional function.
class Listener : public QvSim::QvSimEventListener
{
public:
    Listener(std::string& heard, char name, std::function<void(QvSimEvent const&)> then = {})
        : m_heard(heard)
        , m_name(name)
        , m_then(std::move(then))
    {
        // Comes after all members are set, because an event may arrive as soon as the listener is
        // registered.
        QvEventDispatcher::registerListener(kEvent, this);
    }

    ~Listener() override { QvEventDispatcher::unregisterListener(kEvent, this); }

    void listenEvent(QvSimEvent const& event) override
    {
        // The note is made before m_then runs, so it is there even if that function throws.
        m_heard += m_name;
        if (!event.constData().empty()) {
            m_heard += static_cast<char>(event.constData()[0]);
        }
        if (m_then) {
            m_then(event);
        }
    }

private:
    std::string& m_heard;
    char m_name;
    std::function<void(QvSimEvent const&)> m_then;
};

QvSimEvent event(char payload)
{
    return QvSimEvent(kEvent, {static_cast<std::uint8_t>(payload)});
}

/// The delivery as an application's frame loop drives it.
class QvEventDispatcherFrames : public testing::Test
{
protected:
    QvEventDispatcherFrames() { QvEventDispatcher::_enableExternalControl(true); }

    ~QvEventDispatcherFrames() override { QvEventDispatcher::_enableExternalControl(false); }

    std::string m_heard;
};

} // namespace

TEST(QvEventDispatcher, WithoutAnApplicationTheDispatchThreadDeliversAtOnce)
{
    QvEventDispatcher::dispatchLocalEvents(); // this is the dispatch thread
    std::string heard;
    Listener const listener(heard, 'L');
    QvEventDispatcher::sendEventLocally(event('1'));
    EXPECT_EQ(heard, "L1");
    // Another thread only queues its event. Sending '3' on the dispatch thread then delivers the
    // waiting '2' first.
    std::thread([] { QvEventDispatcher::sendEventLocally(event('2')); }).join();
    EXPECT_EQ(heard, "L1");
    QvEventDispatcher::sendEventLocally(event('3'));
    EXPECT_EQ(heard, "L1L2L3");
    // The dispatch thread sits in join() and cannot deliver, so the blocking event has to be
    // delivered without it and despite its delay.
    std::thread([] {
        QvSimEvent blocking = event('4');
        blocking.setDelay(1000); // no frame ends it
        QvEventDispatcher::sendEventLocallyImmediatelyBlocking(blocking);
    }).join();
    EXPECT_EQ(heard, "L1L2L3L4");
}

TEST_F(QvEventDispatcherFrames, QueuedEventsComeInOrderBeforeThoseOfOtherProcesses)
{
    InMemoryNetwork network;
    Listener first(m_heard, 'a');
    Listener const second(m_heard, 'b');
    // A second registration would show as "a0a0" if it counted.
    QvEventDispatcher::registerListener(kEvent, &first); // changes nothing
    network.channel().incoming.emplace_back(kEvent, "elsewhere:1", std::vector<std::uint8_t>{'r'});
    QvEventDispatcher::sendEventLocally(event('1'));
    QvEventDispatcher::sendEventLocally(event('2'));
    EXPECT_EQ(m_heard, "");
    // Skips the queue, so '0' is heard before '1' and '2', which were sent earlier. The received
    // 'r' comes last although it was there first.
    QvEventDispatcher::sendEventLocallyImmediately(event('0'));
    QvEventDispatcher::preUpdate();
    EXPECT_EQ(m_heard, "a0b0a1b1a2b2arbr");
}

// Events '1' and '2' wait for postUpdate() and leave together in one batch, while '3' and '4'
// leave at once. Only '4' is heard, because '1' is queued locally and no preUpdate() follows.
TEST_F(QvEventDispatcherFrames, RemoteEventsLeaveAtTheEndOfTheFrame)
{
    QvEventDispatcher::sendEventRemotely(event('0'));
    QvEventDispatcher::postUpdate(); // dropped: there is no network yet

    InMemoryNetwork network;
    Listener const listener(m_heard, 'L');
    QvEventDispatcher::sendEventLocallyAndRemotely(event('1'));
    QvEventDispatcher::sendEventRemotely(event('2'));
    QvEventDispatcher::sendEventRemotelyImmediately(event('3'));
    QvEventDispatcher::sendEventLocallyAndRemotelyImmediately(event('4'));
    EXPECT_EQ(network.channel().sentAtOnce.size(), 2u);
    EXPECT_TRUE(network.channel().batches.empty());
    QvEventDispatcher::postUpdate();
    QvEventDispatcher::postUpdate(); // nothing is sent twice
    ASSERT_EQ(network.channel().batches.size(), 1u);
    ASSERT_EQ(network.channel().batches[0].size(), 2u);
    EXPECT_EQ(network.channel().batches[0][0].constData()[0], '1');
    EXPECT_EQ(network.channel().batches[0][1].constData()[0], '2');
    EXPECT_EQ(m_heard, "L4");
}

TEST_F(QvEventDispatcherFrames, DelayedEventsAreSentWhenTheyAreDue)
{
    QvPlatform::ManualClock clock;
    InMemoryNetwork network;
    Listener const listener(m_heard, 'L');
    QvSimEvent delayed = event('d');
    delayed.setDelay(0.5);
    QvEventDispatcher::sendEventLocallyAndRemotely(delayed);
    QvEventDispatcher::sendEventLocally(event('q'));
    // The delay is 0.5, so at 0.4 only the event without a delay is delivered. The next step
    // reaches 0.6 and the delayed one follows. It then goes to the network as a single event,
    // without waiting for postUpdate().
    clock.advance(0.4);
    QvEventDispatcher::preUpdate();
    EXPECT_EQ(m_heard, "Lq");
    clock.advance(0.2);
    QvEventDispatcher::preUpdate();
    EXPECT_EQ(m_heard, "LqLd");
    EXPECT_EQ(network.channel().sentAtOnce.size(), 1u);
}

TEST_F(QvEventDispatcherFrames, AListenerThatThrowsLosesNoEventOfOthers)
{
    bool throws = true;
    Listener const listener(m_heard, 'L', [&](QvSimEvent const&) {
        // Throws once and clears the flag in the same step, so later deliveries go through.
        if (std::exchange(throws, false)) {
            throw std::runtime_error("boom");
        }
    });
    Listener const other(m_heard, 'o');
    QvEventDispatcher::sendEventLocally(event('1'));
    QvEventDispatcher::sendEventLocally(event('2'));
    // L has noted '1' when it throws. What is still open, o for '1' and both listeners for '2',
    // must be heard before '3' and exactly once.
    EXPECT_THROW(QvEventDispatcher::preUpdate(), std::runtime_error);
    QvEventDispatcher::sendEventLocally(event('3'));
    QvEventDispatcher::preUpdate();
    EXPECT_EQ(m_heard, "L1o1L2o2L3o3");

    InMemoryNetwork network;
    throws = true;
    // The local delivery throws, but the event still has to reach the network.
    EXPECT_THROW(QvEventDispatcher::sendEventLocallyAndRemotelyImmediately(event('4')), std::runtime_error);
    EXPECT_EQ(network.channel().sentAtOnce.size(), 1u);
}

TEST_F(QvEventDispatcherFrames, ListenersMayEndOthersDuringADelivery)
{
    std::unique_ptr<Listener> deleted;
    std::unique_ptr<Listener> unregistered;
    // During '1' the deleted listener must not be called any more, while the unregistered one
    // still hears that event. For '2' only f is left. By then the deleted pointer is empty and the
    // other listener is already unregistered, so repeating both steps must change nothing.
    Listener const first(m_heard, 'f', [&](QvSimEvent const&) {
        deleted.reset();
        QvEventDispatcher::unregisterListener(kEvent, unregistered.get()); // from the next event on
    });
    deleted = std::make_unique<Listener>(m_heard, 'd');
    unregistered = std::make_unique<Listener>(m_heard, 'u');
    QvEventDispatcher::sendEventLocally(event('1'));
    QvEventDispatcher::sendEventLocally(event('2'));
    QvEventDispatcher::preUpdate();
    EXPECT_EQ(m_heard, "f1u1f2");
}

TEST_F(QvEventDispatcherFrames, GivingTheControlBackEmptiesTheQueuesAndDropsDelays)
{
    InMemoryNetwork network;
    Listener const listener(m_heard, 'L', [](QvSimEvent const& received) {
        QvEventDispatcher::sendEventLocallyAndRemotely(received); // also during the last delivery
    });
    QvSimEvent delayed = event('d');
    // This delay is over almost at once, yet the event has to be dropped because no frame comes
    // before the control is given back.
    delayed.setDelay(1e-9);
    QvEventDispatcher::sendEventLocally(delayed);
    QvEventDispatcher::sendEventLocallyAndRemotely(event('q'));
    QvEventDispatcher::_enableExternalControl(false);
    // Only the beginning is compared, because the listener sends each event again and the test
    // leaves open how many answers are still delivered.
    EXPECT_EQ(m_heard.substr(0, 2), "Lq");
    EXPECT_EQ(m_heard.find('d'), std::string::npos);
    EXPECT_EQ(network.channel().batches.size(), 2u) << "The first event, then what was sent in answer.";
    m_heard.clear();
    QvEventDispatcher::_enableExternalControl(true);
    // A whole frame after taking the control back shows that nothing was left in either queue.
    QvEventDispatcher::preUpdate();
    QvEventDispatcher::postUpdate();
    EXPECT_EQ(m_heard, "");
    EXPECT_EQ(network.channel().batches.size(), 2u);
}

TEST_F(QvEventDispatcherFrames, ABlockingSenderIsFreedWhateverBecomesOfItsEvent)
{
    enum Fate
    {
        kDelivered,
        kListenerThrows,
        kDelayIsDropped,
        kListenerSignals
    };

    // Each round ends only if the sender comes back, so an event that never signals would make the
    // test hang.
    for (Fate const fate : {kDelivered, kListenerThrows, kDelayIsDropped, kListenerSignals}) {
        Listener const listener(m_heard, 'L', [&](QvSimEvent const& received) {
            if (fate == kListenerThrows) {
                throw std::runtime_error("boom");
            }
            if (fate == kListenerSignals) {
                // Switches off the signal that would follow the delivery, so the sender is freed
                // by the listener's own call.
                received.disableAutomaticDoneSignal();
                received.signalDone();
            }
        });
        std::atomic<bool> isBack = false;
        std::thread sender([&] {
            QvSimEvent blocking = event('b');
            blocking.setDelay(fate == kDelayIsDropped ? 1000 : 0);
            QvEventDispatcher::sendEventLocallyImmediatelyBlocking(blocking);
            isBack = true;
        });
        // Frames have to go on while the sender waits, since it is this thread that delivers. The
        // exception of the throwing listener is expected and dropped.
        while (!isBack) {
            try {
                QvEventDispatcher::preUpdate();
            } catch (std::runtime_error const&) {
            }
            if (fate == kDelayIsDropped) {
                // No frame reaches a delay of 1000, so switching the control off and on again
                // drops the delay and has to free the sender.
                QvEventDispatcher::_enableExternalControl(false);
                QvEventDispatcher::_enableExternalControl(true);
            }
        }
        sender.join();
    }
}

/// The sender is in a call that the dispatch thread waits for, and holds a lock that this thread needs: either of them
/// may wait first.
TEST_F(QvEventDispatcherFrames, ABlockingSenderHoldsUpNobodyWhomItWaitsFor)
{
    struct Called
    {
    };
    Listener const listener(m_heard, 'L');
    for (bool const senderIsFirst : {true, false}) {
        // Whoever is second sleeps for 20 ms, so the other one most likely waits already. Both
        // orders are tried.
        auto const waitIf = [](bool isSecond) {
            std::this_thread::sleep_for(std::chrono::milliseconds(isSecond ? 20 : 0));
        };
        Qv::SharedListeners<Called> list;
        Called called;
        list.add(&called);
        QvPlatform::Mutex mutex;
        std::latch bothReady(2);
        std::thread sender([&] {
            list.call(&called, [&](Called*) {
                Qv::YieldingLock const lock(mutex);
                // The sender is inside the call and holds the mutex before this thread goes on, so
                // remove() and the lock below both meet a sender that is still busy.
                bothReady.arrive_and_wait();
                waitIf(!senderIsFirst);
                QvEventDispatcher::sendEventLocallyImmediatelyBlocking(event('b'));
            });
        });
        bothReady.arrive_and_wait();
        waitIf(senderIsFirst);
        // The event is delivered only by the preUpdate() further down. This call and the lock
        // after it must therefore succeed while the sender is blocked, or neither thread would go
        // on.
        list.remove(&called);
        {
            Qv::YieldingLock const lock(mutex);
        }
        QvEventDispatcher::preUpdate();
        sender.join();
    }
    // One delivery for each of the two rounds.
    EXPECT_EQ(m_heard, "LbLb");
}

/// Once its event is delivered, the dispatch thread may wait for the call that the sender is in.
TEST_F(QvEventDispatcherFrames, ABlockingSenderWaitsNoLongerThanForItsEvent)
{
    struct Called
    {
    };
    Listener const listener(m_heard, 'L');
    Qv::SharedListeners<Called> list;
    Called called;
    list.add(&called);
    std::atomic<bool> isOver = false;
    std::thread sender([&] {
        list.call(&called, [&](Called*) {
            QvEventDispatcher::sendEventLocallyImmediatelyBlocking(event('b'));
            // Keeps the call running after the event is done, so remove() is likely to find it
            // still in progress.
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            isOver = true;
        });
    });
    // The string is read and, through the delivery, written on this thread alone.
    while (m_heard.empty()) {
        QvEventDispatcher::preUpdate();
    }
    list.remove(&called);
    // The sender no longer waits for its event, so remove() has to wait for the rest of the call.
    // It may not return early as it does for a blocked sender.
    EXPECT_TRUE(isOver);
    sender.join();
}

/// The end of the application tries as often as listeners throw.
TEST_F(QvEventDispatcherFrames, ABlockingSenderIsFreedAtTheEndWhateverIsQueuedBefore)
{
    Listener const listener(m_heard, 'L', [](QvSimEvent const& received) {
        if (received.constData()[0] == 'x') {
            throw std::runtime_error("boom");
        }
    });
    for (int i = 0; i < 200; ++i) {
        QvEventDispatcher::sendEventLocally(event('x'));
    }
    std::thread sender([] { QvEventDispatcher::sendEventLocallyImmediatelyBlocking(event('b')); });
    // Gives the sender time to queue its event behind the 200 others.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // All 200 events throw, and the one behind them must still be delivered before the exception
    // comes out. Otherwise join() would wait for ever.
    EXPECT_THROW(QvEventDispatcher::_enableExternalControl(false), std::runtime_error);
    sender.join();
    // The string ends with the last throwing event and then the blocking one.
    EXPECT_EQ(m_heard.substr(m_heard.size() - 4), "LxLb");
}
