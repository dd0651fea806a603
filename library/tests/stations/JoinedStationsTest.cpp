// Operators at two seats, in a simulation of two processes.

#include "../application/TestApplication.h"
#include "../objects/TestContent.h"
#include "Processes.h"
#include "SocketNetwork.h"
#include "TestStations.h"
#include "events/EventData.h"
#include "events/EventManager.h"
#include "stations/ControlInterface.h"
#include "stations/ControlPreset.h"
#include "stations/DeviceMappingImplementation.h"
#include "stations/QvRole.h"
#include "stations/QvRoleSeat.h"
#include "stations/QvSeat.h"

#include <chrono>

using namespace QvSim;
using namespace TestStations;
using QvContent::ControlInterface;

namespace {

/// A crane that is driven from the left seat or the right one. Both processes have the same.
class JoinedStationsTest : public testing::Test
{
protected:
    // The speed line multiplies by 20, the boost line has no function. The role lies in the crane
    // together with the levers that it lists, so its ID starts with the crane's name.
    JoinedStationsTest()
    {
        auto const definition = make<ControlInterface>("Levers");
        definition->addInput("speed", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        definition->addInput("boost", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        QvSmartInterface<ControlInterface> const levers(definition.getObject()->instantiate());
        levers->link("speed", &m_hoist.speed);
        levers->link("boost", &m_luff.speed);
        m_crane->add(levers);
        m_crane->add(m_hoistPump.get());
        m_crane->add(m_luffPump.get());
        m_crane->add(m_driver);
        m_driver->add(levers);

        // Both seats list the same stick, so it can drive from either one.
        for (auto const& seat : {m_left, m_right}) {
            seat->m_devices.getArray().add() = m_stick.getExtension();
        }
        FieldBase* const axis = &m_stick.getExtension()->getOutput("Axis");
        m_mapping->add(axis, levers->getInput("speed"), nullptr);
        m_mapping->add(axis, levers->getInput("boost"), &m_stick.getExtension()->getOutput("Shift"));
        std::unique_ptr<TransferFunctionData> const function(
            TransferFunctionData::createPiecewiseLinearFunction(0, 0, -1, 1, 0, -20, 20));
        m_mapping->m_data[0].m_transferFunctionData.copyValue(*function);
        m_preset->add(m_mapping);
    }

    using FieldBase = QvData::FieldBase;

    /// One of the two processes.
    class Station
    {
    public:
        // Puts the fixture's objects into an application of its own and joins that to the wire
        // under the given number. Each process creates its station inside its own function.
        Station(JoinedStationsTest& test, int number)
            : m_network(test.m_wire.connect(number))
        {
            auto const cabin = Screen::create("Cabin");
            application->insertModule(cabin);
            test.m_left->addModule(cabin);
            application->add(m_network.get());
            application->add(test.m_crane.get());
            application->add(test.m_preset);
            application->add(test.m_left);
            application->add(test.m_right);
            application->add(test.m_stick.getExtension());
        }

        // Keeps the application running until the condition holds, because news from the other
        // process arrives during update(). After a minute it fails; the ASSERT leaves this
        // function alone, and the caller goes on with its next line.
        template <class Condition>
        void runUntil(Condition const& condition)
        {
            auto const deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
            while (!condition()) {
                application->update();
                ASSERT_LT(std::chrono::steady_clock::now(), deadline);
            }
        }

        TestApplication application;

    private:
        // Declared after the application, so it is connected when that exists and let go before
        // it.
        Qv::QvSmartPtr<QvExtension> m_network;
    };

    Wire m_wire;
    Qv::QvSmartPtr<QvObject> m_crane = TestContent::makeBox("Crane");
    Qv::QvSmartPtr<QvExtension> m_hoistPump = TestContent::makePump("Hoist");
    Qv::QvSmartPtr<QvExtension> m_luffPump = TestContent::makePump("Luff");
    TestContent::Pump& m_hoist = TestContent::pumpOf(m_hoistPump.get());
    TestContent::Pump& m_luff = TestContent::pumpOf(m_luffPump.get());
    QvSmartInterface<QvRole> m_driver = make<QvRole>("Driver");
    QvSmartInterface<QvSeat> m_left = make<QvSeat>("Left");
    QvSmartInterface<QvSeat> m_right = make<QvSeat>("Right");
    QvSmartInterface<IDevice> m_stick = makeJoystick("1");
    QvSmartInterface<ControlPreset> m_preset = make<ControlPreset>("Preset");
    QvSmartInterface<DeviceMappingImplementation> m_mapping =
        make<DeviceMappingImplementation>("Mapping", DeviceMapping::kFactoryKey);
};

} // namespace

TEST_F(JoinedStationsTest, ARoleGivesTheMachineToTheOperatorOfASeat)
{
    Milestone leftDrives;
    Milestone leftIsFree;
    Process const first([&] {
        Station station(*this, 0);
        FieldBase& axis = m_stick.getExtension()->getOutput("Axis");
        station.application->update();
        // Without a role the stick is not connected, so the hoist stays at 0. The axis goes back
        // to its rest before the role is applied, so that no old position is waiting when the
        // mapping connects.
        axis.setValue(1.0);
        EXPECT_EQ(m_hoist.speed.getValue(), 0);
        axis.setValue(0.0);

        EXPECT_TRUE(QvRoleSeat::applyRole(Qv::QvID("Crane.Driver"), Qv::QvID("Left")));
        station.runUntil([&] { return m_mapping->m_connected.getValue(); });
        // 0.5 * 20 = 10 on the hoist. With the shift held the hoist falls to 0, and the luff pump
        // gets the 0.5 as it is.
        axis.setValue(0.5);
        EXPECT_EQ(m_hoist.speed.getValue(), 10);
        EXPECT_EQ(m_luff.speed.getValue(), 0);
        m_stick.getExtension()->getOutput("Shift").setValue(true);
        EXPECT_EQ(m_hoist.speed.getValue(), 0);
        EXPECT_EQ(m_luff.speed.getValue(), 0.5);
        leftDrives.reach();

        // The other process takes the machine away from this operator, and gives it to the next one.
        station.runUntil([&] { return !m_mapping->m_connected.getValue(); });
        // The pump keeps its last 0.5: losing the seat neither resets it nor lets the 0.75
        // through.
        axis.setValue(0.75);
        EXPECT_EQ(m_luff.speed.getValue(), 0.5);
        leftIsFree.reach();
        // Goes on updating after its own checks, so that the role on the right seat arrives here
        // too.
        station.runUntil([&] { return QvRoleSeat::getRole(m_right.get()) == m_driver.get(); });
    });
    Process const second([&] {
        // Blocks before the station exists, so this process joins when the left seat is already
        // driving.
        leftDrives.wait();
        // A process that comes later takes over who plays what.
        Station station(*this, 1);
        // The data is the number of this station. After the event, this process has to learn from
        // the other one that the left seat has the driver.
        EventManager& events = *station.application->getApplicationContext().getEventManager();
        events.sendEvent(QvApplication::kNewNetworkApplicationAddedEvent, EventData() << 1u);
        station.runUntil([&] { return QvRoleSeat::getRole(m_left.get()) == m_driver.get(); });
        QvRoleSeat::clearSeat(Qv::QvID("Left"));
        // Asks for the milestone between frames instead of blocking on it, since a wait would stop
        // the updates of this station.
        station.runUntil([&] { return leftIsFree.isReached(); });
        EXPECT_EQ(QvRoleSeat::getRole(m_left.get()), nullptr);
        QvRoleSeat::applyRole(m_driver.get(), m_right.get());
        station.runUntil([&] { return !QvRoleSeat::getSeats(m_driver.get()).empty(); });
    });
}
