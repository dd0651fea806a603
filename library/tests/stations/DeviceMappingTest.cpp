/*
 * Sends values from a joystick through the lines of a mapping into a control interface, and reads
 * them back on the two pumps that the interface is linked to. The usual path is add(), which
 * appends a line to m_data, then update(), which connects the lines, then setValue() on a joystick
 * field, after which the pump is checked without a frame in between. One case goes the other way,
 * from a pump to the joystick. The rest deals with rival levers, errors, restored states and lines
 * that end while a value passes.
 */
#include "stations/DeviceMappingImplementation.h"

#include "../objects/TestContent.h"
#include "CountedAllocations.h"
#include "QvData/Container.h"
#include "QvData/EnumField.h"
#include "RecordedLog.h"
#include "TestStations.h"
#include "state/QvSimulationState.h"
#include "stations/ControlInterface.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>

using namespace QvSim;
using namespace QvData::Types;
using namespace TestStations;
using QvContent::ControlInterface;
using QvData::FieldBase;
using testing::HasSubstr;

namespace {

/// A joystick, and a control interface that leads to two pumps.
class DeviceMappingTest : public testing::Test
{
protected:
    DeviceMappingTest()
    {
        auto const definition = make<ControlInterface>("Levers");
        for (char const* const input : {"speed", "boost"}) {
            definition->addInput(input, kDoubleType, QvExtension::kLastIndex);
        }
        definition->addInput("lamp", kColorType, QvExtension::kLastIndex);
        definition->addOutput("load", kDoubleType, QvExtension::kLastIndex);
        m_levers = definition.getObject()->instantiate();
        m_levers->link("speed", &m_main.speed);
        m_levers->link("boost", &m_spare.speed);
        m_levers->link("load", &m_main.flow);
    }

    FieldBase* axis() const { return &output("Axis"); }

    FieldBase* shift() const { return &output("Shift"); }

    FieldBase& output(char const* name) const { return m_joystick.getExtension()->getOutput(name); }

    // Gives the line's own data, so writing to the result edits the mapping itself. The line has
    // to exist, so call add() first and use the index that it returned.
    TransferFunctionData& transferFunction(int line) const { return m_mapping->m_data[line].m_transferFunctionData; }

    Qv::QvSmartPtr<QvExtension> m_mainPump = TestContent::makePump("Main");
    Qv::QvSmartPtr<QvExtension> m_sparePump = TestContent::makePump("Spare");
    TestContent::Pump& m_main = TestContent::pumpOf(m_mainPump.get());
    TestContent::Pump& m_spare = TestContent::pumpOf(m_sparePump.get());
    QvSmartInterface<IDevice> m_joystick = makeJoystick("1");
    QvSmartInterface<ControlInterface> m_levers;
    QvSmartInterface<DeviceMappingImplementation> m_mapping =
        make<DeviceMappingImplementation>("Mapping", DeviceMapping::kFactoryKey);
};

} // namespace

TEST_F(DeviceMappingTest, AModifierWorksLikeAShiftKey)
{
    axis()->setValue(0.25);
    EXPECT_EQ(m_mapping->add(axis(), m_levers->getInput("speed"), nullptr), 0);
    // The two ends may be given in either order: here the input comes first, and the line still
    // runs from the axis to boost. The result is the index of the new line.
    EXPECT_EQ(m_mapping->add(m_levers->getInput("boost"), axis(), shift()), 1);
    EXPECT_EQ(m_mapping->m_controlID.getValue(), m_levers->getControlID());
    EXPECT_TRUE(m_mapping->m_deviceID.isEqual(m_joystick->m_deviceID));
    m_mapping->update(m_levers, m_joystick);
    EXPECT_TRUE(m_mapping->m_connected.getValue());
    // Two lines but one connection, because both start at the axis.
    EXPECT_EQ(m_mapping->getDeviceConnections().size(), 1u);

    struct Case
    {
        double axis;
        bool shift;
        double main;
        double spare;
    };
    // From the second row to the third the axis stays at 0.5 and the modifier alone changes: the
    // plain line lets the main pump fall to 0, and the line with the modifier brings the same 0.5
    // to the spare one. From the fourth row to the fifth the same happens backwards with 0.75.
    for (auto const& [position, isShifted, main, spare] : {Case{0.25, false, 0.25, 0}, Case{0.5, false, 0.5, 0},
             Case{0.5, true, 0, 0.5}, Case{0.75, true, 0, 0.75}, Case{0.75, false, 0.75, 0}}) {
        shift()->setValue(isShifted);
        axis()->setValue(position);
        EXPECT_EQ(m_main.speed.getValue(), main);
        EXPECT_EQ(m_spare.speed.getValue(), spare);
    }
}

