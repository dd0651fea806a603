/*
 * Runs a master and its slaves in one process and checks that their fields end with the same
 * values. Values travel on two paths that the tests drive by hand: frames, which the master saves
 * and the slaves restore, and change events, which wait until they are dispatched. Between the two
 * steps a test can look at a state in which only one path has done its work, or let changes cross.
 * Many tests also check who may tell a change, since a value that merely follows from a received
 * one must not return and overwrite a newer one.
 */
#include "distribution/QvContentSerialization.h"

#include "QvData/ExtensionField.h"
#include "QvData/Proxy.h"
#include "QvData/Vector.h"
#include "RecordedLog.h"
#include "TwinContent.h"
#include "application/ISlaveDataProducer.h"
#include "distribution/UnownedChanges.h"
#include "events/EventData.h"
#include "events/EventManager.h"
#include "events/QvSimEventID.h"
#include "events/QvSimEventListener.h"
#include "extensions/ILocalExtension.h"
#include "stations/ControlInterfaceImplementation.h"
#include "stations/IDevice.h"
#include "training/QvQHLInterface.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

using namespace QvData;
using namespace QvSim;

namespace {

// Has one field in each container: the zero among the inputs and the angle among the outputs. The
// lever tests use the angle alone, the calibration test needs both.
struct Device : IExtension, IDevice
{
    explicit Device(QvExtension* proxy)
        : IExtension(proxy, 0)
        , IDevice(proxy)
        , m_zero("zero", 0, proxy->getInputContainer())
        , m_angle("angle", 0, proxy->getOutputContainer())
    {
    }

    Field<int> m_zero;
    Field<int> m_angle;
};

/// Computes an output from its inputs, as plug-ins do in all processes.
struct Gear : IExtension
{
    explicit Gear(QvExtension* proxy)
        : IExtension(proxy, 0)
        , m_speed("speed", 0, proxy->getInputContainer())
        , m_load("load", 0, proxy->getInputContainer())
        , m_torque("torque", 0, proxy->getOutputContainer())
    {
        // Runs on a change of either input, so after two changes the torque has been computed
        // twice, the first time from one new and one old input. With speed and load both 3 it ends
        // at 2 * 3 + 3 = 9.
        auto const compute = [this](FieldBase const&) { m_torque = 2 * m_speed.getValue() + m_load.getValue(); };
        m_speed.addObserver(compute);
        m_load.addObserver(compute);
    }

    Field<int> m_speed;
    Field<int> m_load;
    Field<int> m_torque;
};

/// Counts the changes that processes tell.
struct ChangeCounter : QvSimEventListener
{
    // Hears only what is dispatched during its lifetime. A test may create it after the changes,
    // as long as it does so before the events are delivered.
    ChangeCounter() { QvEventDispatcher::registerListener(kEvent, this); }
    ~ChangeCounter() override { QvEventDispatcher::unregisterListener(kEvent, this); }

    void listenEvent(QvSimEvent const&) override { ++count; }

    // The ID comes from the name, so this must be the name under which changes are told. With
    // another one the count would stay 0.
    static inline std::int32_t const kEvent = QvSimEventID::create("Extension Field Change Event", true);
    int count = 0;
};

/// A master and two slaves.
class QvContentSerializationTest : public testing::Test
{
protected:
    // Passes frames only. Change events stay in their queue until deliverEvents() is called, so
    // tests choose the order of the two.
    void exchange(int frames = 1)
    {
        for (int i = 0; i < frames; ++i) {
            transfer(m_sides[0], m_sides[1], m_sides[2]);
        }
    }

    /// How many fields of its only extension the master writes into the next frame.
    int countSentFields()
    {
        // Saves a frame and drops it. The tests rely on this losing nothing: a value set before
        // the count still arrives with the next exchange.
        SlaveData frame;
        m_sides[0].serialization->saveContentState(frame);
        // The payload is binary and may contain zero bytes, so its length comes from the byte
        // count and not from a terminator.
        std::string_view const payload(frame.mExtensionsBuffer.c_str(), frame.mExtensionsBytes);
        // The sum is 45, so the number of fields is the byte at index 45. A shorter payload counts
        // as no fields. This holds only while a single extension writes into the frame, and for
        // counts that fit into a char.
        constexpr std::size_t kHeaders = 12 + 17 + 16;
        return payload.size() > kHeaders ? payload[kHeaders] : 0;
    }

    /// The same on every side.
    template <class Make>
    void addEverywhere(Make const& make)
    {
        // Goes through the sides in order, so a vector that make fills has the master's entries
        // first, then those of the first and the second slave.
        for (Side& side : m_sides) {
            make(side);
        }
    }

