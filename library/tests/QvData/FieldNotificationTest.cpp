/*
 * Checks that a change can be reported even when a callback changes the tree under it. The
 * fixture's callbacks record their calls, and the one whose place matches m_place also runs
 * m_action, which lets a test interrupt the report at a chosen point. Group and speed are made
 * with new and marked deletable, so that containers may really delete them. After such an action
 * the test's own pointers may dangle and are replaced or left alone.
 */
#include "CountedAllocations.h"
#include "QvData/Container.h"
#include "QvData/Field.h"
#include "QvData/Reference.h"
#include "RecordingConnection.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>

/// Observers that destroy, move or throw while a change is on its way, and what a change costs.

using QvData::Container;
using QvData::Field;
using QvData::FieldBase;

namespace {

/// top / group / speed, told in this order: the speed's connection, top's observer, the group's, the speed's own two.
class FieldNotificationTest : public ::testing::Test
{
protected:
    using Observer = std::function<void(FieldBase const&)>;

    FieldNotificationTest()
    {
        m_speed->_setDeletable(true);
        new RecordingConnection(*m_speed, m_sink, note("connection"));
        m_top.addObserver(note("top"));
        m_group->_setDeletable(true);
        m_group->addObserver(note("group"));
        m_speed->addObserver(note("first"));
        m_speed->addObserver(note("second"));
    }

    /// Notes the call and, when it is the place that the test has chosen, runs the test's action.
    Observer note(std::string const& place)
    {
        return [this, place](FieldBase const& source) {
            m_calls += place + "(" + source.getID().str() + ") ";
            if (place == m_place) {
                // Cleared before the action runs, because the action causes reports of its own.
                // Removing speed from within "top", for example, calls this same observer again
                // for group, and the action would start a second time.
                m_place.clear();
                m_action();
            }
        };
    }

