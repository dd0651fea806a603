/*
 * Checks how the preferred unit system is changed through events and how listeners hear of it. A
 * choice made here or elsewhere is sent as an event and takes effect when the application updates,
 * so the tests send, update, and then look at the value and at what the listener recorded. Further
 * tests cover the answer given to a process that joins, and listeners that leave, throw or are
 * removed by another thread during a call.
 */
#include "monitoring/UnitSystemImplementation.h"

#include "../Qv/EndDuringCall.h"
#include "../application/TestApplication.h"
#include "../events/InMemoryNetwork.h"
#include "events/EventData.h"
#include "events/EventManager.h"
#include "events/EventManagerImplementation.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <stdexcept>
#include <thread>
#include <vector>

namespace {

using namespace QvSim;
using Dimension = Qv::QvPhysicalDimension;

// Records each type before it runs the optional reaction, so a reaction that throws still leaves
// its entry in heard.
struct Listener : UnitSystem::Listener
{
    void onPreferredUnitSystemChanged(UnitSystem::eType type) override
    {
        heard.push_back(type);
        if (react) {
            react();
        }
    }

    std::vector<UnitSystem::eType> heard;
    std::function<void()> react;
};

using Heard = std::vector<UnitSystem::eType>;

struct UnitSystemImplementationTest : testing::Test
{
    UnitSystemImplementationTest()
    {
        // Registration calls the listener at once with the type in force. The second registration
        // must have no effect: the tests expect one kMetric entry, not two.
        units().registerListener(&listener);
        units().registerListener(&listener);
    }

    ~UnitSystemImplementationTest() override { units().unregisterListener(&listener); }

    UnitSystem& units() { return *application->getApplicationContext().getUnitSystem(); }

    /// As another process does.
    void request(int type)
    {
        // The event is sent without setPreferred, so a test can pass numbers that are no unit
        // system.
        EventData data;
        data << type;
        application->getApplicationContext().getEventManager()->sendEvent(
            EventManagerImplementation::createInternalEventId("UnitSystem: Unit System changed"), data);
        // The event is handled during the update. Without it the request would still be pending
        // when the test looks.
        application->update();
    }

    TestApplication application;
    Listener listener;
};

} // namespace

TEST_F(UnitSystemImplementationTest, AdoptsARequestWhenItsEventArrives)
{
    EXPECT_EQ(listener.heard, Heard{UnitSystem::kMetric});
    // Both calls only ask: the old type stays in force until the update. Two equal requests lead
    // to one notification.
    units().setPreferred(UnitSystem::kUSCustomary);
    units().setPreferred(UnitSystem::kUSCustomary);
    EXPECT_EQ(units().getPreferred(), UnitSystem::kMetric);
    application->update();
    EXPECT_EQ(units().getPreferred(), UnitSystem::kUSCustomary);
    EXPECT_EQ(listener.heard, (Heard{UnitSystem::kMetric, UnitSystem::kUSCustomary}));

    EXPECT_STREQ(units().getPreferredUnitSymbol(Dimension::kLength, Dimension::kLengthKm), "mi");
    EXPECT_DOUBLE_EQ(units().convertToPreferred(1, Dimension::kLength, Dimension::kStandard), 3.2808399);
    EXPECT_DOUBLE_EQ(units().convertFromPreferred(3.2808399, Dimension::kLength, Dimension::kStandard), 1);
    // Temperature needs an offset as well as a factor: (212 - 32) / 1.8 = 100.
    EXPECT_DOUBLE_EQ(units().convertFromPreferred(212, Dimension::kTemperature, Dimension::kStandard), 100);
}

TEST_F(UnitSystemImplementationTest, CanGoBackToItsOwnLastRequest)
{
    request(UnitSystem::kUSCustomary);
    EXPECT_EQ(units().getPreferred(), UnitSystem::kUSCustomary);
    // The type in force came from outside. If setPreferred compared the choice with what this
    // process itself had last, still metric, it would drop this call.
    units().setPreferred(UnitSystem::kMetric);
    application->update();
    EXPECT_EQ(units().getPreferred(), UnitSystem::kMetric);
}