    /// An output on every side.
    std::vector<FieldBase*> addFlow()
    {
        std::vector<FieldBase*> flows;
        for (Side& side : m_sides) {
            // The flow feeds something, which is what gets it into the frames. The index in the
            // result is the index of the side.
            flows.push_back(&side.addFeeding(side.add("pump"), "flow", Types::kIntegerType));
        }
        return flows;
    }

    static FieldBase& addLever(Side& side)
    {
        // The local pointer holds the extension until the side has taken it over. The angle is not
        // connected here, so no process needs it until a test connects it.
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        Device& device = *new Device(extension.get());
        side.add(extension, "lever");
        return device.m_angle;
    }

    static std::vector<int> valuesOf(std::vector<FieldBase*> const& fields)
    {
        std::vector<int> values;
        for (FieldBase const* const field : fields) {
            values.push_back(field->toInteger());
        }
        return values;
    }

    /// Brings the changes that processes have told to all others.
    static void deliverEvents() { QvEventDispatcher::dispatchLocalEvents(); }

    // Must stand before the sides: they are given a pointer to it, and members are destroyed in
    // reverse order, so the application outlives them.
    TestApplication m_application;
    Side m_sides[3]{{QvContentSerialization::kMaster, m_application.get()},
        {QvContentSerialization::kSlave, m_application.get()}, {QvContentSerialization::kSlave, m_application.get()}};
};

using Values = std::vector<int>;

/// Ends after the sorter of the connections, which is made later.
std::unique_ptr<Side> sAtExit;

} // namespace

TEST_F(QvContentSerializationTest, SlavesFollowTheMaster)
{
    // Without an extension the frame is empty, and exchanging it must work as well.
    EXPECT_EQ(countSentFields(), 0);
    exchange();
    auto const flows = addFlow();
    // The repeated 6 checks that a frame without a change leaves the value alone.
    for (int const value : {5, 6, 6, 7}) {
        flows[0]->setValue(value);
        exchange();
        EXPECT_EQ(valuesOf(flows), Values(3, value));
    }
}

TEST(QvContentSerialization, MayEndWithTheProcess)
{
    // The exit runs the destructors of static objects, and with them that of the side, at a time
    // when statics made later are already gone. EXPECT_EXIT does this in a child process, and a
    // crash there would change the exit code.
    auto const endProcess = [] {
        sAtExit = std::make_unique<Side>(QvContentSerialization::kMaster, nullptr);
        std::exit(0);
    };
    EXPECT_EXIT(endProcess(), testing::ExitedWithCode(0), "");
}

TEST_F(QvContentSerializationTest, FieldsKeepTheirValuesUnderNewNames)
{
    auto const flows = addFlow();
    exchange();
    for (FieldBase* const flow : flows) {
        // The slaves have already read a frame with the old name, so what they keep about the
        // field has to survive the renaming.
        EXPECT_TRUE(flow->setID("stream"));
    }
    flows[0]->setValue(5);
    exchange();
    EXPECT_EQ(valuesOf(flows), Values(3, 5));
    // A slave that joins late knows the new name only.
    Side late(QvContentSerialization::kSlave, m_application.get());
    FieldBase const& flow = late.addFeeding(late.add("pump"), "stream", Types::kIntegerType);
    transfer(m_sides[0], late);
    EXPECT_EQ(flow.toInteger(), 5);
}

TEST_F(QvContentSerializationTest, AnExtensionIsFollowedThoughAnotherOneWantedItsID)
{
    auto const flows = addFlow();
    Qv::QvSmartPtr<QvExtension> const copy(new QvExtension);
    m_sides[0].add(copy, "copy");
    // Gives the copy an ID that the pump already has. Removing the copy afterwards must not take
    // the pump out of the frames.
    copy->_setContentID(flows[0]->getOwnerExtension()->getContentID());
    m_sides[0].dispatcher->removeExtension(copy.get());

    for (std::size_t i = 0; i < flows.size(); ++i) {
        // The UUID is the same on all sides and only the file differs. The value can arrive only
        // if the sides match extensions without regard to the file.
        auto next = QvContentID::createFromUuid(QvUuid::createFromName("next"));
        next.setFile("next " + std::to_string(i));
        flows[i]->getOwnerExtension()->_setContentID(next);
    }
    flows[0]->setValue(5);
    exchange();
    EXPECT_EQ(valuesOf(flows), Values(3, 5));
}

