/*
 * Exercises connections between fields of two extensions: which pairs may connect, when a value
 * travels from source to sink, and what happens when an end, an extension or the connection itself
 * goes away in the middle. The fixture supplies a source and a sink extension; a test hangs its
 * fields into their input, output and parameter containers and joins them with a QvConnection or
 * through the factory. Creating a valid connection copies the current value at once, and later
 * assignments to the source push new ones. The fields are locals of a test body, so the fixture's
 * extensions outlive them.
 */
#include "Qv/QvConnection.h"

#include "Qv/QvConnectionFactory.h"
#include "Qv/QvEnum.h"
#include "Qv/QvPointer.h"
#include "QvData/Container.h"
#include "QvData/EnumField.h"
#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "QvData/FieldListener.h"
#include "QvData/Vector.h"
#include "RecordedLog.h"
#include "application/ApplicationContext.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

using Qv::QvConnection;
using QvData::Container;
using QvData::Field;

namespace {

// Owns one extension and hands out its three containers, whose role decides what a field may
// connect to. Without join() the extension has no application.
struct Extension
{
    /// Makes the extension active content of an application, where the new fields of a container are reported.
    void join(std::shared_ptr<QvSim::ApplicationContextData> const& application)
    {
        application->m_inApplication = true;
        node->getFieldsContainer()->_setApplicationContext(QvSim::ApplicationContext(application));
        // One count makes the extension active. A test that takes it back with
        // _decrementManageCount() brings the extension to rest while it stays in the application.
        node->getFieldsContainer()->_incrementManageCount();
    }

    // Runs before the node member is released, so the container is still there to let go of the
    // application data it was given.
    ~Extension() { node->getFieldsContainer()->_setApplicationContext(QvSim::ApplicationContext()); }

    Container* inputs() { return node->getInputContainer(); }

    Container* outputs() { return node->getOutputContainer(); }

    Container* parameters() { return node->getParameterContainer(); }

    Qv::QvSmartPtr<QvSim::QvExtension> node{new QvSim::QvExtension};
};

class QvConnectionTest : public testing::Test
{
protected:
    Extension m_from;
    Extension m_to;
};

// Asks the sorter, a singleton shared by the whole process, whether the field is known as a sink.
// A connection that left its entry behind would therefore show up here after its end.
bool isRegistered(QvData::FieldBase const& field)
{
    return QvSim::QvExtensionSorter::instance().isFieldConnected(&field);
}

} // namespace

// Tries the nine pairings of the three roles. An output reaches any role, a parameter reaches
// parameters and inputs, and an input reaches inputs only.
TEST_F(QvConnectionTest, TheRolesDecideWhatConnects)
{
    Field<int> fromInput("in", 1, m_from.inputs());
    Field<int> fromOutput("out", 2, m_from.outputs());
    Field<int> fromParameter("par", 3, m_from.parameters());
    Field<int> toInput("in", 0, m_to.inputs());
    Field<int> toOutput("out", 0, m_to.outputs());
    Field<int> toParameter("par", 0, m_to.parameters());

    struct Case
    {
        Field<int>& source;
        Field<int>& sink;
        bool isAllowed;
    };

    for (Case const& test :
        std::vector<Case>{{fromOutput, toInput, true}, {fromOutput, toParameter, true}, {fromOutput, toOutput, true},
            {fromParameter, toParameter, true}, {fromParameter, toInput, true}, {fromParameter, toOutput, false},
            {fromInput, toInput, true}, {fromInput, toOutput, false}, {fromInput, toParameter, false}}) {
        // The sinks are shared between cases. After the first case toInput holds 2, which a later
        // refused or idle connection could pass off as its own result.
        test.sink = 0;
        // A fresh log per case lets the message count start from zero.
        RecordedLog const log(Qv::eLogDebug);
        {
            QvConnection const connection(&test.source, &test.sink, false);
            EXPECT_EQ(connection.isValid(), test.isAllowed);
            EXPECT_EQ(isRegistered(test.sink), test.isAllowed);
            // The sources hold 1, 2 and 3, so a copied value can't be mistaken for the 0 of a
            // refused connection.
            EXPECT_EQ(test.sink.getValue(), test.isAllowed ? test.source.getValue() : 0);
            // The constructor doesn't throw on a refused pair; it leaves an invalid connection and
            // logs two messages.
            EXPECT_EQ(log.messages().size(), test.isAllowed ? 0u : 2u);
        }
        // The inner scope has ended the connection, which must have withdrawn the sink from the
        // sorter.
        EXPECT_FALSE(isRegistered(test.sink));
    }
}

