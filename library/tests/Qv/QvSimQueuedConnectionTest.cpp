/*
 * Checks that a queued connection carries values from a source field to a sink of another type,
 * not at once but when the dispatcher hands out its local events. The fixture holds these events
 * back, so a test can first change or destroy fields and connections and then call
 * dispatchLocalEvents() to see what arrives. A value on its way needs its sink and some remaining
 * connection, but not the connection that queued it. Events that others send under the same id
 * must change nothing, and connections may come and go in another thread during a frame.
 */
#include "Qv/QvSimQueuedConnection.h"

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "RecordedLog.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "extensions/QvExtension.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <thread>
#include <vector>

using Qv::QvSimQueuedConnection;
using QvData::Field;
using QvSim::QvEventDispatcher;
using QvSim::QvSimEvent;

namespace {

/// Local events wait for the next frame, as in an application.
class QvSimQueuedConnectionTest : public testing::Test
{
protected:
    QvSimQueuedConnectionTest() { QvEventDispatcher::_enableExternalControl(true); }

    // The switch is static, so it would stay on for the tests that run later in the same process.
    ~QvSimQueuedConnectionTest() override { QvEventDispatcher::_enableExternalControl(false); }

    Qv::QvSmartPtr<QvSim::QvExtension> m_from{new QvSim::QvExtension};
    Qv::QvSmartPtr<QvSim::QvExtension> m_to{new QvSim::QvExtension};
    Field<int> m_source{"source", 1, m_from->getOutputContainer()};
    // Held by pointer because a test destroys it while a value is still on its way to it.
    std::unique_ptr<Field<double>> m_sink = std::make_unique<Field<double>>("sink", 0.0, m_to->getInputContainer());
};

} // namespace

TEST_F(QvSimQueuedConnectionTest, ValuesArriveInOrderWithTheNextFrame)
{
    QvSimQueuedConnection connection(&m_source, m_sink.get());
    EXPECT_TRUE(connection.isValid() && connection.isFeedback() && !connection.isSortable());
    EXPECT_EQ(m_sink->getValue(), 0.0);
    std::vector<double> received;
    m_sink->addObserver([&](QvData::FieldBase const&) { received.push_back(m_sink->getValue()); });
    m_source = 2;
    m_source = 3;
    EXPECT_TRUE(received.empty());
    QvEventDispatcher::dispatchLocalEvents();
    // The 1 is the value that the source had when it was connected. It was queued before the
    // observer was added and is still seen, since nothing is delivered before the dispatch.
    EXPECT_EQ(received, (std::vector<double>{1, 2, 3}));
}

TEST_F(QvSimQueuedConnectionTest, ValuesOnTheirWaySurviveTheirConnectionButNotTheirSink)
{
    Field<int> other("other", 0, m_to->getInputContainer());
    // While this connection exists, passing is not the last one, so what passing has queued is
    // still delivered after its end.
    QvSimQueuedConnection const keepsTheHandler(&m_source, &other);
    {
        QvSimQueuedConnection const passing(&m_source, m_sink.get());
    }
    QvEventDispatcher::dispatchLocalEvents();
    EXPECT_EQ(m_sink->getValue(), 1.0);

    {
        QvSimQueuedConnection const passing(&m_source, m_sink.get());
    }
    // The sink goes before its value arrives. Dispatching must drop the value and not touch the
    // destroyed field.
    m_sink.reset();
    QvEventDispatcher::dispatchLocalEvents();
}

TEST_F(QvSimQueuedConnectionTest, ValuesGoWithTheLastConnection)
{
    {
        QvSimQueuedConnection const passing(&m_source, m_sink.get());
    }
    QvEventDispatcher::dispatchLocalEvents();
    EXPECT_EQ(m_sink->getValue(), 0.0);
}

TEST_F(QvSimQueuedConnectionTest, OtherProcessesReachNoValue)
{
    QvSimQueuedConnection const connection(&m_source, m_sink.get());
    std::int32_t const id = QvSimQueuedConnection::kQueuedConnectionEvent;
    for (int ticket = 0; ticket < 100; ++ticket) {
        std::vector<std::uint8_t> const payload{static_cast<std::uint8_t>(ticket), 0, 0, 0, 0, 0, 0, 0};
        QvEventDispatcher::sendEventLocallyImmediately(QvSimEvent(id, "somebody else", payload));
    }
    // Two numbers make 16 bytes, so the longest payload below, of 9 bytes, still lies inside the
    // array.
    std::uint64_t const noTicket[] = {~std::uint64_t(0), 0};
    RecordedLog const log(Qv::eLogError);
    for (std::size_t const size : {0, 7, 8, 9}) {
        QvEventDispatcher::sendEventLocallyImmediately(QvSimEvent(id, size, noTicket));
    }
    EXPECT_TRUE(log.messages().empty()); // In an application an error would end the frame.
    EXPECT_EQ(m_sink->getValue(), 0.0);
    QvEventDispatcher::dispatchLocalEvents();
    // The value that the connection queued at its start has waited through all these events and
    // must neither be lost nor come early.
    EXPECT_EQ(m_sink->getValue(), 1.0);
}

TEST_F(QvSimQueuedConnectionTest, FieldsThatDoNotConvertAreNotConnected)
{
    QvData::Container container("container", m_to->getInputContainer());
    RecordedLog const log(Qv::eLogDebug);
    QvSimQueuedConnection connection(&m_source, &container);
    EXPECT_FALSE(connection.isValid());
    EXPECT_EQ(connection.getSource(), nullptr);
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "QvSimQueuedConnection: could not create connection from " + m_source.getPath() +
                                          " -> " + container.getPath() + ". Check that types match. \n");
}

/// As threads do that read devices: each connects a field of its own to one of the simulation.
TEST_F(QvSimQueuedConnectionTest, ConnectionsOfOtherThreadsComeAndGoDuringFrames)
{
    std::atomic<bool> isDone = false;
    std::thread thread([&] {
        Field<int> source;
        for (int i = 0; i < 5000; ++i) {
            QvSimQueuedConnection const connection(&source, m_sink.get());
        }
        // Set last, so the frames go on until the thread has dropped its final connection.
        isDone = true;
    });
    while (!isDone) {
        QvEventDispatcher::dispatchLocalEvents();
    }
    thread.join();
}
