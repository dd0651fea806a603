/*
 * Checks the life of connections between fields: when they are told of a change, how listeners
 * hear of attaching and detaching, and what happens when a callback ends a connection, throws or
 * removes fields. A connection attaches itself to its source and sink when it is made and detaches
 * when it is destroyed, so the tests steer the events by scope and ownership. Callbacks append to
 * a text or count, which is then compared.
 */
#include "FieldTree.h"
#include "QvData/Container.h"
#include "QvData/Field.h"
#include "QvData/FieldListener.h"
#include "RecordingConnection.h"

#include <gtest/gtest.h>

#include <memory>
#include <stdexcept>
#include <string>
#include <utility>

using QvData::Container;
using QvData::Field;
using QvData::FieldBase;

namespace {

using FieldConnectionsTest = FieldTree;

TEST_F(FieldConnectionsTest, TellsConnectionsThenParentsThenItsOwnObservers)
{
    m_speed.addObserver(note("speed 1"));
    m_speed.addObserver(note("speed 2"));
    m_group.addObserver(note("group"));
    m_top.addObserver(note("top"));
    RecordingConnection const fromTop(m_top, m_sink, note("top connection"));
    RecordingConnection const fromSpeed(m_speed, m_sink, note("speed connection"));

    m_speed = 3;
    // Connections are told from the field outwards, then observers from the top container inwards,
    // and finally the field's own in the order they were added. The second assignment of 3 changes
    // nothing and is silent.
    EXPECT_EQ(take(), "speed connection(speed) top connection(speed) top(speed) group(speed) speed 1(speed) "
                      "speed 2(speed) ");
    m_speed = 3;
    EXPECT_EQ(take(), "");
}

TEST_F(FieldConnectionsTest, AConnectionMayEndAnotherWhileTheyAreTold)
{
    std::unique_ptr<RecordingConnection> second;
    // The first connection destroys the second while the list is being walked. The second must not
    // be called any more, and the third must not be skipped, so two changes give two calls of the
    // third. On the second change the pointer is already null.
    RecordingConnection const first(m_speed, m_sink, [&](FieldBase const&) { second = nullptr; });
    second = std::make_unique<RecordingConnection>(m_speed, m_sink, note("second"));
    RecordingConnection const third(m_speed, m_sink, note("third"));
    m_speed = 1;
    m_speed = 2;
    EXPECT_EQ(take(), "third(speed) third(speed) ");
    EXPECT_EQ(m_speed._getOutgoingConnections().size(), 2u);
}

TEST_F(FieldConnectionsTest, ListenersHearOfEveryAttachAndDetach)
{
    struct Listener : QvData::FieldListener
    {
        void onIncomingConnectionAdded(Qv::QvConnectionBase*) override { m_calls += "+in "; }

        void onIncomingConnectionRemoved(Qv::QvConnectionBase*) override { m_calls += "-in "; }

        void onOutgoingConnectionAdded(Qv::QvConnectionBase*) override { m_calls += "+out "; }

        void onOutgoingConnectionRemoved(Qv::QvConnectionBase*) override { m_calls += "-out "; }

        std::string m_calls;
    } listener;

    m_speed.registerListener(&listener);
    m_speed.registerListener(&listener);
    {
        RecordingConnection out(m_speed, m_sink, note(""));
        RecordingConnection const in(m_sink, m_speed, note(""));
        // Constructing the connection already attached it. Adding it again tells the listener once
        // more but leaves a single entry, so there is only one "-out" later. The listener was also
        // registered twice, yet it hears each event once.
        m_speed._addConnection(&out);
        EXPECT_EQ(m_speed._getOutgoingConnections().size(), 1u);
        EXPECT_TRUE(m_speed.isReadOnlyHint()) << "a connection feeds it";
    }
    EXPECT_EQ(listener.m_calls, "+out +in +out -in -out ");
    m_speed.unregisterListener(&listener);
    RecordingConnection const unheard(m_speed, m_sink, note(""));
    EXPECT_EQ(listener.m_calls, "+out +in +out -in -out ");
}

TEST_F(FieldConnectionsTest, AConnectionEndsAlsoWhenAListenerFails)
{
    struct Listener : QvData::FieldListener
    {
        void onIncomingConnectionRemoved(Qv::QvConnectionBase*) override
        {
            ++m_calls;
            throw std::runtime_error("no room");
        }

        int m_calls = 0;
    } first, second;

    m_sink.registerListener(&first);
    m_sink.registerListener(&second);
    // The temporary pointer destroys the connection at the end of this statement. An exception
    // leaving a destructor would normally end the program, so the failure has to be held back, and
    // the second listener must still be told.
    std::make_unique<RecordingConnection>(m_speed, m_sink, note(""));
    EXPECT_EQ(first.m_calls, 1);
    EXPECT_EQ(second.m_calls, 1);
    EXPECT_FALSE(m_speed._hasOutgoingConnections());
    m_sink.unregisterListener(&first);
    m_sink.unregisterListener(&second);
}

TEST_F(FieldConnectionsTest, AListenerMayRemoveTheFieldsThatLostTheirConnection)
{
    struct Remover : QvData::FieldListener
    {
        void onOutgoingConnectionRemoved(Qv::QvConnectionBase* connection) override
        {
            // Source and sink are both fetched before the loop body runs, because removing the
            // first field may leave the connection unusable. Both fields still need their parent
            // at this moment.
            for (FieldBase* const field : {connection->getSource(), connection->getSink()}) {
                field->getParent()->removeField(field->getID());
            }
        }
    } remover;

    struct Case
    {
        char const* cause;
        std::function<void(Container& group, FieldBase& source, FieldBase& sink)> run;
    };
    Case const cases[] = {
        {"removal of the source", [](Container& group, auto&, auto&) { group.removeField("source"); }},
        {"removal of the sink", [](Container& group, auto&, auto&) { group.removeField("sink"); }},
        {"deletion of the source", [](Container&, FieldBase& source, auto&) { delete &source; }},
        {"deletion of the sink", [](Container&, auto&, FieldBase& sink) { delete &sink; }},
        {"removal of all", [](Container& group, auto&, auto&) { group.clear(); }},
        {"removal of the group", [](Container& group, auto&, auto&) { group.getParent()->clear(); }},
    };
    for (Case const& tested : cases) {
        SCOPED_TRACE(tested.cause);
        Container top("top", nullptr);
        auto* const group = static_cast<Container*>(top.addField("group", QvData::Types::kContainerType));
        FieldBase* const source = group->addField("source", QvData::Types::kIntegerType);
        FieldBase* const sink = group->addField("sink", QvData::Types::kIntegerType);
        source->registerListener(&remover);
        new RecordingConnection(*source, *sink, note(""));
        tested.run(*group, *source, *sink);
        // The order matters: when the whole group was removed, its pointer dangles, and the test
        // of top keeps it from being followed.
        EXPECT_TRUE(top.empty() || group->empty());
    }
}

} // namespace