// Two connections form a ring. With a = 5 the value goes to b, and from there the way back must
// stop instead of starting the next lap.
TEST_F(QvConnectionTest, AValueThatComesBackIsNotSentAgain)
{
    Field<int> a("a", 1, m_from.inputs());
    Field<int> b("b", 0, m_to.inputs());
    QvConnection const forth(&a, &b, false);
    // The last argument marks the connection as feedback, the one that closes the ring.
    QvConnection const back(&b, &a, true);
    a = 5;
    EXPECT_EQ(b.getValue(), 5);
    b = 7;
    EXPECT_EQ(a.getValue(), 7);
}

// The flag of disable() and enable() decides whether the sorter entry goes along: disable(false)
// only stops the values, while disable(true) also withdraws the sink.
TEST_F(QvConnectionTest, ADisabledConnectionRests)
{
    Field<int> source("s", 1, m_from.outputs());
    Field<double> sink("s", 0.0, m_to.inputs());
    QvConnection connection(&source, &sink, false);
    connection.disable(false);
    EXPECT_TRUE(isRegistered(sink));
    source = 2;
    // Still the 1 copied at construction, converted from int to double.
    EXPECT_EQ(sink.getValue(), 1.0);
    connection.disable(true);
    EXPECT_FALSE(isRegistered(sink));
    connection.enable(true);
    EXPECT_TRUE(isRegistered(sink));
    // Enabling fetches the current value of the source, so the 2 assigned during the pause arrives
    // without a new assignment.
    EXPECT_EQ(sink.getValue(), 2.0);
}

TEST_F(QvConnectionTest, AWithdrawnConnectionGoesWithItsFieldsToo)
{
    Field<int> source("a", 1, m_from.outputs());
    auto sink = std::make_unique<Field<int>>("a", 0, m_to.inputs());
    // Nobody deletes this connection by hand: it ends itself when one of its fields goes, and the
    // QvPointer turns null with it.
    Qv::QvPointer<Qv::QvConnectionBase> const connection(new QvConnection(&source, sink.get(), false));
    // Takes the connection out of the sorter. It must still hear of the death of its fields
    // afterwards, or it would keep a dangling sink.
    connection->disable(true);
    sink.reset();
    EXPECT_FALSE(connection);
}

// The application mode is looked up when a value is due, not once at creation: the same connection
// delivers 1, holds back 2 and delivers 3 as the mode changes.
TEST_F(QvConnectionTest, AnOutputDrivesAParameterInEditingModeOnly)
{
    auto const data = std::make_shared<QvSim::ApplicationContextData>();
    m_to.node->getFieldsContainer()->_setApplicationContext(QvSim::ApplicationContext(data));
    Field<int> source("s", 1, m_from.outputs());
    Field<int> sink("s", 0, m_to.parameters());
    QvConnection const connection(&source, &sink, false);
    // Such a connection imposes no order on the two extensions, unlike what its output source
    // might suggest.
    EXPECT_FALSE(connection.isSortable());
    EXPECT_EQ(sink.getValue(), 1);
    // A plain write to the shared data; no call tells the connection about it.
    data->m_applicationMode = QvSim::eApplicationMode::kSimulating;
    source = 2;
    EXPECT_EQ(sink.getValue(), 1);
    data->m_applicationMode = QvSim::eApplicationMode::kEditing;
    source = 3;
    EXPECT_EQ(sink.getValue(), 3);
}

// A resting extension receives nothing, and waking it does not fetch what it missed. This differs
// from enabling a disabled connection, which does transfer the current value.
TEST_F(QvConnectionTest, NothingReachesAnInactiveExtension)
{
    m_to.join(std::make_shared<QvSim::ApplicationContextData>());
    Field<int> source("s", 1, m_from.outputs());
    Field<int> sink("s", 0, m_to.inputs());
    QvConnection const connection(&source, &sink, false);
    // Takes the count from join() back to zero, after the connection has delivered its first 1.
    m_to.node->getFieldsContainer()->_decrementManageCount();
    source = 2;
    EXPECT_EQ(sink.getValue(), 1);
    m_to.node->getFieldsContainer()->_incrementManageCount();
    EXPECT_EQ(sink.getValue(), 1); // nothing is caught up on
    source = 3;
    EXPECT_EQ(sink.getValue(), 3);
}