// Both lines start at the axis, and the one with the failing observer was added first. The
// exception has to reach the caller of setValue(), but not before the second line has passed the
// position on. The way back to 0.0 shows that the connection outlives the first failure.
TEST_F(DeviceMappingTest, AFunctionThatFailsStopsNoOther)
{
    m_main.speed.addObserver([](double) { throw std::runtime_error("too hot"); });
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    m_mapping->add(axis(), m_levers->getInput("boost"), nullptr);
    m_mapping->update(m_levers, m_joystick);
    for (double const position : {0.5, 0.0}) {
        EXPECT_THROW(axis()->setValue(position), std::runtime_error);
        EXPECT_EQ(m_spare.speed.getValue(), position);
    }

    // The same rule for the mapping's own fields: map() still has to fill in the device before the
    // exception of the other field's observer comes out.
    m_mapping->m_controlInterfaceExtension.addObserver([](QvExtension*) { throw std::runtime_error("not this one"); });
    EXPECT_THROW(m_mapping->map(m_levers, m_joystick), std::runtime_error);
    EXPECT_EQ(m_mapping->m_mappedDeviceExtension.getValue(), m_joystick.getExtension());
}

// Two sticks, with a mapping for each, lead to the same input. A repeated connect() must not
// resend a position that nobody has changed, or the mapping that is updated last would win every
// time.
TEST_F(DeviceMappingTest, OnlyAHandOrANewLineMovesTheMachine)
{
    auto const second = makeJoystick("2");
    auto const other = make<DeviceMappingImplementation>("Other", DeviceMapping::kFactoryKey);
    FieldBase& secondAxis = second.getExtension()->getOutput("Axis");
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    other->add(&secondAxis, m_levers->getInput("speed"), nullptr);
    auto const connect = [&] {
        m_mapping->update(m_levers, m_joystick);
        other->update(m_levers, second);
    };
    axis()->setValue(0.5);
    connect();
    EXPECT_EQ(m_main.speed.getValue(), 0.5) << "the second lever is at rest";
    secondAxis.setValue(0.25);
    connect();
    EXPECT_EQ(m_main.speed.getValue(), 0.25) << "the second lever was moved last";
    // The pump is written directly while the levers still stand at 0.5 and 0.25. Neither position
    // may come back with the update.
    m_main.speed = 2.0;
    connect();
    EXPECT_EQ(m_main.speed.getValue(), 2.0) << "as after a key frame";

    // This function takes -1 to 1 onto -10 to 10. The first axis still stands at 0.5, so the
    // edited line gives 0.5 * 10 = 5 although no lever has moved.
    std::unique_ptr<TransferFunctionData> const function(
        TransferFunctionData::createPiecewiseLinearFunction(0, 0, -1, 1, 0, -10, 10));
    transferFunction(0).copyValue(*function);
    connect();
    EXPECT_EQ(m_main.speed.getValue(), 5.0) << "the line was edited";
    secondAxis.setValue(0.0);
    EXPECT_EQ(m_main.speed.getValue(), 0.0);
}

// The pedal's function has its rest at -1, where it gives 0, and reaches 1 at the other end. A
// pedal at -1 therefore must not take the speed from a lever that stands at 0.5, neither when the
// lines are connected nor when the shift moves the pedal over to its other line.
TEST_F(DeviceMappingTest, APedalRestsWhereItsTransferFunctionSays)
{
    auto const lever = makeJoystick("2");
    auto const other = make<DeviceMappingImplementation>("Other", DeviceMapping::kFactoryKey);
    other->add(&lever.getExtension()->getOutput("Axis"), m_levers->getInput("speed"), nullptr);
    other->update(m_levers, lever);
    lever.getExtension()->getOutput("Axis").setValue(0.5);

    axis()->setValue(-1.0);
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    m_mapping->add(axis(), m_levers->getInput("boost"), shift());
    std::unique_ptr<TransferFunctionData> const function(
        TransferFunctionData::createPiecewiseLinearFunction(-1, 0, -1, 1, 0, 0, 1));
    transferFunction(0).copyValue(*function);
    transferFunction(1).copyValue(*function);
    m_mapping->update(m_levers, m_joystick);
    shift()->setValue(true);
    EXPECT_EQ(m_main.speed.getValue(), 0.5) << "the lever is held, and nobody touches the pedal";
    EXPECT_EQ(m_spare.speed.getValue(), 0);
    axis()->setValue(1.0);
    EXPECT_EQ(m_spare.speed.getValue(), 1);
    shift()->setValue(false);
    EXPECT_EQ(m_spare.speed.getValue(), 0);
}