TEST_F(QvContentSerializationTest, FieldsThatFeedOthersAreSentAsLongAsTheyDo)
{
    // Differs from a plain extension only by the interface ILocalExtension, which keeps its fields
    // out of the frames even when they feed others.
    struct Local : IExtension, ILocalExtension
    {
        explicit Local(QvExtension* proxy)
            : IExtension(proxy, 0)
        {
        }
    };

    struct Case
    {
        // Pointers to member functions, so that one loop can try each kind of source with each
        // kind of sink.
        FieldBase* (QvExtension::*addSource)(Qv::QvID const&, Types::DataTypeEnum, unsigned long);
        FieldBase* (QvExtension::*addSink)(Qv::QvID const&, Types::DataTypeEnum, unsigned long);
        bool isLocal;
        int sentFields;
    };
    // Outputs and inputs are sent when they feed an output or an input. Parameters do not count on
    // either end, and neither does a source in a local extension.
    Case const cases[] = {{&QvExtension::addOutput, &QvExtension::addInput, false, 1},
        {&QvExtension::addInput, &QvExtension::addInput, false, 1},
        {&QvExtension::addOutput, &QvExtension::addOutput, false, 1},
        {&QvExtension::addOutput, &QvExtension::addParameter, false, 0},
        {&QvExtension::addParameter, &QvExtension::addInput, false, 0},
        {&QvExtension::addOutput, &QvExtension::addInput, true, 0}};
    for (Case const& test : cases) {
        SCOPED_TRACE(&test - cases);
        Qv::QvSmartPtr<QvExtension> const sink(new QvExtension);
        Qv::QvSmartPtr<QvExtension> const source(new QvExtension);
        if (test.isLocal) {
            new Local(source.get());
        }
        // Only the source joins the master. The sink stays outside, so the count is that of the
        // source's fields alone.
        m_sides[0].add(source, "source");
        FieldBase* const from = (source.get()->*test.addSource)("from", Types::kIntegerType, QvExtension::kLastIndex);
        FieldBase* const first = (sink.get()->*test.addSink)("first", Types::kIntegerType, QvExtension::kLastIndex);
        FieldBase* const second = (sink.get()->*test.addSink)("second", Types::kIntegerType, QvExtension::kLastIndex);
        auto* const connection = Qv::QvConnectionFactory::_create(from, first, false);
        auto* const other = Qv::QvConnectionFactory::_create(from, second, false);
        EXPECT_EQ(countSentFields(), test.sentFields);
        // One of two connections is gone, and the other still needs the field. Only the end of the
        // last one takes it out of the frame.
        delete connection;
        EXPECT_EQ(countSentFields(), test.sentFields);
        delete other;
        EXPECT_EQ(countSentFields(), 0);
        // A field that has been dropped from the frames must come back with a new connection. The
        // extension is then removed while this connection still exists.
        Qv::QvConnectionFactory::_create(from, first, false);
        EXPECT_EQ(countSentFields(), test.sentFields);
        m_sides[0].dispatcher->removeExtension(source.get());
        EXPECT_EQ(countSentFields(), 0);
    }
}

TEST_F(QvContentSerializationTest, AnInputThatSeveralConnectionsFeedShowsTheSameEverywhere)
{
    std::vector<FieldBase*> flows[2];
    std::vector<FieldBase*> speeds;
    addEverywhere([&](Side& side) {
        flows[0].push_back(&side.addFeeding(side.add("pump"), "flow", Types::kIntegerType));
        flows[1].push_back(&side.addFeeding(side.add("spare pump"), "flow", Types::kIntegerType));
        // Some stand before the pumps in the frame, others between or behind them.
        for (char const* const name : {"slew", "luff", "hoist", "travel", "crane", "gate"}) {
            // Six inputs on each of three sides make the 18 values compared below. Each input is
            // fed by both pumps of its own side, whose flows are the last ones pushed.
            speeds.push_back(side.add(name).addInput("speed", Types::kIntegerType, QvExtension::kLastIndex));
            for (auto const& flow : flows) {
                Qv::QvConnectionFactory::_create(flow.back(), speeds.back(), false);
            }
        }
    });
    int value = 0;
    for (int const last : {0, 1, 1, 0}) {
        // Both flows change within one frame, and the later change counts. In the first round the
        // spare pump gets 1 and then the pump 2, so the inputs must show 2. Slaves that simply
        // applied the flows in the order of the frame would be wrong for one of the two orders.
        flows[1 - last][0]->setValue(++value);
        flows[last][0]->setValue(++value);
        exchange();
        EXPECT_EQ(valuesOf(speeds), Values(18, value));
    }
}

