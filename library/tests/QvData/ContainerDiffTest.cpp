/*
 * Checks that a diff of two field trees, applied to the first, makes it equal to the second.
 * diff() replaces the recorded entries with paths to remove, fields to add and fields to modify,
 * and apply() carries them out on a container. Most tests start from the two small trees of the
 * fixture, disturb the target or the diff between these two calls, and then compare the trees.
 * apply() answers false when an entry could not be carried out, but still carries out the others
 * as long as the target exists.
 */
#include "QvData/ContainerDiff.h"

#include "QvData/Proxy.h"
#include "extensions/QvExtension.h"

#include <gtest/gtest.h>

#include <memory>
#include <stdexcept>
#include <string>

using namespace QvData;

namespace {

// The field is marked deletable so that the container destroys it. The reference is good only as
// long as the container keeps the field.
Field<int>& addNumber(Container& container, char const* id, int value)
{
    auto* const field = new Field<int>(id, value, &container);
    field->_setDeletable(true);
    return *field;
}

Container& addGroup(Container& container, char const* id)
{
    auto* const group = new Container(id, &container);
    group->_setDeletable(true);
    return *group;
}

class ContainerDiffTest : public ::testing::Test
{
protected:
    ContainerDiffTest()
    {
        for (Container* const container : {&m_old, &m_new}) {
            addNumber(*container, "same", 1);
            addGroup(*container, "group");
        }
        addNumber(m_old, "gone", 1);
        addNumber(static_cast<Container&>(m_old["group"]), "changed", 1);
        addNumber(static_cast<Container&>(m_new["group"]), "changed", 2);
        addNumber(static_cast<Container&>(m_new["group"]), "new", 3);
        // The child has the same name as the field in which an entry stores its path, so the two
        // must not be mixed up.
        addNumber(addGroup(m_new, "newGroup"), "fieldPath", 4);
    }

    /// The recorded paths: removed, then added, then modified.
    std::string recorded() const
    {
        std::string text;
        for (auto const* const path : m_diff.getRemovedFields().items()) {
            text += "-" + path->getValue() + " ";
        }
        for (auto const* const item : m_diff.getAddedFields().items()) {
            text += "+" + item->getFieldPath() + " ";
        }
        for (auto const* const item : m_diff.getModifiedFields().items()) {
            text += "*" + item->getFieldPath() + " ";
        }
        return text;
    }