// A change of the shift releases one line and engages the other, and both end at the same input.
// The released line must not put its rest value 0 on top of what the engaged one has sent. With
// the axis at 0.5, the plain line gives 0.5 and the shifted one 0.5 * 10 = 5.
TEST_F(DeviceMappingTest, TwoGearsOfOneLeverLeadToTheSameInput)
{
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    m_mapping->add(axis(), m_levers->getInput("speed"), shift());
    std::unique_ptr<TransferFunctionData> const function(
        TransferFunctionData::createPiecewiseLinearFunction(0, 0, -1, 1, 0, -10, 10));
    transferFunction(1).copyValue(*function);
    m_mapping->update(m_levers, m_joystick);
    axis()->setValue(0.5);
    for (bool const isShifted : {true, false, true}) {
        shift()->setValue(isShifted);
        EXPECT_EQ(m_main.speed.getValue(), isShifted ? 5 : 0.5);
    }
}

// The lever that was moved last has the input: the axis brings 0.5, then the shift, a boolean that
// counts as 1, takes over. The axis is the later line, so an update that sent all lines again
// would put 0.5 back.
TEST_F(DeviceMappingTest, TwoLeversOfOneStickLeadToTheSameInput)
{
    m_mapping->add(shift(), m_levers->getInput("speed"), nullptr);
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    m_mapping->update(m_levers, m_joystick);
    axis()->setValue(0.5);
    shift()->setValue(true);
    EXPECT_EQ(m_main.speed.getValue(), 1);
    m_mapping->update(m_levers, m_joystick);
    EXPECT_EQ(m_main.speed.getValue(), 1) << "nobody has moved a lever";
}

TEST_F(DeviceMappingTest, AnEnumerationDrivesOneOfItsType)
{
    struct Selector : IExtension, IDevice
    {
        explicit Selector(QvExtension* proxy)
            : IExtension(proxy, 0)
            , IDevice(proxy)
            , m_gear("gear", eApplicationMode::kEditing, proxy->getOutputContainer())
        {
        }

        QvData::Field<eApplicationMode> m_gear;
    };

    Qv::QvSmartPtr<QvExtension> const proxy(new QvExtension);
    auto* const selector = new Selector(proxy.get());
    // Starts at kEditing like the selector, so the kPlayback at the end must have come through the
    // mapping.
    QvData::Field<eApplicationMode> gear("gear", eApplicationMode::kEditing, m_mainPump->getInputContainer());
    m_levers->addInput("gear", kEnumerationType, QvExtension::kLastIndex);
    EXPECT_TRUE(m_levers->link("gear", gear.getField()));
    EXPECT_EQ(m_mapping->add(selector->m_gear.getField(), m_levers->getInput("gear"), nullptr), 0);
    m_mapping->update(m_levers, QvSmartInterface<IDevice>(proxy.get()));
    selector->m_gear = eApplicationMode::kPlayback;
    EXPECT_EQ(gear.getValue(), eApplicationMode::kPlayback);
}

// The axis is the modifier of one line and the source of the other. At 0.5 it counts as pressed,
// so boost gets the 1 of the shift, while speed gets the position itself.
TEST_F(DeviceMappingTest, AnAxisMayBeAModifierToo)
{
    m_mapping->add(shift(), m_levers->getInput("boost"), axis());
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    m_mapping->update(m_levers, m_joystick);
    shift()->setValue(true);
    axis()->setValue(0.5);
    EXPECT_EQ(m_main.speed.getValue(), 0.5);
    EXPECT_EQ(m_spare.speed.getValue(), 1);
}

TEST_F(DeviceMappingTest, TransferFunctionsShapeNumbersAsLongAsTheyMakeSense)
{
    output("Light").setValue(QvMath::Vector3T<double>(1, 0, 0));
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    m_mapping->add(&output("Light"), m_levers->getInput("lamp"), nullptr);
    // The rest position 0 gives 5, and the ends -1 and 1 give 0 and 10. That is why the speed is 5
    // straight after the update, with the axis untouched.
    std::unique_ptr<TransferFunctionData> const function(
        TransferFunctionData::createPiecewiseLinearFunction(0, 0.1, -1, 1, 5, 0, 10));
    transferFunction(0).copyValue(*function);
    transferFunction(1).copyValue(*function);
    m_mapping->update(m_levers, m_joystick);
    EXPECT_EQ(m_main.speed.getValue(), 5);
    axis()->setValue(1.0);
    EXPECT_EQ(m_main.speed.getValue(), 10);
    // The colour line has the same function, but a function for numbers cannot shape a vector, so
    // the colour has to come out as it went in.
    FieldBase const* const lamp = m_mapping->getDeviceConnections()[1].getSwitchOutput(m_levers->getInput("lamp"));
    EXPECT_TRUE(lamp->isEqual(output("Light")));

    // A minimum of 2 lies above the maximum of 1, so the function makes no sense any more and the
    // position passes unshaped. The edit counts from the next value on, without another update().
    transferFunction(0).piecewiseLinearData.sourceMinimumValue = 2.0;
    axis()->setValue(0.5);
    EXPECT_EQ(m_main.speed.getValue(), 0.5);
}