TEST_F(QvContentSerializationTest, AnInputIsSentWhileSeveralConnectionsFeedIt)
{
    Qv::QvSmartPtr<QvExtension> const source(new QvExtension);
    FieldBase* const flow = source->addOutput("flow", Types::kIntegerType, QvExtension::kLastIndex);
    FieldBase* const spare = source->addOutput("spare", Types::kIntegerType, QvExtension::kLastIndex);
    FieldBase* const speed = m_sides[0].add("pump").addInput("speed", Types::kIntegerType, QvExtension::kLastIndex);
    Qv::QvConnectionFactory::_create(flow, speed, false);
    // With one connection the input follows its source and is not sent. With two, its value
    // depends on which source changed last, so it is sent itself. The second round checks that
    // deleting the connection restores the first state.
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(countSentFields(), 0);
        auto* const second = Qv::QvConnectionFactory::_create(spare, speed, false);
        EXPECT_EQ(countSentFields(), 1);
        delete second;
    }
}

/// A process that joins after the mode change has not seen what was set before it.
TEST_F(QvContentSerializationTest, WhatWasSetWhileEditingReachesProcessesThatJoinTheSimulation)
{
    Qv::QvSmartPtr<QvExtension> marked[4];
    std::vector<FieldBase*> fields;
    auto const addFields = [&](Side& side) {
        // Each call adds two fields, so half their number is the index of the side: 0 to 2 for the
        // fixture's sides and 3 for the late one.
        auto& extension = marked[fields.size() / 2] = new QvExtension;
        fields.push_back(extension->addInput("marked", Types::kIntegerType, QvExtension::kLastIndex));
        // The marked input is not connected to anything. This metadata alone gets it into the
        // frames.
        fields.back()->setMetadata(kMetadataReplicated, true);
        side.add(extension, "configuration");
        Qv::QvSmartPtr<QvExtension> const interface(new QvExtension);
        new QvQHLInterface(interface.get());
        side.add(interface, "interface");
        fields.push_back(interface->addInput("speed", Types::kIntegerType, QvExtension::kLastIndex));
        side.connect(*fields.back());
    };
    addEverywhere(addFields);
    fields[0]->setValue(5);
    fields[1]->setValue(6);
    exchange();
    m_sides[0].serialization->onApplicationModeChange(eApplicationMode::kEditing, eApplicationMode::kSimulating);
    // Uses up the first frame after the mode change. The late slave reads a later one, which must
    // still hold both values.
    exchange();
    Side late(QvContentSerialization::kSlave, m_application.get());
    addFields(late);
    transfer(m_sides[0], late);
    // The marked field and the speed alternate, once for each of the four sides.
    EXPECT_EQ(valuesOf(fields), (Values{5, 6, 5, 6, 5, 6, 5, 6}));
}

TEST_F(QvContentSerializationTest, InterfacesOfObjectsAreSentOnceTheyChange)
{
    std::vector<FieldBase*> inputs;
    std::vector<FieldBase*> outputs;
    Qv::QvSmartPtr<QvExtension> const inner(new QvExtension);
    for (Side& side : m_sides) {
        Qv::QvSmartPtr<QvExtension> const interface(new QvExtension);
        new QvQHLInterface(interface.get());
        side.add(interface, "interface");
        inputs.push_back(interface->addInput("speed", Types::kIntegerType, QvExtension::kLastIndex));
        outputs.push_back(interface->addOutput("flow", Types::kIntegerType, QvExtension::kLastIndex));
        side.connect(*inputs.back());
        QvExtension& pump = side.add("pump");
        FieldBase& flow = *pump.addOutput("flow", Types::kIntegerType, QvExtension::kLastIndex);
        Qv::QvConnectionFactory::_create(&flow, outputs.back(), false);
    }
    // The input is connected and the output is fed, yet neither is sent before its first change.
    EXPECT_EQ(countSentFields(), 0);
    inputs[0]->setValue(5);
    EXPECT_EQ(countSentFields(), 1);
    exchange();
    EXPECT_EQ(valuesOf(inputs), Values(3, 5));
    outputs[0]->setValue(6);
    // The input is still counted although it has not changed since the last frame: once changed,
    // an interface field stays in the frames.
    EXPECT_EQ(countSentFields(), 2);

    inputs[0]->setValue(7);
    exchange();
    EXPECT_EQ(valuesOf(inputs), Values(3, 7));

    // What a slave's user sets goes to all.
    inputs[1]->setValue(8);
    deliverEvents();
    EXPECT_EQ(valuesOf(inputs), Values(3, 8));
}

