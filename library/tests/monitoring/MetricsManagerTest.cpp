/*
 * Tests the metrics manager inside a running test application, with events standing in for the
 * plug-in it talks to. Reports and status messages are sent locally and change what the manager
 * returns, while the manager's own requests are caught by listeners. Scoring content is checked
 * through the push and pop events that reach an in-memory network. Queued work is delivered by
 * updating the application, so several checks are valid only after an update.
 */
#include "monitoring/MetricsManagerImplementation.h"

#include "../application/TestApplication.h"
#include "../events/InMemoryNetwork.h"
#include "../objects/TestContent.h"
#include "application/ApplicationContext.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "events/EventManagerInternal.h"

#include <gtest/gtest.h>

using namespace QvSim;

namespace {

class MetricsManagerTest : public testing::Test
{
protected:
    MetricsManagerTest()
    {
        // The nesting matters: the expected metric name "Truck.Engine.Inputs.speed" is built from
        // this path.
        m_application->add(m_truck.get());
        m_truck->add(m_engine);
    }

    MetricsManagerImplementation& manager()
    {
        return dynamic_cast<MetricsManagerImplementation&>(*m_application->getApplicationContext().getMetricsManager());
    }

    // Gives the engine the creation key that makes the manager treat it as a metrics extension.
    // Without it, a report naming the engine yields no metrics.
    void becomeMetrics() const
    {
        m_engine->_setCreationKey({QvUuid("{D9D96672-72E2-42F5-80D5-BEA1FE3D3A84}"), "Any", "Type", ""});
    }

    /// What the plug-in reports: how many extensions with metrics there are, and then which.
    static void report(std::uint64_t count, std::vector<QvExtension*> const& extensions)
    {
        // The message is the count followed by two words of runtime ID per extension. The count is
        // passed separately from the list so that a test can make them disagree.
        EventData data;
        data << count;
        for (QvExtension const* const extension : extensions) {
            auto const [first, second] = extension->getContentID().getRuntimeIDAsWords();
            data << first << second;
        }
        // Immediate delivery lets a test read the manager's metrics right after this call, without
        // an update.
        EventManagerInternal::sendEventLocallyImmediately(MetricsManagerImplementation::kMetricsModuleUpdated, data);
    }

    // Both handles are declared before the application, so they are destroyed after it.
    Qv::QvSmartPtr<QvObject> m_truck = TestContent::makeBox("Truck");
    Qv::QvSmartPtr<QvExtension> m_engine = TestContent::makePump("Engine");
    TestApplication m_application;
};

} // namespace

TEST_F(MetricsManagerTest, ListsTheInputsOfTheMetricsExtensions)
{
    int changes = 0;
    auto const listener = manager().registerMetricsCountListener([&] { ++changes; });
    report(1, {m_engine.get()});
    EXPECT_TRUE(manager().getMetrics().empty()); // no metrics extension yet

    becomeMetrics();
    auto const outside = TestContent::makePump("Outside");
    // This pump has the right key but was never added to the application, so it must contribute no
    // metrics.
    outside->_setCreationKey(m_engine->getCreationKey());
    // The count is larger than the list that follows.
    report(~std::uint64_t(0), {outside.get(), m_engine.get()});
    // The announced count is the largest 64-bit value, yet only two IDs follow. Reading has to end
    // with the data, and the result is just the engine's two inputs.
    auto metrics = manager().getMetrics();
    ASSERT_EQ(metrics.size(), 2u);
    auto const& speed = TestContent::pumpOf(m_engine.get()).speed;
    EXPECT_EQ(metrics[0].field.get(), &speed);
    EXPECT_EQ(metrics[0].interval, 0u);
    EXPECT_FALSE(metrics[0].onChanged);
    EXPECT_EQ(manager().getUniqueNameForMetric(&speed), "Truck.Engine.Inputs.speed");
    EXPECT_EQ(manager().getUniqueNameForMetric(nullptr), "");

    // These edits touch a local list. They reach the manager through updateMetricField, and
    // fetching the list again shows that only the first metric changed.
    metrics[0].interval = 5;
    metrics[0].onChanged = true;
    manager().updateMetricField(metrics[0]);
    metrics = manager().getMetricsData(m_engine.get());
    EXPECT_EQ(metrics[0].interval, 5u);
    EXPECT_TRUE(metrics[0].onChanged);
    EXPECT_EQ(metrics[1].interval, 0u);

    report(0, {});
    EXPECT_TRUE(manager().getMetrics().empty());
    m_application->update();
    EXPECT_EQ(changes, 3);
}

