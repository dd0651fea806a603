#include "QvData/FieldUtilities.h"

#include "QvData/ContainerDiff.h"
#include "QvData/FieldArray.inl"
#include "extensions/QvExtension.h"

#include <gtest/gtest.h>
#include <typeinfo>

using namespace QvData;

namespace {

using Items = FieldArray<ContainerDiff::Item>;

TEST(FieldUtilitiesTest, CopiesHoldPlainContainersOnly)
{
    Container source(Qv::QvID("source"), nullptr);
    Items items(Qv::QvID("items"), &source);
    Field<int> number(Qv::QvID("number"), 3, &source);
    FieldArray<Field<double>> numbers(Qv::QvID("numbers"), &source);
    numbers.resize(2);
    Container nested(Qv::QvID("nested"), &source);
    Items nestedItems(Qv::QvID("items"), &nested);
    items.resize(3);
    nestedItems.resize(1);
    items[1][Qv::QvID("fieldPath")].setValue(std::string("a.b"));

    const std::unique_ptr<Container> copy = FieldUtilities::cloneAsData(source);
    EXPECT_EQ(copy->getID(), source.getID());
    EXPECT_EQ(copy->getParent(), nullptr);
    ASSERT_EQ(copy->size(), 4u);
    // Replaced arrays become the last child.
    FieldBase& plain = copy->at(3);
    EXPECT_EQ(plain.getID(), items.getID());
    ASSERT_TRUE(typeid(plain) == typeid(FieldArray<Container>));
    auto& plainItems = static_cast<FieldArray<Container>&>(plain);
    ASSERT_EQ(plainItems.size(), 3u);
    EXPECT_TRUE(typeid(plainItems[1]) == typeid(Container));
    EXPECT_EQ(plainItems[1][Qv::QvID("fieldPath")].toString(), "a.b");

    FieldBase& untouched = (*copy)[numbers.getID()];
    EXPECT_TRUE(typeid(untouched) == typeid(numbers));
    FieldBase& inner = (*copy)[nested.getID()][items.getID()];
    EXPECT_TRUE(typeid(inner) == typeid(FieldArray<Container>));
    EXPECT_EQ((*copy)[number.getID()].toInteger(), 3);
    EXPECT_EQ(items.size(), 3u);
}

/// A container class that copies itself, as prototypes of field arrays have to.
class Group : public Container
{
public:
    explicit Group(Qv::QvID const& id = "", Container* parent = nullptr)
        : Container(id, parent)
        , items("items", this)
    {
    }

    FieldBase* clone(Container* parent) const override { return clone(getID(), parent); }

    FieldBase* clone(Qv::QvID const& id, Container* parent) const override
    {
        auto* const copy = new Group(id, parent);
        copy->_cloneFrom(*this);
        copy->copyValue(*this);
        return copy;
    }

    Items items;
};

TEST(FieldUtilitiesTest, CopiesTakeNoMembersOfContainersApart)
{
    Container source("source", nullptr);
    Group group("group", &source);
    group.items.resize(2);
    FieldArray<Group> groups("groups", &source);
    groups.setPrototype(std::make_unique<Group>("prototype"));
    groups.resize(1);
    groups[0].items.resize(3);

    const std::unique_ptr<Container> copy = FieldUtilities::cloneAsData(source);
    EXPECT_EQ(dynamic_cast<Items&>((*copy)["group"]["items"]).size(), 2u);
    auto& plainGroups = dynamic_cast<FieldArray<Container>&>((*copy)["groups"]);
    ASSERT_EQ(plainGroups.size(), 1u);
    EXPECT_TRUE(typeid(plainGroups[0]) == typeid(Container));
    EXPECT_EQ(plainGroups[0].size(), 1u);
    EXPECT_EQ(dynamic_cast<FieldArray<Container>&>(plainGroups[0]["items"]).size(), 3u);
}

TEST(FieldUtilitiesTest, TopLevelContainersAreThoseOfAnExtension)
{
    const Qv::QvSmartPtr<QvSim::QvExtension> extension(new QvSim::QvExtension);
    Container* const inputs = extension->getInputContainer();
    for (Container* container : {inputs, extension->getOutputContainer(), extension->getParameterContainer()})
        EXPECT_TRUE(FieldUtilities::isTopLevelContainer(container));
    EXPECT_FALSE(FieldUtilities::isTopLevelContainer(inputs->addField(Qv::QvID("child"), Types::kContainerType)));
    const Container free;
    EXPECT_FALSE(FieldUtilities::isTopLevelContainer(&free));
}

} // namespace
