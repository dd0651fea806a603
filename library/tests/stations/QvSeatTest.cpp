/*
 * Tests that a seat writes its name into the IDs of the devices it lists, and that it reports
 * malformed preferred roles.
 */
#include "stations/QvSeat.h"

#include "TestStations.h"

#include <gtest/gtest.h>

using namespace QvSim;
using namespace TestStations;

TEST(QvSeatTest, DevicesCarryTheNameOfTheSeatThatListsThem)
{
    auto const seat = make<QvSeat>("Left");
    auto const stick = makeJoystick("1");
    auto const pedal = makeJoystick("2");
    auto& devices = seat->m_devices.getArray();
    devices.add() = stick.getExtension();
    devices.add() = pedal.getExtension();
    EXPECT_TRUE(seat->isDeviceExclusive(pedal));
    EXPECT_EQ(stick->m_deviceID.getFullName(), "Joystick.Stick.1.Left");
    // A new name must also reach devices that are already listed.
    seat->setName("Right");
    EXPECT_EQ(stick->m_deviceID.getDisplayName(), "Stick 1 Right");
    // A device that leaves the list loses the suffix: "Stick 1 Right" becomes "Stick 1" again.
    devices.remove(0);
    EXPECT_EQ(stick->m_deviceID.getFullName(), "Joystick.Stick.1");
    EXPECT_EQ(stick->m_deviceID.getDisplayName(), "Stick 1");
    EXPECT_EQ(seat->getReferencedDevices(), std::vector{pedal.getExtension()->getContentID()});
}

TEST(QvSeatTest, SaysWhichPreferredRolesAreMalformed)
{
    auto const seat = make<QvSeat>("Left");
    seat->m_preferredRoles.add() = "Driver";
    seat->m_preferredRoles.add() = "Crane.Driver";
    // Only index 0 is reported: "Crane.Driver" has a parent before the dot, "Driver" has none.
    ASSERT_EQ(seat->getProxy()->getErrorCount(), 1u);
    EXPECT_EQ(seat->getProxy()->getError(0),
        "Error: preferred Role at index 0 'Driver' is malformed, it should be in the form <Parent>.<role>");
}