TEST_F(DeviceMappingTest, AValueTakesNoMemoryOnItsWay)
{
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    m_mapping->add(axis(), m_levers->getInput("boost"), shift());
    std::unique_ptr<TransferFunctionData> const function(
        TransferFunctionData::createPiecewiseLinearFunction(0, 0, -1, 1, 0, -10, 10));
    transferFunction(0).copyValue(*function);
    m_mapping->update(m_levers, m_joystick);
    auto& position = dynamic_cast<QvData::Field<double>&>(*axis());
    // The first value after the update may still allocate, so it is sent before the count is read.
    // Between the two readings stands one assignment and no assertion, which might take memory of
    // its own.
    position = 0.25;
    std::size_t const before = sAllocations;
    position = 0.5;
    EXPECT_EQ(sAllocations, before);
    EXPECT_EQ(m_main.speed.getValue(), 5.0);
}

// The opposite direction: the pump's flow is linked to the output load, and the line takes it from
// there to Force. remove() gets the two ends in the reverse order and still finds the line.
TEST_F(DeviceMappingTest, AControlInterfaceDrivesADevice)
{
    FieldBase& force = m_joystick.getExtension()->getInput("Force");
    EXPECT_EQ(m_mapping->add(m_levers->getOutput("load"), &force, nullptr), 0);
    m_mapping->update(m_levers, m_joystick);
    m_main.flow = 7.0;
    EXPECT_EQ(force.toReal(), 7.0);
    EXPECT_TRUE(m_mapping->remove(&force, m_levers->getOutput("load"), nullptr));
    EXPECT_FALSE(m_mapping->remove(0ul));
}

TEST_F(DeviceMappingTest, WhatIsMissingIsShownAndTheRestGoesOn)
{
    QvExtension& proxy = *m_mapping->getProxy();
    std::size_t const inputs = proxy.getInputContainer()->size();
    m_mapping->add(axis(), m_levers->getInput("boost"), nullptr);
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    // add() takes real fields, so a name that leads nowhere has to be written into the line
    // afterwards. It costs this line alone: one error is shown, and the second line still works.
    m_mapping->m_data[0].m_destination = "Inputs.gone";
    m_mapping->update(m_levers, m_joystick);
    EXPECT_EQ(proxy.getErrorCount(), 1u);
    EXPECT_EQ(proxy.getError(0),
        "Mapping between Device(Joystick.Stick.1) field \"Outputs.Axis\"  and Control Interface " +
            m_levers->getName() + " field \"Inputs.gone\" :  Destination field \"Inputs.gone\" not found.");
    axis()->setValue(1.0);
    EXPECT_EQ(m_main.speed.getValue(), 1.0);

    // Without a device the mapping disconnects, and error 0 is now the one about the device. The
    // count of inputs below shows that the connection has left no fields behind in the proxy.
    m_mapping->update(m_levers, {});
    EXPECT_FALSE(m_mapping->m_connected.getValue());
    EXPECT_EQ(proxy.getError(0), "Cannot find a compatible device for the specified device type = Joystick, name = "
                                 "Stick, id = 1\n");
    EXPECT_EQ(proxy.getInputContainer()->size(), inputs);
    axis()->setValue(2.0);
    EXPECT_EQ(m_main.speed.getValue(), 1.0);
}

TEST_F(DeviceMappingTest, FollowsWhatItIsMappedTo)
{
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    m_mapping->onActive();
    m_mapping->map(m_levers, m_joystick);
    m_mapping->cleanup();
    m_mapping->update();
    axis()->setValue(1.0);
    EXPECT_EQ(m_main.speed.getValue(), 1.0);

    // The mapping lets go of the control interface and the device.
    m_mapping->map({}, {});
    // After this and cleanup() a movement no longer arrives, and the pump keeps its 1.0. The later
    // update() has no partners and must not connect again.
    m_mapping->unmap();
    EXPECT_FALSE(m_mapping->m_enabled.getValue());
    m_mapping->cleanup();
    axis()->setValue(2.0);
    EXPECT_EQ(m_main.speed.getValue(), 1.0);
    m_mapping->update();
    EXPECT_FALSE(m_mapping->m_connected.getValue());
    m_mapping->onInactive();
}