TEST_F(MetricsManagerTest, HoldsWhatThePluginAnswersToItsRequests)
{
    QvUuid const session;
    // Both variables start with values that differ from the expected ones, so a request that never
    // arrives is noticed.
    QvUuid requestedSession = QvUuid::NullUuid();
    bool requestedCollection = false;
    EventManager* const events = m_application->getApplicationContext().getEventManager();
    auto const sessionListener = events->registerListener(
        MetricsManagerImplementation::kMetricsSetSessionId, [&](EventData const& data) { data >> requestedSession; });
    auto const collectionListener = events->registerListener(MetricsManagerImplementation::kMetricsEnableCollection,
        [&](EventData const& data) { data >> requestedCollection; });
    manager().setSessionId(session);
    manager().enableMetricsCollection(true);
    m_application->update();
    EXPECT_EQ(requestedSession, session);
    EXPECT_TRUE(requestedCollection);
    // Asking changes nothing in the manager itself; its getters follow the status event sent
    // below.
    EXPECT_EQ(manager().getSessionId(), QvUuid::NullUuid());
    EXPECT_FALSE(manager().metricsCollectionEnabled());

    EventData status;
    // The order is fixed: the collection flag first, then the session.
    status << true << session;
    EventManagerInternal::sendEventLocallyImmediately(MetricsManagerImplementation::kMetricsStatus, status);
    EXPECT_EQ(manager().getSessionId(), session);
    EXPECT_TRUE(manager().metricsCollectionEnabled());
}

TEST_F(MetricsManagerTest, BringsScoringContentToAllProcesses)
{
    using Broadcaster = ExtensionBroadcasterImplementation;
    InMemoryNetwork network;
    // Returns the push and pop events sent since the previous call. Exchanging the batches for an
    // empty list is what keeps earlier events out of later comparisons.
    auto const sent = [&] {
        m_application->update();
        m_application->update();
        std::vector<EventId> ids;
        for (auto const& batch : std::exchange(network.channel().batches, {})) {
            for (QvSimEvent const& event : batch) {
                EventId const id(event.ID());
                if (id == Broadcaster::kPushExtensionEvent || id == Broadcaster::kPopExtensionEvent) {
                    ids.push_back(id);
                }
            }
        }
        return ids;
    };
    using Events = std::vector<EventId>;
    // Discards whatever the setup of the fixture has sent.
    sent();

    auto const score = TestContent::makeBox("Score");
    auto const rule = TestContent::makePump("Rule");
    EXPECT_TRUE(manager().addObject(score.get()));
    // A duplicate is refused and adds no second push, so exactly one is expected next.
    EXPECT_FALSE(manager().addObject(score.get()));
    EXPECT_EQ(sent(), Events{Broadcaster::kPushExtensionEvent});
    EXPECT_TRUE(manager().addScoringRule(score.get(), rule.get()));
    EXPECT_EQ(sent(), Events{Broadcaster::kPushExtensionEvent});
    manager().removeScoringRule(score.get(), rule.get());
    EXPECT_EQ(score->getExtensionCount(), 0u);
    EXPECT_EQ(sent(), Events{Broadcaster::kPopExtensionEvent});

    // Removed before the other processes were told.
    EXPECT_TRUE(manager().addScoringRule(score.get(), rule.get()));
    // With no update between adding and removing, the push is never sent, but the pop still is.
    manager().removeScoringRule(score.get(), rule.get());
    EXPECT_EQ(sent(), Events{Broadcaster::kPopExtensionEvent});
    EXPECT_TRUE(manager().removeObject(score.get()));
    EXPECT_FALSE(score->getOwner());
    EXPECT_FALSE(manager().removeObject(nullptr));
}