TEST_F(QvContentSerializationTest, DevicesAreSentWholeWhileTheyAreCalibrated)
{
    std::vector<FieldBase*> zeros;
    std::vector<QvSmartInterface<IDevice>> devices;
    for (Side& side : m_sides) {
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        auto& device = *new Device(extension.get());
        devices.emplace_back(extension);
        // The side does not have the device yet, so the request is refused. The same call succeeds
        // below, after the device has been added.
        EXPECT_FALSE(side.serialization->enableDeviceTransfer(devices.back()));
        side.add(extension, "wheel");
        side.connect(device.m_angle);
        zeros.push_back(&device.m_zero);
    }
    EXPECT_EQ(countSentFields(), 1);
    EXPECT_TRUE(m_sides[0].serialization->enableDeviceTransfer(devices[0]));
    // The container of the outputs takes the connected one along.
    EXPECT_EQ(countSentFields(), 2);
    // The zero is not connected, so it reaches the slaves only with its container.
    zeros[0]->setValue(5);
    exchange();
    EXPECT_EQ(valuesOf(zeros), Values(3, 5));
    // Ending the transfer leaves the connected angle, as before the calibration.
    EXPECT_TRUE(m_sides[0].serialization->disableDeviceTransfer(devices[0]));
    EXPECT_EQ(countSentFields(), 1);
    EXPECT_FALSE(m_sides[0].serialization->enableDeviceTransfer({}));
}

TEST_F(QvContentSerializationTest, EverybodyHearsOfALeverThatIsHeldBeforeTheyNeedIt)
{
    std::vector<FieldBase*> angles;
    auto const connect = [&](Side& side, FieldBase& angle) {
        // Whatever changes while connecting counts as nobody's decision, so connecting a side
        // whose lever stands at 0 does not compete with the 5 of the first slave.
        UnownedChanges const scope;
        side.connect(angle);
    };
    addEverywhere([&](Side& side) { angles.push_back(&addLever(side)); });
    angles[1]->setValue(5);
    deliverEvents();
    // Nobody has connected the lever yet, so the slave keeps its 5 to itself.
    EXPECT_EQ(valuesOf(angles), (Values{0, 5, 0}));
    for (std::size_t i = 0; i < 3; ++i) {
        connect(m_sides[i], *angles[i]);
    }
    // The 5 was set before anybody needed it, so no new change announces it. It must spread
    // through this sequence of frames and events alone.
    exchange();
    deliverEvents();
    exchange();
    EXPECT_EQ(valuesOf(angles), Values(3, 5));
    // After some time, too, the master may take it over.
    exchange(1000);
    angles[0]->setValue(6);
    deliverEvents();
    exchange();
    EXPECT_EQ(valuesOf(angles), Values(3, 6));
    // Makes the first slave the last to decide again. The newcomer thus has to learn a value that
    // did not come from the master.
    angles[1]->setValue(5);
    deliverEvents();

    Side newcomer(QvContentSerialization::kSlave, m_application.get());
    angles.push_back(&addLever(newcomer));
    connect(newcomer, *angles[3]);
    m_application->getApplicationContext().getEventManager()->sendEvent(
        QvApplication::kNewNetworkApplicationAddedEvent, EventData() << std::uint32_t());
    // Two rounds, so that what a side sends in answer to the arrival is delivered too. No frame is
    // exchanged: the newcomer gets the 5 from events alone.
    deliverEvents();
    deliverEvents();
    EXPECT_EQ(valuesOf(angles), Values(4, 5));
}

TEST_F(QvContentSerializationTest, AMasterHearsOfALeverThatItAloneNeeds)
{
    std::vector<FieldBase*> angles;
    addEverywhere([&](Side& side) { angles.push_back(&addLever(side)); });
    angles[1]->setValue(5);
    // The slaves do not connect theirs. The first one has to learn from the master that its
    // earlier 5 is wanted.
    m_sides[0].connect(*angles[0]);
    exchange();
    deliverEvents();
    EXPECT_EQ(valuesOf(angles), Values(3, 5));
    // Now that the need is known, the next change takes only an event and no further frame.
    angles[1]->setValue(6);
    deliverEvents();
    EXPECT_EQ(valuesOf(angles), Values(3, 6));
}

