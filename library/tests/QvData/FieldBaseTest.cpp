/*
 * Checks which observers hear of a field's change, when a field may be renamed or moved, and how
 * the shared invalid field refuses changes. The fixture supplies a tree of top, group and speed. A
 * test attaches observers made by note(), changes something and compares the recorded text with
 * take(), which also empties the record for the next step. The order within such a text is the
 * order of the calls. The last test builds its own trees in two threads instead.
 */
#include "FieldTree.h"
#include "QvData/Container.h"
#include "QvData/Field.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <thread>

using QvData::Container;
using QvData::Field;
using QvData::FieldBase;

namespace {

using FieldBaseTest = FieldTree;

TEST_F(FieldBaseTest, TheStateOfTheOwnerDecidesWhetherObserversHear)
{
    struct State
    {
        char const* name;
        bool editing, active, always, accumulating;
        char const* heard;
    };

    m_speed.addObserver(note("speed"));
    m_top.addObserver(note("top"));
    for (State const& state : {
             State{"editing", true, false, false, false, "top(speed) speed(speed) "},
             State{"active", false, true, false, false, "top(speed) speed(speed) "},
             State{"idle", false, false, false, false, ""},
             State{"only the field always calls", false, false, true, false, "speed(speed) "},
             State{"idle and accumulating", false, false, false, true, ""},
         }) {
        SCOPED_TRACE(state.name);
        m_top._setApplicationModeIsEditing(state.editing);
        m_top._setOwnerIsActive(state.active);
        m_top._setExtensionIsAccumulatingNotifications(state.accumulating);
        // The flag is set on m_speed alone, so in the fourth state m_top stays silent while the
        // field's own observer is called.
        Container::_setAlwaysCallObservers(m_speed, state.always);
        m_speed = m_speed.getValue() + 1;
        EXPECT_EQ(take(), state.heard);
        // An accumulating owner counts as a watcher too: in the last state no observer is called,
        // yet hasWatchers() must be true. The expression *state.heard reads the first character,
        // which is zero for an empty text.
        EXPECT_EQ(m_speed.hasWatchers(), state.accumulating || *state.heard);
    }
}

TEST_F(FieldBaseTest, AnAccumulatingFieldPassesItsChangesUpToTheRoot)
{
    struct Root : Container
    {
        Root()
            : Container("root", nullptr)
        {
        }

        void _notifyChanged(FieldBase const& source) const override { m_received += source.getID().str(); }

        mutable std::string m_received;
    } root;

    Container group("group", &root);
    Field<int> field("field", &group);
    // With editing off and nothing accumulating, the change to 1 stops before the root. Once the
    // root alone has the accumulating flag, the change to 2 climbs through group and arrives with
    // the field itself as its source.
    root._setApplicationModeIsEditing(false);
    field = 1;
    EXPECT_EQ(root.m_received, "");
    root._setExtensionIsAccumulatingNotifications(true);
    field = 2;
    EXPECT_EQ(root.m_received, "field");
}

TEST_F(FieldBaseTest, ParentsThatStopWatchingAreNoLongerTold)
{
    auto const top = m_top.addObserver(note("top"));
    auto const group = m_group.addObserver(note("group"));
    top.destroy();
    m_speed = 1;
    EXPECT_EQ(take(), "group(speed) ") << "the group still watches its children";
    group.destroy();
    EXPECT_FALSE(m_speed.hasWatchers());
}

TEST_F(FieldBaseTest, AChildAddedWhileItsContainersObserverIsMutedReportsToItAfterwards)
{
    auto const observer = m_group.addObserver(note("group"));
    // disconnect() only mutes the observer until connect(), unlike destroy(). The field joins in
    // between and must still learn that its container is watched, or its later change would be
    // lost.
    observer.disconnect();
    Field<int> late("late", &m_group);
    observer.connect();
    late = 1;
    EXPECT_EQ(take(), "group(late) ");
}

TEST_F(FieldBaseTest, OnlyDeletableFieldsAreRenamedAndMoved)
{
    EXPECT_FALSE(m_speed.setID("velocity"));
    EXPECT_FALSE(m_speed.setParent(nullptr));

    std::unique_ptr<FieldBase> const copy(m_speed.clone("copy", &m_group));
    m_top.addObserver(note("top"));
    m_top.addPropertyObserver(note("top property"));
    m_speed.addPropertyObserver(note("speed property"));
    EXPECT_EQ(copy->getPath(), "top.group.copy");
    EXPECT_TRUE(copy->setID("copy"));
    EXPECT_EQ(take(), "");
    EXPECT_TRUE(copy->setID("renamed"));
    EXPECT_EQ(take(), "top property(renamed) ");

    // Leaving is a change of the former parent, so top hears of group and not of the field. The
    // renaming above reached the property observer only.
    EXPECT_TRUE(copy->setParent(nullptr));
    EXPECT_EQ(take(), "top(group) ");
    EXPECT_EQ(copy->getPath(), "renamed");
    EXPECT_FALSE(copy->hasWatchers());
}

TEST_F(FieldBaseTest, AContainerDoesNotMoveIntoItself)
{
    std::unique_ptr<FieldBase> const outer(m_group.clone("outer", nullptr));
    auto* const container = static_cast<Container*>(outer.get());
    auto* const inner = static_cast<Container*>(m_group.clone("inner", container));
    EXPECT_FALSE(container->setParent(container));
    EXPECT_FALSE(container->setParent(inner));
    EXPECT_EQ(container->clone(inner), nullptr);
}

TEST_F(FieldBaseTest, DescriptionAndDimensionAreReportedAsPropertiesOnce)
{
    m_top.addPropertyObserver(note("top"));
    m_speed.addPropertyObserver(note("speed"));
    for (int i = 0; i < 2; ++i) {
        m_speed.setDescription("how fast");
        m_speed.setPhysicalDimension(Qv::QvPhysicalDimension::kLinearSpeed);
    }
    // Two properties times two observers give four calls; the second pass sets equal values and
    // adds none. Property observers are called from the field upwards, while value observers are
    // called from the top down.
    EXPECT_EQ(take(), "speed(speed) top(speed) speed(speed) top(speed) ");
    m_sink.setDescription("how fast");
    EXPECT_EQ(&m_sink.getDescription(), &m_speed.getDescription()) << "equal texts are shared";
}

TEST_F(FieldBaseTest, TheInvalidFieldStaysAsItIs)
{
    FieldBase& invalid = FieldBase::getInvalidField();
    EXPECT_EQ(&m_speed["missing"], &invalid);
    EXPECT_FALSE(invalid.isValid());
    EXPECT_STREQ(invalid.getID().str(), "__Invalid__");
    EXPECT_FALSE(invalid.copyValue(m_speed));
    EXPECT_EQ(invalid.clone(&m_group), nullptr);

    // Failed lookups return this one object by reference, so a setter that took effect here would
    // show up wherever else a lookup fails. The setters are ignored without an error and create no
    // metadata.
    invalid.setDescription("text");
    invalid.setVisible(false);
    invalid.setPhysicalDimension(Qv::QvPhysicalDimension::kLength);
    invalid.setPhysicalDimensionHint(Qv::QvPhysicalDimension::kLengthKm);
    invalid.addObserver(note("invalid"));
    EXPECT_EQ(invalid.getDescription(), "");
    EXPECT_FALSE(invalid.hasInternal());
    EXPECT_EQ(invalid.getPhysicalDimension(), Qv::QvPhysicalDimension::kNone);
    EXPECT_FALSE(invalid.hasWatchers());
}

TEST(FieldTreesTest, EachTreeMayHaveItsOwnThread)
{
    auto const useTree = [] {
        for (int i = 0; i < 200; ++i) {
            Container tree("tree", nullptr);
            FieldBase* const field = tree.addField("field", QvData::Types::kIntegerType);
            int heard = 0;
            tree.addObserver([&](FieldBase const&) { ++heard; });
            // Both threads use the same texts, so the sharing of equal descriptions is exercised
            // across threads although the trees are separate.
            field->setDescription("description " + std::to_string(i));
            field->setVisible(false);
            field->setValue<int>(1);
            EXPECT_EQ(heard, 1);
            std::unique_ptr<FieldBase> const copy(tree.clone(nullptr));
            EXPECT_EQ((*copy)["field"].getDescription(), "description " + std::to_string(i));
        }
    };
    std::thread other(useTree);
    useTree();
    other.join();
}

} // namespace
