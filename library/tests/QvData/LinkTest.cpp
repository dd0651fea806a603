#include "QvData/Link.h"

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "extensions/QvExtension.h"
#include "objects/QvContentRegistry.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

using namespace QvData;
using Extension = Qv::QvSmartPtr<QvSim::QvExtension>;

namespace {

Field<int>* addSpeed(QvSim::QvExtension& extension)
{
    auto* const field = new Field<int>("speed", extension.getInputContainer());
    field->_setDeletable(true);
    return field;
}

class LinkTest : public ::testing::Test
{
protected:
    void watch(Link& link)
    {
        link.setOnChanged([this](Link* changed) { m_heard += changed->getField() ? "+" : "-"; });
    }

    std::string heard() { return std::exchange(m_heard, ""); }

    Extension m_extension{new QvSim::QvExtension};
    Field<int>* m_speed = addSpeed(*m_extension);
    std::string m_heard;
};

TEST_F(LinkTest, FollowsItsFieldThroughDeathAndReturn)
{
    Link link(m_speed);
    watch(link);
    EXPECT_EQ(link.getField(), m_speed);
    EXPECT_EQ(link.getFieldPath(), "Inputs.speed");
    EXPECT_TRUE(link.toString().ends_with(" Field: Inputs.speed (valid)")) << link.toString();

    m_extension->getInputContainer()->removeField("speed");
    EXPECT_EQ(link.getField(), nullptr);
    EXPECT_EQ(heard(), "-");

    m_speed = addSpeed(*m_extension);
    *m_speed = 3;
    EXPECT_EQ(link.getField(), nullptr) << "values make no link look again";
    m_extension->getInputContainer()->refreshObservers();
    EXPECT_EQ(link.getField(), m_speed);
    EXPECT_EQ(heard(), "+");
}

TEST_F(LinkTest, FollowsTheNameOfItsField)
{
    Link link(m_speed);
    m_speed->setID("pace");
    EXPECT_EQ(link.getFieldPath(), "Inputs.pace");
    EXPECT_EQ(Link(link).getField(), m_speed);

    QvSim::QvContentRegistry::ignoreExtension(m_extension.get());
    EXPECT_EQ(link.getField(), nullptr);
    QvSim::QvContentRegistry::unignoreExtension(m_extension.get());
    EXPECT_EQ(link.getField(), m_speed);

    // Another field has the former name.
    Field<int>* const other = addSpeed(*m_extension);
    link.link(m_extension, "Inputs.speed");
    EXPECT_EQ(link.getField(), other);
}

TEST_F(LinkTest, FollowsItsFieldToOtherPlaces)
{
    Extension const target(new QvSim::QvExtension);
    auto& group = dynamic_cast<Container&>(*m_extension->addInput("group", Types::kContainerType, 0));
    m_speed->setParent(&group);
    Link link(m_speed);
    group.setParent(target->getInputContainer());
    EXPECT_EQ(Link(link).getField(), m_speed);

    // A successor is looked for where the field was last.
    m_speed->setID("pace");
    group.removeField("pace");
    m_speed = addSpeed(*target);
    m_speed->setID("pace");
    m_speed->setParent(&group);
    target->getInputContainer()->refreshObservers();
    EXPECT_EQ(link.getField(), m_speed);
}

TEST_F(LinkTest, AnOwnerThatFailsDoesNotKeepTheFieldFromDying)
{
    Link link(m_speed);
    Link other(m_speed);
    link.setOnChanged([](Link*) { throw std::runtime_error("no room"); });
    watch(other);
    m_extension->getInputContainer()->removeField("speed");
    EXPECT_TRUE(m_extension->getInputContainer()->empty());
    EXPECT_EQ(link.getField(), nullptr);
    EXPECT_EQ(heard(), "-");
}

TEST_F(LinkTest, AnOwnerThatFailsDoesNotKeepOthersFromTheirFields)
{
    m_extension->getInputContainer()->removeField("speed");
    Link link(QvSim::QvContentReference(m_extension.get()), "Inputs.speed");
    Link const other(link);
    link.setOnChanged([](Link*) { throw std::runtime_error("no room"); });
    m_speed = addSpeed(*m_extension);
    EXPECT_THROW(m_extension->getInputContainer()->refreshObservers(), std::runtime_error);
    EXPECT_EQ(other.getField(), m_speed);
}

TEST_F(LinkTest, WaitsForItsExtension)
{
    QvSim::QvContentID const id = m_extension->getContentID();
    Link link(m_speed);
    watch(link);
    m_extension = nullptr;
    EXPECT_EQ(link.getField(), nullptr);
    EXPECT_EQ(heard(), "-");
    EXPECT_TRUE(link.toString().starts_with("Extension: (invalid object) - ")) << link.toString();

    m_extension = new QvSim::QvExtension;
    m_speed = addSpeed(*m_extension);
    m_extension->_setContentID(id);
    EXPECT_EQ(link.getField(), m_speed);
    EXPECT_EQ(heard(), "+");
}

TEST_F(LinkTest, FollowsReplacedAndIgnoredExtensions)
{
    Extension const successor(new QvSim::QvExtension);
    Field<int>* const speed = addSpeed(*successor);
    Link link(m_speed);
    watch(link);
    QvSim::QvContentRegistry::replaceExtension(m_extension.get(), successor.get());
    EXPECT_EQ(link.getField(), speed);
    EXPECT_EQ(heard(), "+");

    QvSim::QvContentRegistry::ignoreExtension(successor.get());
    EXPECT_EQ(link.getField(), nullptr);
    QvSim::QvContentRegistry::unignoreExtension(successor.get());
    EXPECT_EQ(link.getField(), speed);
    EXPECT_EQ(heard(), "-+");

    // Another id for the same extension changes nothing.
    successor->_setContentID(QvSim::QvContentID::createUnique());
    EXPECT_EQ(link.getField(), speed);
    EXPECT_EQ(heard(), "");
}

TEST_F(LinkTest, LinkingAnewTellsTheOwnerOnlyOfAnotherField)
{
    Link link(m_speed);
    watch(link);
    link.link(m_speed);
    link.link(QvSim::QvContentReference(m_extension.get()), "Inputs.speed");
    EXPECT_EQ(heard(), "");
    link.link(nullptr);
    link.link(nullptr);
    EXPECT_EQ(heard(), "-");
}

TEST_F(LinkTest, AssignmentTakesTheOwnerCallbackAndCopyingDoesNot)
{
    Link link(m_speed);
    watch(link);
    Link assigned;
    assigned = link;
    Link const copied(link);
    EXPECT_EQ(copied.getField(), m_speed);
    EXPECT_EQ(assigned.getField(), m_speed);
    m_extension->getInputContainer()->removeField("speed");
    EXPECT_EQ(heard(), "--");
    EXPECT_EQ(copied.getField(), nullptr);
}

} // namespace
