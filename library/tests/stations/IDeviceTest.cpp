/*
 * Adds a joystick to an application, removes it again and counts the events that go out on the
 * network; calls without a device or an application, and a removal before the first addition, must
 * leave the application empty.
 */
#include "stations/IDevice.h"

#include "../application/TestApplication.h"
#include "../events/InMemoryNetwork.h"
#include "TestStations.h"
#include "distribution/ExtensionBroadcasterImplementation.h"

#include <gtest/gtest.h>

using namespace QvSim;
using namespace TestStations;
using Broadcaster = ExtensionBroadcasterImplementation;

TEST(IDeviceTest, EntersAndLeavesAllProcesses)
{
    TestApplication application;
    InMemoryNetwork network;
    // Runs a frame, then takes all batches out of the channel, so that an event is counted once.
    auto const countSent = [&](EventId id) {
        application->update();
        int count = 0;
        for (auto const& batch : std::exchange(network.channel().batches, {})) {
            for (QvSimEvent const& event : batch) {
                count += EventId(event.ID()) == id;
            }
        }
        return count;
    };
    auto const joystick = makeJoystick("1");
    IDevice::removeDevice(application.get(), joystick); // none was added yet
    IDevice::addDevice(application.get(), {});
    IDevice::addDevice(nullptr, joystick);
    application->update();
    EXPECT_EQ(application->getExtensionCount(), 0u);

    // The second round announces the device again, but the application still holds it once.
    for (int times = 0; times < 2; ++times) {
        IDevice::addDevice(application.get(), joystick);
        application->update();
        EXPECT_EQ(countSent(Broadcaster::kPushExtensionEvent), 1);
        EXPECT_EQ(application->getExtensionCount(), 1u);
    }
    IDevice::removeDevice(application.get(), joystick);
    application->update();
    EXPECT_EQ(countSent(Broadcaster::kPopExtensionEvent), 1);
    EXPECT_EQ(application->getExtensionCount(), 0u);
}