    std::string m_calls;
    std::string m_place;
    std::function<void()> m_action;
    // Declared before m_top and therefore destroyed after it, so the sink is still there while the
    // tree is taken down.
    Field<int> m_sink{"sink", nullptr};
    Container m_top{"top", nullptr};
    Container* m_group = new Container("group", &m_top);
    Field<int>* m_speed = new Field<int>("speed", m_group);
};

TEST_F(FieldNotificationTest, NobodyHearsOfAFieldThatDiedOnTheWay)
{
    struct Case
    {
        char const* place;
        char const* calls;
    };

    // The containers report their own change when the field leaves them.
    for (Case const& expected : {
             // Here top's observer removes speed. The removal reports group as changed to both
             // containers, and then the original report ends: group(speed) is missing although the
             // group itself is still alive.
             Case{"connection", "connection(speed) top(group) group(group) "},
             Case{"top", "connection(speed) top(speed) top(group) group(group) "},
             Case{"group", "connection(speed) top(speed) group(speed) top(group) group(group) "},
             Case{"first", "connection(speed) top(speed) group(speed) first(speed) top(group) group(group) "},
         }) {
        SCOPED_TRACE(expected.place);
        m_place = expected.place;
        m_action = [this] { m_group->removeField("speed"); };
        *m_speed = 1;
        EXPECT_EQ(m_calls, expected.calls);

        // The removal deleted the old field, so each round needs a new one with its connection and
        // observers. The calls are cleared last, once the setup is done.
        m_speed = new Field<int>("speed", m_group);
        m_speed->_setDeletable(true);
        new RecordingConnection(*m_speed, m_sink, note("connection"));
        m_speed->addObserver(note("first"));
        m_speed->addObserver(note("second"));
        m_calls.clear();
    }
}

TEST_F(FieldNotificationTest, AContainerMayDieWithTheFieldThatChanged)
{
    for (char const* place : {"connection", "top", "group", "first"}) {
        SCOPED_TRACE(place);
        Container top("top", nullptr);
        auto* const group = new Container("group", &top);
        group->_setDeletable(true);
        auto* const speed = new Field<int>("speed", group);
        speed->_setDeletable(true);
        m_place = place;
        m_action = [&] { top.clear(); };
        new RecordingConnection(*speed, m_sink, note("connection"));
        top.addObserver(note("top"));
        group->addObserver(note("group"));
        speed->addObserver(note("first"));
        speed->addObserver([](FieldBase const&) { FAIL() << "the field is gone"; });
        *speed = 1;
        EXPECT_TRUE(top.empty());
    }
}

TEST_F(FieldNotificationTest, AContainerMayDieWhileItsFieldsAreChanged)
{
    Container other("other", nullptr);
    for (char const* const id : {"a", "b", "c"}) {
        other.addField(id, QvData::Types::kIntegerType)->setValue<int>(7);
    }
    struct Case
    {
        char const* operation;
        std::function<void(Container&)> run;
    };
    for (Case const& tested : {
             Case{"clear", [](Container& group) { group.clear(); }},
             Case{"erase", [](Container& group) { group.erase(group.begin()); }},
             Case{"reset", [](Container& group) { group.reset(); }},
             Case{"copyValue", [&](Container& group) { group.copyValue(other); }},
             Case{"initializeFrom", [&](Container& group) { group.initializeFrom(other); }},
             Case{"copyFieldsTo", [&](Container& group) { other.copyFieldsTo(&group); }},
         }) {
        SCOPED_TRACE(tested.operation);
        Container top("top", nullptr);
        auto* const group = static_cast<Container*>(other.clone("group", &top));
        // The clone arrives with the 7s of its model. Setting 1 gives the copying operations a
        // real difference to write, and it happens before the observer is attached, so it is not
        // counted.
        for (FieldBase* const field : *group) {
            field->setValue<int>(1);
        }
        int heard = 0;
        group->addObserver([&](FieldBase const&) {
            // Counting comes first, since the next statement destroys the group whose observer is
            // running. The operation must then stop without touching the group, so one call is
            // expected even though three fields are involved.
            ++heard;
            top.removeField("group");
        });
        tested.run(*group);
        EXPECT_EQ(heard, 1);
        EXPECT_TRUE(top.empty());
    }
}

TEST_F(FieldNotificationTest, AnObserverMayRemoveAllObservers)
{
    m_place = "first";
    // Clearing at the top reaches the observers of the whole tree, so "second" is not called even
    // in the current round. Connections are not observers, and the next change is still told to
    // this one.
    m_action = [this] { m_top._clearObservers(); };
    *m_speed = 1;
    EXPECT_EQ(m_calls, "connection(speed) top(speed) group(speed) first(speed) ");
    *m_speed = 2;
    EXPECT_EQ(m_calls, "connection(speed) top(speed) group(speed) first(speed) connection(speed) ");
}

TEST_F(FieldNotificationTest, APropertyObserverMayRemoveTheFieldThatItHearsOf)
{
    m_group->addPropertyObserver([this](FieldBase const& source) {
        m_calls += source.getID().str();
        m_group->removeField(source.getID());
    });
    m_top.addPropertyObserver([](FieldBase const&) { FAIL() << "the field is gone"; });
    // The group's property observer hears of the new ID and deletes the field, so the report must
    // not go on to top. The rest of the text comes from the value observers, which hear of the
    // removal.
    m_speed->setID("renamed");
    EXPECT_EQ(m_calls, "renamedtop(group) group(group) ");
    EXPECT_TRUE(m_group->empty());
}

TEST_F(FieldNotificationTest, AMoveEndsWhenItsReportRemovesTheNewParent)
{
    auto* const target = new Container("target", &m_top);
    target->_setDeletable(true);
    m_place = "group";
    m_action = [this] { m_top.removeField("target"); };
    // Leaving the old parent is reported before the field joins the new one, and that report
    // deletes the target. The field ends up without a parent, so the test has to delete it.
    EXPECT_FALSE(m_speed->setParent(target));
    EXPECT_EQ(m_speed->getParent(), nullptr);
    delete m_speed;
}

TEST_F(FieldNotificationTest, AFieldArrivesAlsoWhenAnObserverOfItsFormerParentFails)
{
    m_group->addObserver([](FieldBase const&) { throw std::runtime_error("no room"); });
    Container target("target", nullptr);
    // The exception reaches the caller, but only after the move is complete: the field is in
    // target and no longer in group.
    EXPECT_THROW(m_speed->setParent(&target), std::runtime_error);
    EXPECT_EQ(&target["speed"], m_speed);
    EXPECT_TRUE(m_group->empty());
}

TEST_F(FieldNotificationTest, AnAdditionThatIsReportedAtOnceMayBeUndone)
{
    /// Reports additions at once, as an extension does whose application keeps nothing for later.
    struct Root : Container
    {
        Root()
            : Container("root", nullptr)
        {
        }

        void _notifyLater(FieldBase const& field) const override { field.refreshObservers(); }
    } root;

    root.addObserver([&](FieldBase const&) { root.removeField("speed"); });
    // The observer deletes the field before the call returns. The move still counts as done, but
    // m_speed dangles from here on. clone() and insert() would have to hand out the deleted field,
    // so they answer with null and end() instead.
    EXPECT_TRUE(m_speed->setParent(&root));
    EXPECT_TRUE(root.empty());
    EXPECT_EQ(m_group->clone("speed", &root), nullptr);
    EXPECT_TRUE(root.insert(root.begin(), "speed", QvData::Types::kIntegerType) == root.end());
}

TEST_F(FieldNotificationTest, ChangingAValueAllocatesNothing)
{
    Field<int> unwatched("unwatched", nullptr);
    // A hundred characters do not fit into the small buffer that strings usually have inside them.
    // A new buffer or a temporary string would thus show in the count, while a text of equal
    // length can reuse the old one.
    Field<std::string> text("text", std::string(100, 'a'), nullptr);
    std::string const other(100, 'b');

    int heard = 0;
    Container parent("parent", nullptr);
    Field<int> watched("watched", &parent);
    RecordingConnection const connection(watched, m_sink, [&](FieldBase const&) { ++heard; });
    parent.addObserver([&](FieldBase const&) { ++heard; });
    watched.addObserver([&](int) { ++heard; });
    // A first change before counting lets anything that is set up on first use happen outside the
    // measurement. It is heard by the connection and both observers, as is the later change to 2,
    // which makes six calls.
    watched = 1;

    std::size_t const before = sAllocations;
    unwatched = 2;
    text = other;
    text = other.c_str();
    watched = 2;
    EXPECT_EQ(sAllocations, before);
    EXPECT_EQ(heard, 6);
}

} // namespace