TEST_F(UnitSystemImplementationTest, TellsAProcessThatJoinsWhatIsInForce)
{
    InMemoryNetwork network;
    EventId const inForce = EventManagerImplementation::createInternalEventId("UnitSystem: Unit System in force");
    // Acts as if a process had just joined and returns the payloads of the answers. The exchange
    // empties the recorded batches, so each call sees only what was sent since the one before.
    auto const answers = [&] {
        EventManagerImplementation::sendEventLocally(QvApplication::kNewNetworkApplicationAddedEvent, EventData());
        application->update();
        std::vector<std::vector<std::uint8_t>> payloads;
        for (auto const& batch : std::exchange(network.channel().batches, {})) {
            for (QvSimEvent const& event : batch) {
                if (event.ID() == inForce.getValue()) {
                    payloads.push_back(event.constData());
                }
            }
        }
        return payloads;
    };
    using Payloads = std::vector<std::vector<std::uint8_t>>;
    EXPECT_EQ(answers(), Payloads{}); // It has nothing to say yet.

    // It is the one that has joined.
    network.channel().incoming.emplace_back(inForce.getValue(), "elsewhere:1", std::vector<std::uint8_t>{1, 0, 0, 0});
    application->update();
    // The payload is the integer 1 with its lowest byte first, which is kUSCustomary. The answer
    // below must have the same four bytes.
    EXPECT_EQ(units().getPreferred(), UnitSystem::kUSCustomary);
    EXPECT_EQ(answers(), (Payloads{{1, 0, 0, 0}}));

    // The answer of another process may be older than what this one has heard since.
    request(UnitSystem::kMetric);
    network.channel().incoming.emplace_back(inForce.getValue(), "elsewhere:2", std::vector<std::uint8_t>{1, 0, 0, 0});
    application->update();
    EXPECT_EQ(units().getPreferred(), UnitSystem::kMetric);
}

TEST_F(UnitSystemImplementationTest, IgnoresUnitSystemsThatDoNotExist)
{
    // The valid values are 0 and 1. With 2, the type stays as it was and the listeners hear
    // nothing.
    request(2);
    EXPECT_EQ(units().getPreferred(), UnitSystem::kMetric);
    EXPECT_EQ(listener.heard, Heard{UnitSystem::kMetric});
}

TEST_F(UnitSystemImplementationTest, ListenersMayLeaveAndFailWhileTheyAreTold)
{
    Listener second;
    Listener third;
    units().registerListener(&second);
    units().registerListener(&third);
    listener.react = [&] {
        // The fixture's listener was registered first, so it removes the second before its turn
        // comes. The exception must neither keep the third from being told nor leave the update.
        units().unregisterListener(&second);
        throw std::runtime_error("listener");
    };
    request(UnitSystem::kUSCustomary);
    EXPECT_EQ(second.heard, Heard{UnitSystem::kMetric});
    EXPECT_EQ(third.heard, (Heard{UnitSystem::kMetric, UnitSystem::kUSCustomary}));
    // This listener is local to the test and has to be unregistered before it is destroyed. The
    // second was already taken out by the reaction.
    units().unregisterListener(&third);
}

TEST_F(UnitSystemImplementationTest, AListenerThatAnotherThreadTakesOutIsCalledNoMore)
{
    // Unregisters from another thread while the listener is being called. That has to wait until
    // the call is over, since the owner may destroy the listener as soon as it returns. The
    // fixture's destructor unregisters it once more, which must do no harm.
    EndDuringCall end([this] { units().unregisterListener(&listener); });
    listener.react = [&] { end(); };
    request(UnitSystem::kUSCustomary);
    EXPECT_TRUE(end.hasWaited());
    request(UnitSystem::kMetric);
    EXPECT_EQ(listener.heard, (Heard{UnitSystem::kMetric, UnitSystem::kUSCustomary}));
}

TEST_F(UnitSystemImplementationTest, AListenerThatFailsAtItsRegistrationIsNotRegistered)
{
    Listener failing;
    failing.react = [] { throw std::runtime_error("listener"); };
    // The exception reaches the caller after the listener has recorded kMetric. As it is not
    // registered, it misses the next change and needs no unregistering.
    EXPECT_THROW(units().registerListener(&failing), std::runtime_error);
    request(UnitSystem::kUSCustomary);
    EXPECT_EQ(failing.heard, Heard{UnitSystem::kMetric});
}

TEST_F(UnitSystemImplementationTest, AnyThreadMayChooseAndConvert)
{
    // Each type differs from the one before, starting from metric, so each round waits for a real
    // change.
    for (auto const type : {UnitSystem::kUSCustomary, UnitSystem::kMetric, UnitSystem::kUSCustomary}) {
        std::atomic<bool> isOver = false;
        std::thread window([&] {
            units().setPreferred(type);
            while (!isOver) {
                // The result is 1 or about 3.28, depending on the type in force at that moment.
                // Both are above zero.
                EXPECT_GT(units().convertToPreferred(1, Dimension::kLength, Dimension::kStandard), 0);
            }
        });
        while (units().getPreferred() != type) {
            application->update();
        }
        // Must come before join(), or the thread would never leave its loop.
        isOver = true;
        window.join();
    }
}
