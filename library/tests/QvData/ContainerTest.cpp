/*
 * Checks how a container looks up, owns, orders, copies and reports its child fields. Lookups by
 * name, index or path must answer without creating anything, and give the same results in large
 * containers as in small ones. Deletable children are destroyed with their container, while others
 * are only detached. An observer hears of a removal at once, but an addition is passed to
 * _notifyLater() of the root, which the Root type here records. Several tests therefore let
 * observers throw or remove fields in the middle of an operation.
 */
#include "QvData/Container.h"
#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "QvData/FieldVisitor.h"
#include "QvData/Reference.h"
#include "QvData/Vector.h"
#include "QvPlatform/UniqueNamesCollection.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <utility>

using QvData::Container;
using QvData::Field;
using QvData::FieldBase;

namespace {

/// The root of a tree, which notes what is to be reported later.
struct Root : Container
{
    Root()
        : Container("root", nullptr)
    {
    }

    // Only notes the name of the field, so a test can tell what was put off from what observers
    // heard at once. The method is const, hence the mutable text.
    void _notifyLater(FieldBase const& field) const override { m_later += std::string(field.getID().str()) + " "; }

    mutable std::string m_later;
};

// The names in the order of the children, each followed by a space.
std::string names(Container const& container)
{
    std::string text;
    for (FieldBase const* const child : container.getChildren()) {
        text += std::string(child->getID().str()) + " ";
    }
    return text;
}

// Deletable, so the parent destroys it. With a null parent it belongs to nobody until a container
// takes it.
Field<int>* makeField(char const* id, int value, Container* parent)
{
    auto* const field = new Field<int>(id, value, parent);
    field->_setDeletable(true);
    return field;
}

TEST(ContainerTest, LookupsAnswerTheInvalidFieldAndCreateNothing)
{
    Container container("container", nullptr);
    Field<int> a("a", &container);
    EXPECT_EQ(&container["a"], &a);
    EXPECT_EQ(&container[0], &a);
    EXPECT_FALSE(container["b"].isValid());
    // Index 1 is one past the only child, and it also gives the invalid field.
    EXPECT_FALSE(container.at(1).isValid());
    EXPECT_TRUE(container.find("b") == container.end());
    EXPECT_EQ(container.size(), 1u);
}

TEST(ContainerTest, FindsFieldsByPathEvenWhenNamesHoldDots)
{
    Container top("top", nullptr);
    // Matches the start of "a.b.c" but has no child "b". The search must not give up here but go
    // on to the child named "a.b".
    Container wrong("a", &top);
    Container dotted("a.b", &top);
    Container group("group", &top);
    Field<int> c("c", &dotted);
    Field<int> speed("speed", &group);
    Field<int> speedometer("speedometer", &group);
    EXPECT_EQ(top.findFieldFromPath("top.group.speedometer"), &speedometer);
    // A path starts with the name of the root, even when a container further down is asked.
    EXPECT_EQ(group.findFieldFromPath("top.group.speed"), &speed);
    EXPECT_EQ(top.findFieldFromPath("top.a.b.c"), &c);

    // Large containers, which are not searched, find the same.
    for (int i = 0; i < 100; ++i) {
        top.addField(Qv::QvID("group." + std::to_string(i)), QvData::Types::kContainerType);
    }
    EXPECT_EQ(top.findFieldFromPath("top.group.speedometer"), &speedometer);
    EXPECT_EQ(top.findFieldFromPath("top.a.b.c"), &c);
    // "group" exists but has no child "7", so the name with the dot must be found instead.
    EXPECT_EQ(top.findFieldFromPath("top.group.7"), &top["group.7"]);
    // In turn: nothing, the root alone, a dot with no name behind it, part of a name, a step below
    // a plain number, and a path without the root.
    for (char const* path : {"", "top", "top.", "top.group.speedo", "top.group.speed.x", "group.speed"}) {
        EXPECT_EQ(top.findFieldFromPath(path), nullptr) << path;
    }
}

TEST(ContainerTest, DeletesDeletableChildrenAndDetachesTheOthers)
{
    // Outlives the container, so the test can still ask it for its parent at the end.
    Field<int> declared("declared", nullptr);
    {
        Container container("container", nullptr);
        QvData::Reference<FieldBase> const removed(makeField("removed", 0, &container));
        makeField("left", 0, &container);
        EXPECT_TRUE(container._addField(&declared));
        EXPECT_FALSE(container._addField(&declared));
        EXPECT_TRUE(container.removeField("removed"));
        // The reference turns null when its field is destroyed, which shows that removing also
        // deletes.
        EXPECT_EQ(removed.get(), nullptr);
        EXPECT_FALSE(container.removeField("removed"));
        EXPECT_EQ(names(container), "left declared ");
    }
    EXPECT_EQ(declared.getParent(), nullptr);
}

TEST(ContainerTest, AFieldHasOneParent)
{
    Container first("first", nullptr);
    Container second("second", nullptr);
    Field<int> field("field", &first);
    // Taking the field in must also take it out of its former parent, or two containers would list
    // it.
    EXPECT_TRUE(second._addField(&field));
    EXPECT_TRUE(first.empty());
    EXPECT_EQ(field.getParent(), &second);
}

TEST(ContainerTest, ReportsRemovalsAtOnceAndAdditionsLater)
{
    Root root;
    Container group("group", &root);
    std::string changes;
    Field<int> unwatched("unwatched", &group);
    // Nobody observes the group yet, so there is nothing to report, not even later.
    EXPECT_EQ(root.m_later, "");

    auto const observer =
        group.addObserver([&](FieldBase const& field) { changes += std::string(field.getID().str()) + " "; });
    makeField("watched", 0, &group);
    EXPECT_EQ(root.m_later, "group ");
    EXPECT_EQ(changes, "");
    group.removeField("watched");
    // What the observer is given is the container that changed, not the child that went.
    EXPECT_EQ(changes, "group ");

    observer.disconnect();
    makeField("muted", 0, &group);
    EXPECT_EQ(root.m_later, "group ");
}

TEST(ContainerTest, GivesInternalIdentifiersThatAreUniqueAmongTheChildren)
{
    Container source("source", nullptr);
    for (char const* id : {"1", "2", "3", "4", "5", "6", "7"}) {
        makeField(id, 0, &source);
    }
    Container target("target", nullptr);
    auto const identifierOf = [&](FieldBase* field) {
        target._addField(field);
        return field->_getInternalIdentifier();
    };
    // Numbers start at 1. A field that moves here keeps its number if it is free, as 7 and 3 do
    // below.
    EXPECT_EQ(identifierOf(makeField("a", 0, nullptr)), 1u);
    EXPECT_EQ(identifierOf(makeField("b", 0, nullptr)), 2u);
    EXPECT_EQ(identifierOf(&source["7"]), 7u);
    EXPECT_EQ(identifierOf(&source["3"]), 3u);
    std::unique_ptr<FieldBase> const twin(target["7"].clone("twin", nullptr));
    twin->setParent(&target);
    // The twin gets 8, one past the highest number in use, although 4 is free.
    EXPECT_EQ(twin->_getInternalIdentifier(), 8u);
    EXPECT_EQ(target.getFieldByInternalIdentifier(7), &target["7"]);
}

/// Names come, go, change and repeat: every lookup answers what a search of the children does.
TEST(ContainerTest, LargeContainersFindWhatSmallOnesDo)
{
    // The fixed seed repeats the same steps in each run, so a failure can be looked into.
    std::mt19937 random(1);
    // The limit must not be 0, as the remainder would be undefined. The container starts with 100
    // children, and two of the five kinds of steps add one while one kind removes one.
    auto const below = [&](std::size_t limit) { return random() % limit; };
    // Only 300 numbers are drawn from, so names often meet one that exists. About one in twenty
    // lacks the underscore.
    auto const anyName = [&] { return Qv::QvID((below(20) == 0 ? "a" : "a_") + std::to_string(below(300))); };
    Container container("container", nullptr);
    Container spares("spares", nullptr);
    for (int i = 0; i < 100; ++i) {
        container.addField(Qv::QvID("a_" + std::to_string(i)), QvData::Types::kIntegerType);
        makeField("spare", 0, &spares);
    }

    auto const expectSameAnswers = [&](Qv::QvID const& name) {
        auto const& children = container.getChildren();
        auto const found = std::find_if(
            children.begin(), children.end(), [&](FieldBase const* child) { return child->getID() == name; });
        // When several children share the name, the first one counts. When none has it, the
        // answers are the invalid field and end(), whose distance from the start is the number of
        // children.
        EXPECT_EQ(&container[name], found == children.end() ? &FieldBase::getInvalidField() : *found);
        EXPECT_EQ(container.find(name) - container.begin(), found - children.begin());
    };
    // Works out the expected name independently: a fresh collection learns the names of all
    // children and then makes the given one unique.
    auto const expectUniqueName = [&](Qv::QvID const& name) {
        QvSim::StringUtils::UniqueNamesCollection names;
        for (FieldBase const* const child : container.getChildren()) {
            names.add(child->getID().str());
        }
        EXPECT_EQ(container.getUniqueFieldId(name).str(), names.add(name.str()));
    };
    for (int step = 0; step < 3000; ++step) {
        std::size_t const index = below(container.size());
        switch (below(5)) {
        case 0:
            container.removeField(container[index].getID());
            break;
        case 1:
            container[index].setID(container.getUniqueFieldId(anyName()));
            break;
        case 2:
            // Only in the second half of the steps may several children have one name.
            container[index].setID(step < 1500 ? container.getUniqueFieldId(anyName()) : anyName());
            break;
        case 3:
            // Goes in at any place and shifts the children behind it, so positions that are
            // remembered for lookups have to follow.
            container.insert(container.begin() + index, container.getUniqueFieldId("a"), QvData::Types::kIntegerType);
            break;
        default:
            spares[below(spares.size())].clone(container.getUniqueFieldId(anyName()), &container);
        }
        expectSameAnswers(anyName());
        if (step % 16 == 0) {
            expectUniqueName("a");
        }
    }
    // A set keeps equal numbers once, so equal sizes show that no two children share an
    // identifier, even after many clones of the same spares.
    std::set<unsigned int> identifiers;
    for (FieldBase const* const child : container.getChildren()) {
        identifiers.insert(child->_getInternalIdentifier());
    }
    EXPECT_EQ(identifiers.size(), container.size());
}

TEST(ContainerTest, MovesAChildAndShiftsThoseBetween)
{
    Container container("container", nullptr);
    for (char const* id : {"a", "b", "c", "d"}) {
        makeField(id, 0, &container);
    }
    EXPECT_EQ((*container.moveField(container.begin(), "d"))->getID(), Qv::QvID("d"));
    EXPECT_EQ(names(container), "d a b c ");
    // The position is where the child stands afterwards: "d" leaves the front, "a" and "b" move
    // up, and "d" comes to index 2.
    container.moveField(container.begin() + 2, "d");
    EXPECT_EQ(names(container), "a b d c ");
    EXPECT_TRUE(container.moveField(container.begin(), "missing") == container.end());
}

TEST(ContainerTest, CopiesComparesAndMergesByName)
{
    Container source("source", nullptr, QvData::Types::kOutput);
    makeField("a", 1, &source);
    makeField("b", 2, &source);
    Container inner("inner", &source);
    makeField("c", 3, &inner);

    Container parent("parent", nullptr, QvData::Types::kInput);
    auto* const copy = static_cast<Container*>(source.clone(&parent));
    EXPECT_EQ(copy->getFieldType(), QvData::Types::kInput) << "a clone takes the role of its parent";
    EXPECT_TRUE(copy->isEqual(source));
    // From here on the two have different orders, so the comparisons and the copying below have to
    // match children by name.
    copy->moveField(copy->begin(), "b");
    EXPECT_TRUE(source.isEqual(*copy)) << "the order does not matter";

    static_cast<Field<int>&>((*copy)["inner"]["c"]).setValue(30);
    EXPECT_FALSE(source.isEqual(*copy));
    EXPECT_TRUE(source.copyValue(*copy));
    EXPECT_EQ(static_cast<Field<int>&>(inner["c"]).getValue(), 30);
    // A single number cannot be copied into a container, and the result says so.
    EXPECT_FALSE(source.copyValue(inner["c"]));

    Container target("target", nullptr);
    makeField("a", 0, &target);
    Container targetInner("inner", &target);
    source.copyFieldsTo(&target);
    // "a" and "inner" exist in the target and keep their places. Their contents are taken over,
    // and just "b" is appended.
    EXPECT_EQ(names(target), "a inner b ");
    EXPECT_EQ(names(targetInner), "c ");
    EXPECT_EQ(static_cast<Field<int>&>(target["a"]).getValue(), 1);
}

TEST(ContainerTest, NobodyHearsOfAnIncompleteCopy)
{
    Container source("source", nullptr);
    QvData::FieldArray<Field<int>> array("array", &source);
    // Filling the list in the copy is a change. It must happen before the copy belongs to top, or
    // the observer there would hear of it.
    array.add() = 1;
    Container top("top", nullptr);
    top.addObserver([](FieldBase const&) { FAIL() << "an addition is reported later"; });
    auto const* const copy = static_cast<Container*>(source.clone(&top));
    EXPECT_EQ(copy->getParent(), &top);
    EXPECT_TRUE(copy->isEqual(source));
}

TEST(ContainerTest, WhoHearsOfTheCopyOfAListFindsItWholeAndMayDestroyIt)
{
    Container parent("parent", nullptr);
    QvData::FieldArray<Field<int>> array("array", nullptr);
    array.resize(2);
    array[1] = 5;
    QvData::FieldArray<Container> containers("containers", nullptr);
    containers.resize(2);
    QvData::Vector<int> vector("vector", nullptr);
    vector.setElements({1, 2});

    FieldBase const* source = nullptr;
    bool isHeard = false;
    parent.addObserver([&](FieldBase const&) {
        // removeField() below reports at once and so calls this observer again, when the copy is
        // no longer there. Without this check it would count and compare a missing field.
        if (parent["copy"].isValid()) {
            isHeard = true;
            EXPECT_TRUE(parent["copy"].isEqual(*source));
            parent.removeField("copy");
        }
    });
    auto const clone = [&](FieldBase const& list) {
        source = &list;
        return list.clone("copy", &parent);
    };
    // The observer has already removed the copy, so clone() must return null and not a pointer to
    // a destroyed field.
    EXPECT_EQ(clone(array), nullptr);
    // Also resets the flag, so the next kind of list has to be heard by itself.
    EXPECT_TRUE(std::exchange(isHeard, false));
    EXPECT_EQ(clone(vector), nullptr);
    EXPECT_TRUE(std::exchange(isHeard, false));
    source = &containers;
    EXPECT_EQ(containers._cloneForSerialization("copy", &parent), nullptr);
    EXPECT_TRUE(isHeard);
}

TEST(ContainerTest, DestroysItsChildrenEvenWhenAnObserverThrows)
{
    for (bool const isStandard : {true, false}) {
        Container top("top", nullptr);
        top.addObserver([&](FieldBase const&) {
            if (isStandard) {
                throw std::runtime_error("observer");
            }
            // Not a std::exception, so a handler for that type alone would let it pass.
            throw "observer";
        });
        QvData::Reference<FieldBase> child;
        {
            // Destroying the group at the end of this block makes the observer of top throw. The
            // exception must not leave the destructor, as that would end the program, nor keep the
            // child from being destroyed.
            Container group("group", &top);
            child = makeField("child", 0, &group);
        }
        EXPECT_EQ(child.get(), nullptr);
        EXPECT_TRUE(top.empty());
    }
}

} // namespace