// The sink's extension is not a fixed property of a connection: a container can carry the field to
// another one. The activity that counts is that of the extension the field is in now.
TEST_F(QvConnectionTest, FieldsThatMoveWithTheirContainerBelongToAnotherExtension)
{
    auto const application = std::make_shared<QvSim::ApplicationContextData>();
    m_to.join(application);
    // Joined but inactive, so the sink's new home differs from the old one in a way that a
    // transfer reveals.
    m_to.node->getFieldsContainer()->_decrementManageCount();
    Field<int> source("value", 1, m_from.outputs());
    auto rested = std::make_unique<Extension>();
    Container group("group", rested->inputs());
    Field<int> sink("value", 0, &group);
    QvConnection const connection(&source, &sink, false);

    // The group has to leave and find its new parent before the old extension is destroyed.
    rested->inputs()->_removeField(&group);
    m_to.inputs()->_addField(&group);
    rested = nullptr;
    EXPECT_EQ(connection.getSinkNode(), m_to.node.get());
    source = 2;
    EXPECT_EQ(sink.getValue(), 1) << "its new extension is inactive";
    m_to.node->getFieldsContainer()->_incrementManageCount();
    source = 3;
    EXPECT_EQ(sink.getValue(), 3);
}

// A listener on the sink deletes the source while the connection is still being set up. The
// factory has to notice and answer null, leaving no entry in the sorter.
TEST_F(QvConnectionTest, AFieldMayGoBeforeItKnowsTheConnection)
{
    struct Remover : QvData::FieldListener
    {
        void onIncomingConnectionAdded(Qv::QvConnectionBase* connection) override { delete connection->getSource(); }
    } remover;
    // A raw pointer because the listener deletes the field; an owner here would delete it a second
    // time.
    auto* const source = new Field<int>("a", 1, m_from.outputs());
    Field<int> sink("a", 0, m_to.inputs());
    sink.registerListener(&remover);
    EXPECT_EQ(Qv::QvConnectionFactory::_create(source, &sink, false), nullptr);
    EXPECT_FALSE(isRegistered(sink));
}

// After the first transfer of the whole vector, a change of one element moves that element alone.
TEST_F(QvConnectionTest, AVectorSendsSingleElements)
{
    QvData::Vector<double> source("v", m_from.outputs());
    QvData::Vector<double> sink("v", m_to.inputs());
    QvData::Vector<int> other("w", m_to.inputs());
    source.resize(3);
    QvConnection const connection(&source, &sink, false);
    EXPECT_EQ(sink.size(), 3u);
    sink.setValue(0, 9.0); // stays: only the changed element follows
    source.setValue(1, 4.0);
    EXPECT_EQ(sink.getValue(1), 4.0);
    EXPECT_EQ(sink.getValue(0), 9.0);
    // Vectors need the same element type, whereas a single int field does connect to a double
    // field.
    EXPECT_FALSE(QvConnection::areFieldsCompatible(&source, &other));
}

// Both fields have the same C++ type, so compatibility hangs on the type_info that their enum
// values carry. A missing sink is an answer of false, not an error.
TEST_F(QvConnectionTest, EnumerationsConnectWithinOneType)
{
    enum class First
    {
    };
    enum class Second
    {
    };
    Field<Qv::QvEnum> source("e", Qv::QvEnum(&typeid(First), 1), m_from.outputs());
    Field<Qv::QvEnum> same("e", Qv::QvEnum(&typeid(First), 0), m_to.inputs());
    Field<Qv::QvEnum> other("f", Qv::QvEnum(&typeid(Second), 0), m_to.inputs());
    EXPECT_TRUE(QvConnection::areFieldsCompatible(&source, &same));
    EXPECT_FALSE(QvConnection::areFieldsCompatible(&source, &other));
    EXPECT_FALSE(QvConnection::areFieldsCompatible(&source, nullptr));
}

TEST_F(QvConnectionTest, AContainerConnectsItsFieldsByName)
{
    // In an application the sink container reports fields that are added to it later, as sinkY is
    // below.
    m_to.join(std::make_shared<QvSim::ApplicationContextData>());
    Container source("c", m_from.outputs());
    Field<int> x("x", 1, &source);
    Field<int> y("y", 2, &source);
    Container sink("c", m_to.inputs());
    Field<int> sinkX("x", 0, &sink);
    RecordedLog const log(Qv::eLogWarn);
    QvConnection const connection(&source, &sink, false);
    EXPECT_EQ(sinkX.getValue(), 1);
    x = 5;
    EXPECT_EQ(sinkX.getValue(), 5);
    // There is no y in the sink yet. The second assignment must not add a warning to those already
    // logged.
    y = 6;
    y = 7;
    ASSERT_EQ(log.messages().size(), 2u); // once for the pairing, once for the field
    // A miss is not final: the next change of y finds the new field.
    Field<int> sinkY("y", 0, &sink);
    y = 8;
    EXPECT_EQ(sinkY.getValue(), 8);
}