TEST_F(QvContentSerializationTest, AChangeOfASlaveReachesEverybodyAndStays)
{
    auto const flows = addFlow();
    flows[0]->setValue(1);
    exchange();
    flows[1]->setValue(2);
    exchange();
    // The frame still holds the master's 1. It must neither undo the slave's own 2 nor carry that
    // 2 to the other slave, which hears of it by event.
    EXPECT_EQ(valuesOf(flows), (Values{1, 2, 1}));
    deliverEvents();
    EXPECT_EQ(valuesOf(flows), Values(3, 2));
    // The master has adopted the 2, so further frames confirm it instead of bringing back the 1.
    exchange(3);
    EXPECT_EQ(valuesOf(flows), Values(3, 2));

    // The master takes it back.
    flows[0]->setValue(3);
    // While the field belongs to the slave, the master's change is told as an event. The following
    // 4 needs only a frame.
    deliverEvents();
    EXPECT_EQ(valuesOf(flows), Values(3, 3));
    flows[0]->setValue(4);
    exchange();
    EXPECT_EQ(valuesOf(flows), Values(3, 4));
}

TEST_F(QvContentSerializationTest, WhatNobodyDecidedOnASlaveGoesWithTheNextFrame)
{
    auto const flows = addFlow();
    auto const changeUnowned = [&](int side, int value) {
        // Ends with the lambda, so only this one change is unowned, not the delivery that follows.
        UnownedChanges const scope;
        flows[side]->setValue(value);
    };
    flows[0]->setValue(1);
    exchange();
    // Whether the master was the last to change the field, or this slave, or another one.
    for (int const last : {0, 1, 2}) {
        // Gives 2, 3 and 4 for the three sides, so each round has a value of its own and none
        // equals the 9.
        flows[last]->setValue(2 + last);
        deliverEvents();
        exchange();
        changeUnowned(1, 9);
        deliverEvents();
        // The event queue does not carry the 9, so it stays on the slave until the next frame
        // overwrites it.
        EXPECT_EQ(valuesOf(flows), (Values{2 + last, 9, 2 + last}));
        exchange();
        EXPECT_EQ(valuesOf(flows), Values(3, 2 + last));
    }
    // Such a change of the master reaches all processes.
    changeUnowned(0, 5);
    deliverEvents();
    EXPECT_EQ(valuesOf(flows), Values(3, 5));
}

TEST_F(QvContentSerializationTest, ChangesThatCrossEndWithOneValue)
{
    auto const flows = addFlow();
    exchange();
    // Saved while the flow is still 0, and read only after both slaves have made their changes,
    // like a frame that was delayed on its way.
    SlaveData olderFrame;
    m_sides[0].serialization->saveContentState(olderFrame);
    flows[1]->setValue(1);
    flows[2]->setValue(2);
    deliverEvents();
    // Either 1 or 2 may win. The test demands only that all sides agree and that the old 0 is
    // gone.
    int const last = flows[0]->toInteger();
    EXPECT_EQ(valuesOf(flows), Values(3, last));
    EXPECT_NE(last, 0);
    // A frame that the master sent before does not bring the old value back.
    m_sides[1].serialization->restoreContentState(olderFrame);
    m_sides[2].serialization->restoreContentState(olderFrame);
    EXPECT_EQ(valuesOf(flows), Values(3, last));
    exchange();
    EXPECT_EQ(valuesOf(flows), Values(3, last));
}

TEST_F(QvContentSerializationTest, AFieldThatOnlyFollowsAReceivedOneBelongsToNobody)
{
    std::vector<FieldBase*> flows;
    std::vector<FieldBase*> levels;
    for (Side& side : m_sides) {
        flows.push_back(side.add("pump").addOutput("flow", Types::kIntegerType, QvExtension::kLastIndex));
        levels.push_back(side.add("tank").addInput("level", Types::kIntegerType, QvExtension::kLastIndex));
        side.connect(*levels.back());
        Qv::QvConnectionFactory::_create(flows.back(), levels.back(), false);
    }
    for (int value = 1; value < 4; ++value) {
        flows[0]->setValue(value);
        exchange();
        EXPECT_EQ(valuesOf(levels), Values(3, value));
    }
    // Starts after the changes but before their delivery, so it would hear of each level that a
    // slave had told as its own.
    ChangeCounter const changes;
    deliverEvents();
    EXPECT_EQ(changes.count, 0);
}