/// The machine gets the inputs that it had when the state was kept, and has them until a lever moves.
TEST_F(DeviceMappingTest, ARestoredStateIsThatOfTheMachineAndNotOfTheLevers)
{
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    QvExtension& mapping = *m_mapping->getProxy();
    QvSimulationState unmapped;
    unmapped.add({&mapping, m_mainPump.get()});
    m_mapping->update(m_levers, m_joystick);
    axis()->setValue(0.5);
    QvSimulationState mapped;
    mapped.add({&mapping, m_mainPump.get()});
    // The mapping belongs to a preset of its own.
    QvSimulationState machine;
    machine.add({m_levers.getExtension(), m_mainPump.get()});

    // The axis goes to 0.75 before each restore, a position that none of the states holds. The
    // speed has to become the kept one, so a restore must not send the lever's position again. The
    // mapping stays connected even after the state that was kept before its first update.
    for (auto const& [state, speed] : {std::pair(&unmapped, 0.0), std::pair(&mapped, 0.5), std::pair(&machine, 0.5)}) {
        axis()->setValue(0.75);
        state->restore();
        EXPECT_TRUE(m_mapping->m_connected.getValue());
        EXPECT_EQ(m_main.speed.getValue(), speed);
        axis()->setValue(1.0);
        EXPECT_EQ(m_main.speed.getValue(), 1.0);
    }
}

/// An observer of a value may remove the device that has just sent the value.
TEST_F(DeviceMappingTest, MayEndWhileItPassesAValue)
{
    m_mapping->add(axis(), m_levers->getInput("speed"), nullptr);
    m_mapping->add(axis(), m_levers->getInput("boost"), nullptr);
    axis()->setValue(1.0);
    auto const observer =
        m_main.speed.FieldBase::addObserver([this](FieldBase const&) { m_mapping->update(m_levers, {}); });
    // While the lines are connected, the end waits for the next frame.
    m_mapping->update(m_levers, m_joystick);
    EXPECT_TRUE(m_mapping->m_connected.getValue());
    // The line to speed comes first, so its observer ends the mapping before the second line has
    // its turn: the spare pump keeps the 1.0 from the connection and does not get 2.0.
    axis()->setValue(2.0);
    EXPECT_FALSE(m_mapping->m_connected.getValue());
    EXPECT_EQ(m_spare.speed.getValue(), 1.0);
    observer.destroy();
}

TEST_F(DeviceMappingTest, RefusesWhatCannotBeMapped)
{
    auto const other = makeJoystick("2");
    FieldBase* const speed = m_levers->getInput("speed");
    FieldBase& force = other.getExtension()->getInput("Force");
    struct Case
    {
        FieldBase* source;
        FieldBase* destination;
        FieldBase* modifier;
        char const* reason;
    };
    Case const cases[] = {
        {nullptr, speed, nullptr, "The source field is not valid."},
        {axis(), &FieldBase::getInvalidField(), nullptr, "The destination field is not valid."},
        {&m_mapping->m_controlInterfaceExtension, speed, nullptr, "is not an extension field."},
        {speed, speed, nullptr, "The source field Inputs.speed must be an extension output field."},
        {axis(), axis(), nullptr, "The destination field Outputs.Axis must be an extension input field."},
        {axis(), m_levers->getInput("lamp"), nullptr, "are not of compatible types."},
        {&m_main.flow, speed, nullptr, "Source field Outputs.flow is from an invalid extension type."},
        {axis(), &m_main.speed, nullptr, "Destination field Inputs.speed is from an invalid extension type."},
        {m_levers->getOutput("load"), speed, nullptr, "are both control interfaces"},
        {axis(), &force, nullptr, "are both devices"},
        {m_levers->getOutput("load"), &force, shift(), "is not on a device"},
        {axis(), speed, &output("Light"), "is not convertible to boolean"},
    };
    for (Case const& refused : cases) {
        // A new log for each row, so that back() is the message of this row. The ASSERT comes
        // first because back() on an empty list is undefined.
        RecordedLog const log;
        EXPECT_EQ(m_mapping->add(refused.source, refused.destination, refused.modifier), -1);
        ASSERT_FALSE(log.messages().empty()) << refused.reason;
        EXPECT_THAT(log.messages().back().text, HasSubstr(refused.reason));
    }
    EXPECT_EQ(m_mapping->m_data.size(), 0u);
}