// Pairing goes by the present name: once the source field is called y, its value lands in y while
// x keeps the last one it got.
TEST_F(QvConnectionTest, AContainerFollowsNewNamesAndReportsAMissOnce)
{
    Container source("c", m_from.outputs());
    QvData::Vector<int> vector("v", &source);
    vector.resize(2);
    // Cloning a field without a parent puts the copy into source, under the name x and with the
    // value 1.
    std::unique_ptr<QvData::FieldBase> const renamed(Field<int>("x", 1, nullptr).clone(&source));
    Container sink("c", m_to.inputs());
    Field<int> const x("x", 0, &sink);
    Field<int> const y("y", 0, &sink);
    RecordedLog const log(Qv::eLogWarn);
    QvConnection const connection(&source, &sink, false);
    renamed->setValue(2);
    renamed->setID("y");
    renamed->setValue(3);
    EXPECT_EQ(x.getValue(), 2);
    EXPECT_EQ(y.getValue(), 3);

    // Counted after the connection was made, so what it had to say about v, which has no partner,
    // is already included.
    std::size_t const messages = log.messages().size();
    vector.setValue(0, 1);
    vector.setValue(0, 2);
    EXPECT_EQ(log.messages().size(), messages);
}

// Neither extension has joined an application here, so nothing announces new fields. The
// connection must look up partners by itself when a value changes.
TEST_F(QvConnectionTest, AContainerFindsFieldsBeforeTheyAreReported)
{
    Container source("c", m_from.outputs());
    Field<int> x("x", 1, &source);
    Container sink("c", m_to.inputs());
    Field<int> const sinkX("x", 0, &sink);
    Field<int> const sinkY("y", 0, &sink);
    QvConnection const connection(&source, &sink, false);
    // A first transfer lets the connection settle its pairs before y is added to the source.
    x = 2;
    Field<int> y("y", 0, &source);
    y = 3;
    EXPECT_EQ(sinkY.getValue(), 3);

    Container inner("inner", &source);
    Field<int> z("z", 0, &inner);
    // No partner exists for inner yet; this change must pass without spoiling the later lookup,
    // which goes through both levels of names.
    z = 4;
    Container sinkInner("inner", &sink);
    Field<int> const sinkZ("z", 0, &sinkInner);
    z = 5;
    EXPECT_EQ(sinkZ.getValue(), 5);
}

// A disabled connection sends no values but must still drop its pairs as their fields die.
TEST_F(QvConnectionTest, AContainerForgetsFieldsThatGoWhileItIsDisabled)
{
    m_to.join(std::make_shared<QvSim::ApplicationContextData>());
    Container source("c", m_from.outputs());
    Field<int> x("x", 1, &source);
    Container sink("c", m_to.inputs());
    auto sinkX = std::make_unique<Field<int>>("x", 0, &sink);
    QvConnection connection(&source, &sink, false);
    // Makes sure the pair of x and sinkX has been in use before the sink field goes.
    x = 2;
    connection.disable(false);
    sinkX.reset();
    connection.enable(false);
    x = 3; // must not write into the field that is gone
    // Same name, new object: the connection has to pair anew instead of remembering the old
    // address.
    Field<int> const replacement("x", 0, &sink);
    x = 4;
    EXPECT_EQ(replacement.getValue(), 4);
}

// Elements are added with a default and assigned afterwards, so both the growth and the value of
// an element have to reach the sink.
TEST_F(QvConnectionTest, AnArrayInAContainerFollowsTheSize)
{
    Container source("c", m_from.outputs());
    QvData::FieldArray<Field<int>> array("a", &source);
    Container sink("c", m_to.inputs());
    QvData::FieldArray<Field<int>> sinkArray("a", &sink);
    QvConnection const connection(&source, &sink, false);
    array.add() = 4;
    array.add() = 5;
    ASSERT_EQ(sinkArray.size(), 2u);
    array[1] = 6;
    EXPECT_EQ(sinkArray[1].getValue(), 6);
}