/// The levers that drive the inputs may be connected on the master alone, or not at all.
TEST_F(QvContentSerializationTest, SlavesFollowTheInputsToWhichAControlInterfaceLeads)
{
    std::vector<FieldBase*> speeds;
    std::vector<FieldBase*> levers;
    addEverywhere([&](Side& side) {
        Qv::QvSmartPtr<QvObject> const object(new QvObject);
        auto* const controlInterface = new QvContent::ControlInterfaceImplementation(object.get());
        controlInterface->addInput("speed", Types::kIntegerType, QvExtension::kLastIndex);
        levers.push_back(controlInterface->getInput("speed"));
        side.add(object, "levers");
        speeds.push_back(side.add("pump").addInput("speed", Types::kIntegerType, QvExtension::kLastIndex));
    });
    speeds[0]->setValue(4);
    exchange();
    // Without a link nothing leads to the speed, so the master's 4 is not sent.
    EXPECT_EQ(valuesOf(speeds), (Values{4, 0, 0}));
    for (std::size_t i = 0; i < speeds.size(); ++i) {
        // Relies on the inputs of a control interface being proxies. Once linked, the speed is
        // sent with the next frame, although it has not changed again.
        static_cast<Proxy*>(levers[i])->addLink(speeds[i]);
    }
    exchange();
    EXPECT_EQ(valuesOf(speeds), Values(3, 4));
    speeds[1]->setValue(5);
    deliverEvents();
    exchange();
    EXPECT_EQ(valuesOf(speeds), Values(3, 5));
}

TEST_F(QvContentSerializationTest, WhatFollowsFromAFrameDoesNotComeBackToTheMaster)
{
    std::vector<FieldBase*> flows;
    std::vector<FieldBase*> torques;
    for (Side& side : m_sides) {
        flows.push_back(side.add("pump").addOutput("flow", Types::kIntegerType, QvExtension::kLastIndex));
        // Some stand before the pump in the frame, others behind it.
        for (char const* const name : {"slew", "luff", "hoist", "travel"}) {
            Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
            auto* const gear = new Gear(extension.get());
            side.add(extension, name);
            side.connect(gear->m_torque);
            Qv::QvConnectionFactory::_create(flows.back(), &gear->m_speed, false);
            torques.push_back(&gear->m_torque);
        }
    }
    flows[0]->setValue(1);
    exchange();
    EXPECT_EQ(valuesOf(torques), Values(12, 2));
    flows[0]->setValue(2);
    deliverEvents();
    // The first four values are the master's. Had the slaves told the torque 2 that they computed
    // from the frame, this delivery would have set the master's 4 back to 2.
    EXPECT_EQ(valuesOf(torques), (Values{4, 4, 4, 4, 2, 2, 2, 2, 2, 2, 2, 2}));
}

/// Each of two slaves has not heard of the other one's change when it computes the torque.
TEST_F(QvContentSerializationTest, WhatFollowsFromChangesThatCrossIsRightEverywhereAndNotToldAgain)
{
    std::vector<Gear*> gears;
    std::vector<FieldBase*> torques;
    for (Side& side : m_sides) {
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        gears.push_back(new Gear(extension.get()));
        side.add(extension, "gear");
        for (FieldBase* const field : {&gears.back()->m_speed, &gears.back()->m_load, &gears.back()->m_torque}) {
            side.connect(*field);
        }
        torques.push_back(&gears.back()->m_torque);
    }
    for (int const value : {1, 2, 3}) {
        exchange();
        // Holds the values of the previous round. Reading it after the delivery must not bring
        // them back.
        SlaveData olderFrame;
        m_sides[0].serialization->saveContentState(olderFrame);
        ChangeCounter const changes;
        // In the second round the first slave computes 2 * 2 + 1 = 5 and the other one 2 * 1 + 2 =
        // 4. Neither is right: once both inputs have arrived everywhere, the torque must be 2 * 2
        // + 2 = 6.
        gears[1]->m_speed = value;
        gears[2]->m_load = value;
        deliverEvents();
        // Would deliver anything that a side told in reply to the first delivery. The count of 4
        // shows that there is no such echo.
        deliverEvents();
        EXPECT_EQ(changes.count, 4) << "two inputs, and the torque twice";
        m_sides[1].serialization->restoreContentState(olderFrame);
        m_sides[2].serialization->restoreContentState(olderFrame);
        EXPECT_EQ(valuesOf(torques), Values(3, 3 * value));
    }
}