    // The roots have different names, which isEqual() must not count as a difference.
    Container m_old{"old", nullptr};
    Container m_new{"newTree", nullptr};
    ContainerDiff m_diff{"diff", nullptr};
};

TEST_F(ContainerDiffTest, TurnsTheFirstTreeIntoTheSecond)
{
    m_diff.diff(m_old, m_new);
    // newGroup is missing as a whole and makes one entry that brings its child along. group is in
    // both trees, so its children get entries of their own.
    EXPECT_EQ(recorded(), "-gone +group.new +newGroup *group.changed ");
    EXPECT_TRUE(m_diff.apply(m_old));
    EXPECT_TRUE(m_old.isEqual(m_new));
    m_diff.diff(m_old, m_new);
    EXPECT_EQ(recorded(), "");
}

TEST_F(ContainerDiffTest, AppliesTheOtherEntriesWhenOneFails)
{
    m_diff.diff(m_old, m_new);
    // The entry that removes "gone" now finds nothing, which makes the result false. The additions
    // and the new value must be applied all the same.
    m_old.removeField("gone");
    EXPECT_FALSE(m_diff.apply(m_old));
    EXPECT_TRUE(m_old.isEqual(m_new));
}

TEST_F(ContainerDiffTest, AddsNoFieldASecondTime)
{
    m_diff.diff(m_old, m_new);
    // group.new is already there with 1 and must become 3. newGroup is there too and must get
    // fieldPath without losing its own child.
    addNumber(static_cast<Container&>(m_old["group"]), "new", 1);
    addNumber(addGroup(m_old, "newGroup"), "own", 5);
    EXPECT_TRUE(m_diff.apply(m_old));
    EXPECT_EQ(m_old.size(), m_new.size());
    EXPECT_TRUE(m_old["group"].isEqual(m_new["group"]));
    EXPECT_EQ(m_old["newGroup"]["fieldPath"].toInteger(), 4);
    EXPECT_EQ(m_old["newGroup"]["own"].toInteger(), 5);
}

TEST_F(ContainerDiffTest, AppliesEverythingWhenAnObserverFails)
{
    addNumber(m_new, "last", 1);
    // "last" is recorded after group.changed, whose observer throws. The trees can only be equal
    // if apply() finishes its entries before the exception leaves it.
    addNumber(m_old, "last", 2);
    m_diff.diff(m_old, m_new);
    m_old["group"]["changed"].addObserver([](FieldBase const&) { throw std::runtime_error("observer"); });
    EXPECT_THROW(m_diff.apply(m_old), std::runtime_error);
    EXPECT_TRUE(m_old.isEqual(m_new));
}

TEST_F(ContainerDiffTest, CopiesOfADiffHoldTheirOwnFields)
{
    m_diff.diff(m_old, m_new);
    ContainerDiff copy("copy", nullptr);
    EXPECT_TRUE(copy.initializeFrom(m_diff));
    // Empties m_diff. The copy would have nothing to apply if it shared the entries.
    m_diff.diff(m_old, m_old);
    EXPECT_TRUE(copy.apply(m_old));
    EXPECT_TRUE(m_old.isEqual(m_new));
}

TEST_F(ContainerDiffTest, ACopyReplacesWhatADiffHeldBefore)
{
    ContainerDiff copy("copy", nullptr);
    Container const empty("empty", nullptr);
    // Fills the copy with entries that add "same", "group" and "gone". None of them may remain
    // when it takes over the other diff.
    copy.diff(empty, m_old);
    m_diff.diff(m_old, m_new);
    EXPECT_TRUE(copy.initializeFrom(m_diff));
    // Without a parent nobody else owns the clone, so the test has to delete it.
    std::unique_ptr<FieldBase> const plain(copy.clone(nullptr));
    ContainerDiff second("second", nullptr);
    EXPECT_TRUE(second.initializeFrom(*plain));
    EXPECT_TRUE(second.apply(m_old));
    EXPECT_TRUE(m_old.isEqual(m_new));
}

TEST_F(ContainerDiffTest, FieldsComeInAnyOrderAndMayHaveDotsInTheirNames)
{
    Container plain("plain", nullptr);
    addNumber(plain, "a.b", 5);
    // Attached after the value, so the path is the second field of the entry and has to be found
    // by its name, not by its position.
    Field<std::string> path("fieldPath", "group.a.b", &plain);
    m_diff.diff(m_old, m_old);
    Container source("source", nullptr);
    // The source has no lists of removed or modified fields, and initializeFrom() must accept
    // that.
    FieldArray<Container> added("AddedFields", &source);
    added.resize(1);
    plain.copyFieldsTo(&added[0]);
    EXPECT_TRUE(m_diff.initializeFrom(source));
    EXPECT_EQ(recorded(), "+group.a.b ");
    EXPECT_TRUE(m_diff.apply(m_old));
    // The path group.a.b must lead to the child "a.b" of group, not to a child "b" of some "a".
    EXPECT_EQ(m_old["group"]["a.b"].toInteger(), 5);
}

TEST_F(ContainerDiffTest, AFieldMayBearTheNameOfThePath)
{
    Container from("from", nullptr);
    Container to("to", nullptr);
    addNumber(to, "fieldPath", 5);
    m_diff.diff(from, to);
    ContainerDiff copy("copy", nullptr);
    copy.initializeFrom(m_diff);
    EXPECT_TRUE(copy.apply(from));
    EXPECT_TRUE(from.isEqual(to));
}

TEST_F(ContainerDiffTest, EndsWhenAnObserverRemovesTheTarget)
{
    m_diff.diff(m_old, m_new);
    Container top("top", nullptr);
    auto* const target = static_cast<Container*>(m_old.clone("target", &top));
    // The first change that the target reports takes it out of top while apply() is still at work
    // on it. apply() must notice this and stop, and the test asks only top afterwards.
    target->addObserver([&](FieldBase const&) { top.removeField("target"); });
    EXPECT_FALSE(m_diff.apply(*target));
    EXPECT_TRUE(top.empty());
}

TEST_F(ContainerDiffTest, ComparesTheFieldsOfExtensions)
{
    Qv::QvSmartPtr<QvSim::QvExtension> const from(new QvSim::QvExtension);
    Qv::QvSmartPtr<QvSim::QvExtension> const to(new QvSim::QvExtension);
    addNumber(*to->getInputContainer(), "speed", 3);
    // The parent of the input container is compared, so the recorded path starts with "Inputs".
    auto& fromFields = *from->getInputContainer()->getParent();
    m_diff.diff(fromFields, *to->getInputContainer()->getParent());
    // Compares just the first entry, which is 14 characters long with its final space. Others may
    // follow.
    EXPECT_EQ(recorded().substr(0, 14), "+Inputs.speed ");
    EXPECT_TRUE(m_diff.apply(fromFields));
    EXPECT_TRUE(from->getInput("speed").isEqual(to->getInput("speed")));
}

TEST_F(ContainerDiffTest, LeavesLinkedFieldsTheirOwnValues)
{
    Qv::QvSmartPtr<QvSim::QvExtension> const from(new QvSim::QvExtension), to(new QvSim::QvExtension);
    for (auto const& extension : {from, to}) {
        Container& inputs = *extension->getInputContainer();
        auto& speed = addNumber(inputs, "speed", 0);
        auto& height = addNumber(inputs, "height", 0);
        auto& proxy = static_cast<Proxy&>(*inputs.addField("both", Types::kProxyType));
        // Both numbers are linked to one proxy. They must end as 3 and 4, so no single value may
        // be passed on to them through the proxy.
        proxy.addLink(&speed);
        proxy.addLink(&height);
    }
    to->getInput("speed").setValue(3);
    to->getInput("height").setValue(4);
    m_diff.diff(*from->getInputContainer(), *to->getInputContainer());
    EXPECT_TRUE(m_diff.apply(*from->getInputContainer()));
    EXPECT_EQ(from->getInput("speed").toInteger(), 3);
    EXPECT_EQ(from->getInput("height").toInteger(), 4);
}

TEST_F(ContainerDiffTest, RestoresTheFieldsOfRowsAndWhatAnotherTypeReplaced)
{
    for (Container* const container : {&m_old, &m_new}) {
        auto* const table = new FieldArray<Container>("table", container);
        table->_setDeletable(true);
        // The old table lacks the third row, so the diff has to add a row as well as change the
        // fields of the first two.
        table->resize(container == &m_old ? 2 : 3);
        addNumber((*table)[0], "speed", 1);
    }
    auto& oldTable = static_cast<FieldArray<Container>&>(m_old["table"]);
    auto& newTable = static_cast<FieldArray<Container>&>(m_new["table"]);
    addNumber(oldTable[0], "surplus", 1);
    // The same name holds a text here and a number in the new tree, so the field has to be
    // replaced, not just given a value.
    oldTable[1].addField("speed", Types::kStringType)->setValue("fast");
    addNumber(newTable[1], "speed", 2);
    addNumber(newTable[2], "speed", 3);
    m_old.addField("text", Types::kStringType);
    addNumber(m_new, "text", 5);
    addGroup(m_old, "list");
    auto* const list = new FieldArray<Field<int>>("list", &m_new);
    list->_setDeletable(true);
    list->add() = 5;
    addNumber(m_old, "last", 1);
    addNumber(m_new, "last", 1);

    m_diff.diff(m_old, m_new);
    EXPECT_TRUE(m_diff.apply(m_old));
    EXPECT_TRUE(m_old.isEqual(m_new));
    EXPECT_EQ(m_old["text"].getType(), Types::kIntegerType);
    EXPECT_TRUE(dynamic_cast<FieldArrayBase*>(&m_old["list"]));
    // The replaced "text" and "list" must take their old places before "last". If they were
    // appended, "last" would not be the second from the end.
    EXPECT_EQ(m_old[m_old.size() - 2].getID(), Qv::QvID("last")) << "the new group comes last";
}

} // namespace
