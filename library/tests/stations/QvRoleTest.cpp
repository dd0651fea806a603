/*
 * Tests how a role forms its name and ID from its owner and how it lists its features. The role
 * sits in one owner at a time and is read while it is there. Trouble in the feature list shows in
 * the errors of the role's proxy.
 */
#include "stations/QvRole.h"

#include "../objects/TestContent.h"
#include "TestStations.h"
#include "stations/ControlInterface.h"

#include <gtest/gtest.h>

#include <stdexcept>

using namespace QvSim;
using namespace TestStations;
using QvContent::ControlInterface;

namespace {

Qv::QvSmartPtr<QvObject> makeBox(char const* name, char const* type)
{
    auto const box = TestContent::makeBox(name);
    box->_setCreationKey({QvUuid(type), "", "", ""});
    return box;
}

} // namespace

TEST(QvRoleTest, IsKnownByItsOwners)
{
    EXPECT_EQ(QvExtensionFactory::create(QvRole::kFactoryKey)->getName(), "Role");
    auto const role = make<QvRole>("Driver");
    EXPECT_EQ(role->getPreferredName(), "Driver");
    EXPECT_EQ(role->getID(), Qv::QvID("Driver"));

    auto const scene = makeBox("Port", "CB0B453A-390E-4BBD-A6BE-69563841E94A");
    auto const mechanism = makeBox("Crane", "A1925E56-1A20-4056-A71F-0C9044E65102");
    auto const box = TestContent::makeBox("Box");
    scene->add(mechanism.get());
    scene->add(box.get());
    // Both owners lie in the scene, yet only the one with a creation key from makeBox above gets
    // the scene into the role's ID. The preferred name has the owner alone.
    for (auto const& [owner, id] : {std::pair(mechanism, "Port.Crane.Driver"), std::pair(box, "Box.Driver")}) {
        owner->add(role);
        EXPECT_EQ(role->getPreferredName(), owner->getName() + ".Driver");
        EXPECT_EQ(role->getID(), Qv::QvID(id));
        owner->remove(role);
    }
    box->add(role);
    box->setName("Bin");
    EXPECT_EQ(role->getPreferredName(), "Bin.Driver");
    box->remove(role);
    EXPECT_EQ(role->getPreferredName(), "Driver");
    role->setName("Guest");
    EXPECT_EQ(role->getPreferredName(), "Guest");
}

TEST(QvRoleTest, ListsFeaturesAndShowsThatSomeAreMissing)
{
    auto const role = make<QvRole>("Driver");
    auto const lever = make<ControlInterface>("Lever");
    auto hook = make<ControlInterface>("Hook");
    EXPECT_FALSE(role->add(QvSmartInterface<IRoleFeature>()));
    for (auto const& feature : {lever, hook, lever, hook}) {
        EXPECT_TRUE(role->add(feature));
    }
    role->remove(lever);
    // The list was lever, hook, lever, hook. Removing lever has dropped both of its entries, so
    // index 2 is past the end and nothing more goes.
    role->removeAt(2);
    EXPECT_EQ(role->getExtensionCount(), 2u);
    EXPECT_EQ(role->getAll()[1], hook.getExtension());
    EXPECT_EQ(role->getProxy()->getErrorCount(), 0u);

    // The role does not keep its features alive: both entries of hook turn null, which makes one
    // error for the role, not two.
    hook = {};
    EXPECT_FALSE(role->getAllExtensions()[0]);
    ASSERT_EQ(role->getProxy()->getErrorCount(), 1u);
    EXPECT_EQ(role->getProxy()->getError(0), "Role 'Driver'  has at least one invalid extension.\n");
    role->clear();
    EXPECT_EQ(role->getProxy()->getErrorCount(), 0u);

    role->getProxy()->addObserver([](QvData::FieldBase const&) { throw std::runtime_error("observer"); });
    // The feature is stored before observers hear of it, so their exception reaches the caller but
    // does not undo the addition.
    EXPECT_THROW(role->add(lever), std::runtime_error);
    EXPECT_EQ(role->getAll()[0], lever.getExtension());
}