/// The slave's speed and its torque arrive one after the other, and somebody else changes the speed between them.
TEST_F(QvContentSerializationTest, WhatFollowsFromAChangeBelongsToTheSpeedThatCountsThoughAnotherChangeComesBetween)
{
    for (bool const haveReadFrames : {true, false}) {
        // The change in between comes from the master or from the other slave.
        for (int const other : {0, 2}) {
            SCOPED_TRACE(testing::Message() << "side " << other << (haveReadFrames ? "" : ", before the first frame"));
            Side sides[3]{{QvContentSerialization::kMaster, m_application.get()},
                {QvContentSerialization::kSlave, m_application.get()},
                {QvContentSerialization::kSlave, m_application.get()}};
            std::vector<Gear*> gears;
            for (Side& side : sides) {
                Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
                gears.push_back(new Gear(extension.get()));
                side.add(extension, "gear");
                side.connect(gears.back()->m_speed);
                side.connect(gears.back()->m_torque);
            }
            if (haveReadFrames) {
                transfer(sides[0], sides[1], sides[2]);
            }
            // Hears of the speed before the gear does.
            auto const between = gears[1]->m_speed.getParent()->addObserver([&](FieldBase const&) {
                // The speed is 0 only until it gets its 2 here, so the change in between happens
                // once.
                if (gears[other]->m_speed.getValue() == 0) {
                    if (other == 0) {
                        // Lets the speed of 1 reach the master before it sets 2. The torque that
                        // belongs to the 1 is computed and told only afterwards.
                        deliverEvents();
                    }
                    gears[other]->m_speed = 2;
                }
            });
            gears[1]->m_speed = 1;
            // Ended before the delivery, so that speeds arriving by event do not set it off again.
            between.destroy();
            deliverEvents();
            deliverEvents();
            constexpr int kUntilAllFollowTheMaster = 200;
            for (int frame = 0; frame < kUntilAllFollowTheMaster; ++frame) {
                transfer(sides[0], sides[1], sides[2]);
            }
            for (Gear const* const gear : gears) {
                // The test leaves open which speed wins. It demands that all agree with the master
                // and that no torque is left over from the losing speed. The load stays 0, so the
                // torque is twice the speed.
                EXPECT_EQ(gear->m_speed.getValue(), gears[0]->m_speed.getValue());
                EXPECT_EQ(gear->m_torque.getValue(), 2 * gear->m_speed.getValue());
            }
        }
    }
}

TEST_F(QvContentSerializationTest, WhatAProducerSetsFromAFrameDoesNotComeBackToTheMaster)
{
    struct Producer : IExtension, ISlaveDataProducer
    {
        explicit Producer(QvExtension* proxy)
            : IExtension(proxy, 0)
            , ISlaveDataProducer(proxy)
            , m_flow("flow", 0, proxy->getOutputContainer())
        {
        }

        void publishSlaveData(std::ostream& stream) override { stream << m_flow.getValue(); }

        // Sets the output while the slave reads a frame. Such a change must count as received and
        // not as the slave's own.
        void receiveSlaveData(std::istream& stream) override
        {
            int flow = 0;
            stream >> flow;
            m_flow = flow;
        }

        Field<int> m_flow;
    };

    std::vector<FieldBase*> flows;
    for (Side& side : m_sides) {
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        flows.push_back(&(new Producer(extension.get()))->m_flow);
        side.add(extension, "pump");
        side.connect(*flows.back());
    }
    flows[0]->setValue(1);
    exchange();
    flows[0]->setValue(2);
    deliverEvents();
    // The new 2 waits for the next frame, so the slaves still show 1. Had they told the 1 that
    // their producers set, the master would have lost its 2.
    EXPECT_EQ(valuesOf(flows), (Values{2, 1, 1}));
}

TEST_F(QvContentSerializationTest, VectorsReachEverybodyFromWhereverTheyChange)
{
    std::vector<Vector<double>*> vectors;
    for (Side& side : m_sides) {
        QvExtension& pump = side.add("pump");
        vectors.push_back(new Vector<double>("levels", pump.getOutputContainer()));
        vectors.back()->_setDeletable(true);
        vectors.back()->resize(10000);
        side.connect(*vectors.back());
    }
    auto const areEqual = [&] { return vectors[1]->isEqual(*vectors[0]) && vectors[2]->isEqual(*vectors[0]); };
    vectors[0]->setValue(5000, 1);
    exchange();
    // A second change at another index, so both elements must have arrived for the vectors to be
    // equal.
    vectors[0]->setValue(6000, 2);
    exchange();
    EXPECT_TRUE(areEqual());

    for (std::size_t i = 0; i < 100; ++i) {
        vectors[1]->setValue(i, 3);
    }
    // The slave's 100 changes have not been delivered yet, so both sides have changed different
    // parts of the same vector.
    vectors[0]->setValue(7000, 4);
    m_application->update();
    m_application->update();
    EXPECT_TRUE(areEqual());
    EXPECT_EQ(vectors[0]->getValue(99), 3);
    // What the master still had to send is not lost with the change.
    vectors[0]->resize(9000);
    // Index 8000 is still valid after the vector has shrunk to 9000 elements. The new size and the
    // new value must both get through, though a slave changed the vector before.
    vectors[0]->setValue(8000, 5);
    m_application->update();
    m_application->update();
    exchange();
    EXPECT_EQ(vectors[2]->getValue(8000), 5);
}