// Reordering and removal must reach the sinks too, whether the array is connected by itself or
// inside a container. The two connections share one source array.
TEST_F(QvConnectionTest, AnArrayFollowsElementsThatMoveOrAreTaken)
{
    Container source("c", m_from.outputs());
    Container sink("c", m_to.inputs());
    using Array = QvData::FieldArray<Field<int>>;
    Array array("a", &source);
    Array sinkArray("a", &sink);
    Array directSink("b", m_to.inputs());
    QvConnection const connection(&source, &sink, false);
    QvConnection const directConnection(&array, &directSink, false);
    for (int i = 0; i < 4; ++i) {
        // Four different values, 0 to 3, make a wrong order visible to isEqual.
        array.add() = i;
    }
    // take() hands the element over to the caller, hence the delete in the last change.
    for (auto const& change : std::vector<std::function<void()>>{
             [&] { array.move(0, 2); }, [&] { array.move(3, 0); }, [&] { delete array.take(1); }}) {
        change();
        EXPECT_TRUE(sinkArray.isEqual(array));
        EXPECT_TRUE(directSink.isEqual(array));
    }
}

// The exception of an observer passes from the sink through the transfer to the assignment.
// Whatever the connection notes down for the time of a transfer must be undone on this way out, or
// the 3 would not arrive.
TEST_F(QvConnectionTest, AnObserverThatThrowsLeavesTheConnectionAlive)
{
    Field<int> source("s", 1, m_from.outputs());
    Field<int> sink("s", 0, m_to.inputs());
    QvConnection const connection(&source, &sink, false);
    auto const observer = sink.addObserver([](QvData::FieldBase const&) { throw std::runtime_error("boom"); });
    EXPECT_THROW(source = 2, std::runtime_error);
    // Without this the second assignment would throw as well.
    observer.destroy();
    source = 3;
    EXPECT_EQ(sink.getValue(), 3);
}

// The observer destroys the connection while its own transfer is still on the stack. After writing
// the sink, the transfer must not touch the connection again unless it knows that it is still
// there.
TEST_F(QvConnectionTest, AConnectionMayBeDeletedByItsOwnTransfer)
{
    Container source("c", m_from.outputs());
    Field<int> x("x", 1, &source);
    Container sink("c", m_to.inputs());
    Field<int> sinkX("x", 0, &sink);
    auto connection = std::make_unique<QvConnection>(&source, &sink, false);
    // Added after the connection, so the first copy of the value does not set it off.
    sinkX.addObserver([&](QvData::FieldBase const&) { connection.reset(); });
    x = 2;
    EXPECT_FALSE(connection);
    EXPECT_EQ(sinkX.getValue(), 2);
}

// The source dies during the first copy, before the factory has returned. The sink keeps the 1 it
// received, yet the caller gets null instead of a connection with a dead end.
TEST_F(QvConnectionTest, AnEndMayDieOfTheFirstValue)
{
    auto source = std::make_unique<Field<int>>("s", 1, m_from.outputs());
    Field<int> sink("s", 0, m_to.inputs());
    sink.addObserver([&](QvData::FieldBase const&) { source.reset(); });
    EXPECT_EQ(Qv::QvConnectionFactory::_create(source.get(), &sink, false), nullptr);
    EXPECT_EQ(sink.getValue(), 1);
    EXPECT_FALSE(isRegistered(sink));
}

TEST_F(QvConnectionTest, TheFactoryAnswersValidConnectionsOnly)
{
    Field<int> source("s", 1, m_from.outputs());
    Field<int> sink("s", 0, m_to.inputs());
    Field<std::string> text("t", std::string(), m_to.inputs());
    QvData::Vector<int> vector("v", m_to.inputs());

    // The caller owns what the factory returns.
    std::unique_ptr<Qv::QvConnectionBase> const connection(Qv::QvConnectionFactory::_create(&source, &sink, true));
    ASSERT_TRUE(connection);
    EXPECT_TRUE(connection->isFeedback());
    EXPECT_EQ(sink.getValue(), 1);

    RecordedLog const log(Qv::eLogDebug);
    // An int field and a vector of int differ in shape, though not in element type.
    EXPECT_EQ(Qv::QvConnectionFactory::_create(&source, &vector, false), nullptr);
    // The reversed pair fails because of the roles: an input can't drive an output.
    EXPECT_EQ(Qv::QvConnectionFactory::_create(&sink, &source, false), nullptr);
    EXPECT_EQ(log.messages().back().text,
        "QvConnectionFactory::create: failed to create connection between Inputs.s and Outputs.s.\n");
    EXPECT_FALSE(isRegistered(vector));
}
