/*
 * Exercises the records with which an extension keeps source fields connected to sink fields,
 * inside one object that holds two parts and the node with the records. The tests change a record
 * or its surroundings and then look at the live connection in the sorter, the error texts of the
 * node and the value that arrived in the sink. Connecting moves a first value and notifies
 * observers in the middle of the work, so many tests let an observer throw, delete the record or
 * take an extension out at that moment. Others let fields die and return, or pass the records
 * through loading.
 */
#include "connections/ConnectionContainerExtension.h"

#include "QvData/FieldInternal.h"
#include "QvData/Vector.h"
#include "RecordedLog.h"
#include "application/ApplicationContext.h"
#include "application/ExecuteLaterManager.h"
#include "distribution/QvSerializationUtils.h"
#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvObject.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>
#include <utility>

using QvContent::ConnectionContainerData;
using QvContent::ConnectionContainerExtension;
using QvData::Field;
using QvData::FieldInternal;
using QvSim::QvExtension;

namespace {

/// An object with two parts, "out" of the first and "in" of the second, and the connections between them.
class ConnectionContainerTest : public testing::Test
{
protected:
    // The node has to be in the same object as both parts, since a record does not connect across
    // objects.
    ConnectionContainerTest()
    {
        m_object->add(m_first.get());
        m_object->add(m_second.get());
        m_object->add(m_node.get());
    }

    // Returns record 0, so it may be called only while the container is empty. Tests keep the
    // reference while further records are added.
    ConnectionContainerData& connect()
    {
        EXPECT_EQ(m_connections.create(m_out.get(), m_in.get(), false), 0u);
        return m_connections.getConnections()[0];
    }

    /// What the Connections extension shows to its user.
    std::string errors() const
    {
        std::string texts;
        for (unsigned long i = 0; i < m_node->getErrorCount(); ++i) {
            texts += m_node->getError(i) + "\n";
        }
        return texts;
    }

    // Asks the sorter and not the record, so it tells whether a connection is live. It works for a
    // source as well as for a sink.
    static bool isConnected(QvData::FieldBase const& field)
    {
        return QvSim::QvExtensionSorter::instance().isFieldConnected(&field);
    }

    Qv::QvSmartPtr<QvSim::QvObject> m_object{new QvSim::QvObject};
    Qv::QvSmartPtr<QvExtension> m_first{new QvExtension};
    Qv::QvSmartPtr<QvExtension> m_second{new QvExtension};
    Qv::QvSmartPtr<QvExtension> m_node{new QvExtension};
    // The fields are declared after the extensions because they are built into their containers.
    // Being destroyed in reverse order, they also go first.
    std::unique_ptr<Field<int>> m_out = std::make_unique<Field<int>>("out", 1, m_first->getOutputContainer());
    std::unique_ptr<Field<int>> m_in = std::make_unique<Field<int>>("in", 0, m_second->getInputContainer());
    ConnectionContainerExtension& m_connections = *new ConnectionContainerExtension(m_node.get());
};

} // namespace

TEST_F(ConnectionContainerTest, ANewRecordIsCompleteWhenOthersHearOfIt)
{
    std::function<void()> hook = [] { throw std::runtime_error("Nobody can show this."); };
    auto observer = m_connections.getConnections().addObserver([&](QvData::FieldBase const&) {
        // The hook is emptied before it is called, so it acts on the first notification only, even
        // if its own work causes more.
        if (auto const call = std::exchange(hook, nullptr)) {
            call();
        }
    });
    // The exception passes through create, but the record is already in the container and
    // connected, and can be destroyed as usual.
    EXPECT_THROW(m_connections.create(m_out.get(), m_in.get(), false), std::runtime_error);
    EXPECT_TRUE(isConnected(*m_in));
    EXPECT_TRUE(m_connections.destroy(0));

    std::unique_ptr<ConnectionContainerData> taken;
    // The observer takes the record out while create is still running. The record must already
    // know its sink then, and create must not rely on it being in the container.
    hook = [&] { taken.reset(m_connections.getConnections().take(std::size_t(0))); };
    m_connections.create(m_out.get(), m_in.get(), false);
    EXPECT_TRUE(taken && taken->getSink() == m_in.get());

    // This time the source field dies during the notification, and no connection to it may remain.
    hook = [this] { m_out = nullptr; };
    connect();
    EXPECT_FALSE(isConnected(*m_in));
    // The observer refers to the local hook, while the records live on until the fixture is gone.
    observer.destroy();
}

TEST_F(ConnectionContainerTest, ARecordKeepsItsFieldsConnected)
{
    ConnectionContainerData const& record = connect();
    // Connecting hands over the current value at once: the sink started with 0.
    EXPECT_EQ(m_in->getValue(), 1);
    *m_out = 5;
    EXPECT_EQ(m_in->getValue(), 5);
    EXPECT_EQ(record.getError(), "");
    EXPECT_EQ(errors(), "");

    RecordedLog const log(Qv::eLogDebug);
    // The sink already has this record, so its index comes back, with one message in the log and
    // no second record, although the last argument differs.
    EXPECT_EQ(m_connections.create(m_out.get(), m_in.get(), true), 0u);
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(m_connections.getConnections().size(), 1u);

    // There is no record 1, which gives false and leaves record 0 alone.
    EXPECT_FALSE(m_connections.destroy(1));
    EXPECT_TRUE(m_connections.destroy(0));
    EXPECT_FALSE(isConnected(*m_in));
}

TEST_F(ConnectionContainerTest, FindsARecordByItsSinkWhateverOthersDoToIt)
{
    Field<int> other("other", 0, m_second->getInputContainer());
    Field<int> third("third", 0, m_second->getInputContainer());
    auto& records = m_connections.getConnections();
    // An extension that rests in a simulation calls no observers.
    for (bool const rests : {false, true}) {
        SCOPED_TRACE(rests);
        // The lookup by sink has to give the same indexes in both rounds, so it cannot depend on
        // notifications to keep up with changes.
        m_node->getFieldsContainer()->setApplicationModeIsEditing(!rests);
        records.clear();
        ASSERT_EQ(m_connections.create(m_out.get(), m_in.get(), false), 0u);
        ASSERT_EQ(m_connections.create(m_out.get(), &other, false), 1u);
        ASSERT_EQ(m_connections.create(m_out.get(), m_in.get(), false), 0u);

        // The sinks are now third, other. The new record for m_in is appended, which gives third,
        // other, in.
        records[0].setSink(&third);
        EXPECT_EQ(m_connections.create(m_out.get(), &third, false), 0u);
        EXPECT_EQ(m_connections.create(m_out.get(), m_in.get(), false), 2u);
        // Moving the first record to the end gives other, in, third, so third is now found at 2
        // and other at 0.
        records.move(std::size_t(0), std::size_t(2));
        EXPECT_EQ(m_connections.create(m_out.get(), &third, false), 2u);
        EXPECT_EQ(m_connections.create(m_out.get(), &other, false), 0u);

        // Leaves in, third. The taken record still names other as its sink but is no longer in the
        // container, so it must not be found.
        std::unique_ptr<ConnectionContainerData> const taken(records.take(std::size_t(0)));
        // A record without a sink takes index 2, and the new one for other gets 3.
        records.add().set(m_out.get(), nullptr, false);
        EXPECT_EQ(m_connections.create(m_out.get(), &other, false), 3u);
        // Leaves third, the one without a sink, and other. So third is at 0, and m_in, whose
        // record has just gone, gets a new one at 3.
        m_connections.destroy(0);
        EXPECT_EQ(m_connections.create(m_out.get(), &third, false), 0u);
        EXPECT_EQ(m_connections.create(m_out.get(), m_in.get(), false), 3u);
    }
}

TEST_F(ConnectionContainerTest, ARecordConnectsWhenTheExtensionComesThatItNames)
{
    ConnectionContainerData& record = connect();
    Qv::QvSmartPtr<QvExtension> const late(new QvExtension);
    Field<int> other("other", 0, late->getInputContainer());
    // An extension that rests in a simulation calls no observers.
    for (bool const rests : {false, true}) {
        SCOPED_TRACE(rests);
        m_node->getFieldsContainer()->setApplicationModeIsEditing(!rests);
        // The sink belongs to an extension outside the object. The record keeps naming it and
        // waits.
        record.setSink(&other);
        EXPECT_FALSE(isConnected(other));
        m_object->add(late.get());
        EXPECT_TRUE(isConnected(other));
        record.setSink(m_in.get());
        // The record no longer names a field of this extension, so its leaving must not touch the
        // connection.
        m_object->remove(late.get());
        EXPECT_TRUE(isConnected(*m_in));
    }
}

TEST_F(ConnectionContainerTest, RefusesWhatCannotConvertOrHasNoRoom)
{
    QvData::Vector<int> vector("v", m_first->getOutputContainer());
    QvData::Vector<double> other("v", m_second->getInputContainer());
    // Vectors of different element types do not convert. Such a pair, like a missing sink, is
    // refused by the returned index and leaves no record.
    EXPECT_EQ(m_connections.create(&vector, &other, false), ConnectionContainerExtension::kInvalidIndex);
    EXPECT_EQ(m_connections.create(m_out.get(), nullptr, false), ConnectionContainerExtension::kInvalidIndex);
    // Allows no elements at all. The failed create must not leave a record behind.
    m_connections.getConnections().getSizeField().setValidRange(0, 0);
    EXPECT_THROW(m_connections.create(m_out.get(), m_in.get(), false), std::out_of_range);
    EXPECT_TRUE(m_connections.getConnections().empty());
}

TEST_F(ConnectionContainerTest, ARecordThatCannotConnectSaysWhy)
{
    // The wrong way round.
    EXPECT_EQ(m_connections.create(m_in.get(), m_out.get(), false), 0u);
    ConnectionContainerData& record = m_connections.getConnections()[0];
    // The identifier ends the error text, which tells the texts of several records apart.
    std::string const identifier = record._getConnectionIdentifier();
    EXPECT_EQ(errors(), "Invalid Connection: source is not an output" + identifier + "\n");

    record.set(m_out.get(), m_in.get(), false);
    EXPECT_EQ(errors(), "");

    // The name is written directly into the record's field, as text. It leads to no field, so the
    // old connection has to go and the error appears.
    record["Sink Field"].setValue(std::string("Inputs.other"));
    EXPECT_EQ(errors(), "Invalid Connection: Sink field not found" + identifier + "\n");
    EXPECT_FALSE(isConnected(*m_in));

    // Gets a new record because its sink is m_out, which record 0 does not name.
    EXPECT_EQ(m_connections.create(m_in.get(), m_out.get(), false), 1u);
    EXPECT_EQ(m_node->getErrorCount(), 2u);
    record.set(nullptr, nullptr, false);
    EXPECT_EQ(m_node->getErrorCount(), 2u); // each record knows its own text
}

TEST_F(ConnectionContainerTest, ARecordTouchesItsOwnErrorOnly)
{
    // A copy of an extension has the errors before it has the records.
    m_node->addError("Invalid Connection: Target not found [2]", false);
    ConnectionContainerData& record = connect();
    // The identifier is the same as in the stale text above. The record recognises that text as
    // its own by it, although the words differ, and removes it once it is connected.
    ASSERT_EQ(record._getConnectionIdentifier(), " [2]");
    EXPECT_EQ(errors(), "");

    m_node->addError("first", false);
    record["Sink Field"].setValue(std::string("Inputs.other"));
    m_node->addError("last", false);
    // The record's text changes in its place between the two others and is not appended anew.
    record.setSource(nullptr);
    EXPECT_EQ(errors(), "first\nInvalid Connection: Source and sink fields not found [2]\nlast\n");
    // The record's text moves from index 1 to 0, so a remembered index would now remove the wrong
    // error.
    m_node->removeError(0ul);
    record.set(m_out.get(), m_in.get(), false);
    EXPECT_EQ(errors(), "last\n");

    // Somebody else writes over the record's text.
    record.setSink(nullptr);
    m_node->getFieldsContainer()->getErrors()[1] = "other";
    // The text that the record had put there is gone. Connecting again must not remove what stands
    // in its place.
    record.setSink(m_in.get());
    EXPECT_EQ(errors(), "last\nother\n");
}

TEST_F(ConnectionContainerTest, AnErrorThatComesWithCopiedMetadataIsShown)
{
    ConnectionContainerData& record = connect();
    m_connections.create(m_in.get(), m_out.get(), false);
    // Record 0 is connected and has no error of its own. With the metadata it receives the error
    // of record 1, which is then shown under its own identifier, [2].
    FieldInternal::copyFieldInternals(&m_connections.getConnections()[1], &record, false);
    EXPECT_EQ(errors(), "Invalid Connection: source is not an output [3]\n"
                        "Invalid Connection: source is not an output [2]\n");
    // Clearing the stored error removes the text of this record and leaves that of the other.
    record.getInternal()->getField("Error").setValue(0);
    EXPECT_EQ(errors(), "Invalid Connection: source is not an output [3]\n");
}

/// The parts leave before the connections do.
TEST_F(ConnectionContainerTest, RecordsReportNothingWhileTheirObjectDies)
{
    connect();
    int errorCount = 0;
    m_node->getFieldsContainer()->getErrors().addObserver([&](QvData::FieldBase const&) { ++errorCount; });
    // The object still holds this part, which therefore goes together with the object in the next
    // line.
    m_second = nullptr;
    m_object = nullptr;
    EXPECT_EQ(errorCount, 0);
    EXPECT_FALSE(isConnected(*m_out));

    // The records are kept, and tell their next object what is missing.
    Qv::QvSmartPtr<QvSim::QvObject> const next(new QvSim::QvObject);
    next->add(m_first.get());
    // The sink's extension is gone for good, so the record finds its source here but no sink.
    next->add(m_node.get());
    EXPECT_EQ(errors(), "Invalid Connection: Sink field not found [2]\n");
    Field<int> other("in", 0, m_first->getInputContainer());
    // A new sink is enough to connect the same record in its new object.
    m_connections.getConnections()[0].setSink(&other);
    EXPECT_TRUE(isConnected(*m_out));
}

/// As an editor does that removes what cannot connect.
TEST_F(ConnectionContainerTest, WhoeverHearsOfAnErrorMayDeleteItsRecordOrFail)
{
    auto& records = m_connections.getConnections();
    // Destroying a record removes its error, which calls this function again. The check for an
    // empty container ends that.
    std::function<void()> react = [&] {
        if (!records.empty()) {
            m_connections.destroy(0);
        }
    };
    m_node->getFieldsContainer()->getErrors().addObserver([&](QvData::FieldBase const&) { react(); });
    // The error is reported while create runs, and the observer deletes the new record at once.
    // create must not touch it afterwards.
    m_connections.create(m_in.get(), m_out.get(), false);
    EXPECT_TRUE(records.empty());
    EXPECT_EQ(errors(), "");

    connect();
    // Here the record is deleted inside its own setSink, which may not use any member after the
    // error has been reported.
    records[0].setSink(nullptr);
    EXPECT_TRUE(records.empty());
    EXPECT_EQ(errors(), "");

    react = [] { throw std::runtime_error("no room"); };
    ConnectionContainerData& record = connect();
    // The observer's exception reaches the caller, but the error text has been stored before it.
    EXPECT_THROW(record.set(m_in.get(), m_out.get(), false), std::runtime_error);
    EXPECT_EQ(errors(), "Invalid Connection: source is not an output" + record._getConnectionIdentifier() + "\n");
    // The other direction: the text is removed and the fields are connected, although the caller
    // sees an exception.
    EXPECT_THROW(record.set(m_out.get(), m_in.get(), false), std::runtime_error);
    EXPECT_EQ(errors(), "");
    EXPECT_TRUE(isConnected(*m_in));
    EXPECT_THROW(record.setSink(nullptr), std::runtime_error);
    // The record and its error are gone even though destroy throws, so a caller must not try again
    // with the same index.
    EXPECT_THROW(m_connections.destroy(0), std::runtime_error);
    EXPECT_TRUE(records.empty());
    EXPECT_EQ(errors(), "");
}

TEST_F(ConnectionContainerTest, WhoeverHearsOfNewEndsMayDeleteTheRecordOrFail)
{
    Field<int> other("other", 2, m_first->getOutputContainer());
    Field<int> third("third", 0, m_second->getInputContainer());
    ConnectionContainerData& record = connect();
    auto const failure = record.addObserver([](QvData::FieldBase const&) { throw std::runtime_error("no room"); });
    // Both ends are stored and the value 2 has moved although the observer throws. A failure may
    // not leave a record with one new and one old end.
    EXPECT_THROW(record.set(&other, &third, false), std::runtime_error);
    failure.destroy();
    EXPECT_EQ(record.getSource(), &other);
    EXPECT_EQ(record.getSink(), &third);
    EXPECT_EQ(third.getValue(), 2);

    // Deletes the record while its own set is notifying, so set has to finish without it.
    record.addObserver([&](QvData::FieldBase const&) { m_connections.destroy(0); });
    record.set(m_out.get(), m_in.get(), false);
    EXPECT_TRUE(m_connections.getConnections().empty());
}

TEST_F(ConnectionContainerTest, ARecordMayChangeOrGoWhileItsFirstValueMoves)
{
    Field<int> other("other", 0, m_second->getInputContainer());
    // The first value changes m_in from 0 to 1, and this observer then points the same record to
    // other. The connection that is just being made must not survive that.
    auto observer = m_in->addObserver(
        [&](QvData::FieldBase const&) { m_connections.getConnections()[0].set(m_out.get(), &other, false); });
    m_connections.create(m_out.get(), m_in.get(), false);
    observer.destroy();
    *m_out = 2;
    // m_in keeps the 1 from its short connection, and the 2 goes to other alone.
    EXPECT_EQ(m_in->getValue(), 1);
    EXPECT_EQ(other.getValue(), 2);

    observer = m_in->addObserver([&](QvData::FieldBase const&) { m_connections.destroy(0); });
    // m_in still has 1 and the source has 2, so connecting changes the value and sets off the
    // observer, which destroys the record inside setSink.
    m_connections.getConnections()[0].setSink(m_in.get());
    EXPECT_TRUE(m_connections.getConnections().empty());
    EXPECT_FALSE(isConnected(*m_out));
}

TEST_F(ConnectionContainerTest, ExtensionsMayLeaveWhileAFirstValueMoves)
{
    // Takes the sink's extension out of the object while the value is on its way into it.
    auto const observer = m_in->addObserver([&](QvData::FieldBase const&) { m_object->remove(m_second.get()); });
    ConnectionContainerData const& record = connect();
    observer.destroy();
    EXPECT_FALSE(record.valid());
    EXPECT_FALSE(isConnected(*m_in));

    // The sink's return connects the record again.
    *m_in = 0;
    // The sink was set back to 0, so the arriving 1 is a change again and calls this observer. It
    // removes the extension that holds the records while they are being connected.
    m_in->addObserver([&](QvData::FieldBase const&) { m_object->remove(m_node.get()); });
    m_object->add(m_second.get());
    // The value had already moved when the node left, but the connection must not stay behind.
    EXPECT_EQ(m_in->getValue(), 1);
    EXPECT_FALSE(isConnected(*m_in));
}

TEST_F(ConnectionContainerTest, ExtensionsMayLeaveWhileARecordGoes)
{
    Field<int> more("more", 0, m_second->getInputContainer());
    connect();
    // Since then it is known whom the first record concerns.
    m_object->remove(m_second.get());
    m_object->add(m_second.get());
    m_connections.create(m_out.get(), &more, false);
    // The first one has an error, which goes with it.
    m_in = nullptr;
    // Destroying the first record changes the node, and this observer then takes out the sink
    // extension of the second record while destroy is still at work.
    auto observer = m_node->addObserver([this](QvData::FieldBase const&) { m_object->remove(m_second.get()); });
    m_connections.destroy(0);
    observer.destroy();
    // The second record must have noticed that its sink left, although this happened inside the
    // removal of another.
    EXPECT_FALSE(isConnected(more));
}

TEST_F(ConnectionContainerTest, ARecordThatTakesOverAnotherMixesNoEnds)
{
    Field<int> otherOut("other out", 2, m_first->getOutputContainer());
    Field<int> otherIn("other in", 0, m_second->getInputContainer());
    ConnectionContainerData& record = connect();
    ASSERT_EQ(m_connections.create(&otherOut, &otherIn, false), 1u);
    ConnectionContainerData const& other = m_connections.getConnections()[1];
    // If the ends were replaced one after the other, the new source with its 2 would be connected
    // to the old sink for a moment. That m_in still has 1 shows that no such mix was live.
    record.copyValue(other);
    EXPECT_EQ(m_in->getValue(), 1);
    EXPECT_EQ(record.getSink(), &otherIn);

    // Restores the first pair, so that the same check can be made for a record that is read from a
    // stream.
    record.set(m_out.get(), m_in.get(), false);
    std::stringstream state;
    using namespace QvSim::QvSerializationUtils;
    serializeFieldTree(other, state, nullptr, nullptr, true);
    // The fields of the record arrive one by one here, which again must not connect the new source
    // to the old sink.
    deserializeFieldTree(
        record, QvData::Types::kContainerType, state, getVersion(), nullptr, [](auto&, auto) { return true; }, true);
    EXPECT_EQ(m_in->getValue(), 1);
    EXPECT_EQ(record.getSink(), &otherIn);
}

TEST_F(ConnectionContainerTest, ARecordWaitsForAMissingField)
{
    auto const application = std::make_shared<QvSim::ApplicationContextData>();
    auto const later = QvSim::ExecuteLaterManager::create();
    application->m_inApplication = true;
    // The context gets a plain pointer, so the manager has to stay alive as long as an extension
    // uses this context.
    application->m_executeLaterManager = later.get();
    for (auto const& extension : {m_first, m_second, m_node}) {
        // Each extension is set up as part of a running application, in which work can be put off
        // until the manager runs it.
        extension->getFieldsContainer()->_setApplicationContext(QvSim::ApplicationContext(application));
        extension->getFieldsContainer()->_incrementManageCount();
    }
    connect();
    m_in.reset();
    EXPECT_FALSE(isConnected(*m_out));
    // The refresh finds the sink missing and reports it once.
    m_connections._refreshConnections();
    EXPECT_EQ(m_node->getErrorCount(), 1u);
    // A new field with the old name. The record finds it by its path, not by its address.
    m_in = std::make_unique<Field<int>>("in", 0, m_second->getInputContainer());
    // Runs the work that was put off. After it the record is connected and its error is gone.
    later->executeFunctionsInPreModuleSequence();
    EXPECT_EQ(m_node->getErrorCount(), 0u);
    *m_out = 7;
    EXPECT_EQ(m_in->getValue(), 7);
    for (auto const& extension : {m_first, m_second, m_node}) {
        // The extensions belong to the fixture and outlive the manager, so the context is taken
        // from them before the test ends.
        extension->getFieldsContainer()->_setApplicationContext(QvSim::ApplicationContext());
    }
}

TEST_F(ConnectionContainerTest, ASwitchedOffRecordLetsGoOfAFieldThatDies)
{
    // Nobody is told of changes in an extension that rests.
    auto const application = std::make_shared<QvSim::ApplicationContextData>();
    application->m_inApplication = true;
    application->m_applicationMode = QvSim::eApplicationMode::kSimulating;
    ConnectionContainerData& record = connect();
    // The record has no live connection from here on, so the sorter cannot tell it that the field
    // dies.
    record.disable();
    m_second->getFieldsContainer()->_setApplicationContext(QvSim::ApplicationContext(application));
    m_in.reset();
    // Switching on must find that the sink is gone, and must not use the former address.
    record.enable(false);
    EXPECT_FALSE(record.valid());
    m_second->getFieldsContainer()->_setApplicationContext(QvSim::ApplicationContext());
}

TEST_F(ConnectionContainerTest, ARecordFollowsTheNameAndThePlaceOfItsField)
{
    QvData::FieldBase* const output = m_first->addOutput("speed", QvData::Types::kIntegerType, QvExtension::kLastIndex);
    ASSERT_EQ(m_connections.create(output, m_in.get(), false), 0u);
    ConnectionContainerData& record = m_connections.getConnections()[0];
    // The record stores the path as text and has to rewrite it when the field gets another name;
    // otherwise it would find nothing at the next lookup.
    output->setID("velocity");
    EXPECT_EQ(record["Source Field"].toString(), "Outputs.velocity");
    EXPECT_TRUE(isConnected(*m_in));

    auto* const group = static_cast<QvData::Container*>(
        m_first->addOutput("group", QvData::Types::kContainerType, QvExtension::kLastIndex));
    // Moving the field into a group changes its path as well, while the connection stays live.
    output->setParent(group);
    EXPECT_EQ(record["Source Field"].toString(), "Outputs.group.velocity");
    EXPECT_TRUE(isConnected(*m_in));
    output->setParent(m_first->getOutputContainer());

    // Also of one that was away for a while.
    m_first->removeOutput("velocity");
    // The record looks for its source while the field is away, and loses hold of the old one.
    m_connections._refreshConnections();
    m_first->addOutput("velocity", QvData::Types::kIntegerType, QvExtension::kLastIndex);
    m_connections._refreshConnections();
    // Finding the new field is not enough. The record also has to watch it, or this change of name
    // would not reach the stored path.
    m_first->getOutput("velocity").setID("rate");
    EXPECT_EQ(record["Source Field"].toString(), "Outputs.rate");
}

TEST_F(ConnectionContainerTest, TheSwitchesWorkOnTheLiveConnection)
{
    ConnectionContainerData& record = connect();
    // Cuts the live connection but keeps the record valid. Being switched off is not an error.
    record.disable();
    EXPECT_FALSE(isConnected(*m_in));
    EXPECT_TRUE(record.valid());
    EXPECT_EQ(errors(), "");
    *m_out = 3;
    // With false the connection returns without moving a value, so the sink keeps 1 although the
    // source has 3.
    record.enable(false);
    EXPECT_EQ(m_in->getValue(), 1);
    record.disable();
    // With true the current value moves at once.
    record.enable(true);
    EXPECT_EQ(m_in->getValue(), 3);

    // Set through the record's field, the change has to reach the connection that already exists
    // in the sorter.
    record["Feedback"].setValue(true);
    auto const connections = QvSim::QvExtensionSorter::instance().getConnectionsTo(m_second.get());
    ASSERT_EQ(connections.size(), 1u);
    EXPECT_TRUE(connections[0]->isFeedback());
}

TEST_F(ConnectionContainerTest, BothEndsBelongToTheObject)
{
    ConnectionContainerData& record = connect();
    // Even a record that is switched off has to follow whether its fields are in the object.
    record.disable();
    m_object->remove(m_second.get());
    EXPECT_FALSE(record.valid());
    m_object->add(m_second.get());
    EXPECT_TRUE(record.valid());
    record.enable(true);

    m_object->remove(m_second.get());
    EXPECT_FALSE(record.valid());
    EXPECT_FALSE(isConnected(*m_in));
    // Both fields still exist, so the text speaks of the hierarchy and not of a missing field.
    EXPECT_EQ(errors(), "Invalid Connection: Source and sink fields are not in the same hierarchy" +
                            record._getConnectionIdentifier() + "\n");
    m_object->add(m_second.get());
    EXPECT_TRUE(record.valid());
    EXPECT_EQ(errors(), "");

    // The records go out of the object together with their node. Their connections end although
    // both fields stay, and come back with it.
    m_object->remove(m_node.get());
    EXPECT_FALSE(isConnected(*m_in));
    m_object->add(m_node.get());
    EXPECT_TRUE(isConnected(*m_in));
}

/// The first of three connected fields has an observer that always fails. The object gets back the part that feeds
/// them, or the extension that holds the connections, or that one is loaded.
TEST_F(ConnectionContainerTest, AllConnectAlthoughAnObserverFails)
{
    Field<int> second("second", 0, m_second->getInputContainer());
    Field<int> third("third", 0, m_second->getInputContainer());
    m_in->addObserver([](int) { throw std::runtime_error("too much"); });
    // The exception of the observer passes through create, yet the connection stays. The two
    // fields after it are connected normally.
    EXPECT_ANY_THROW(m_connections.create(m_out.get(), m_in.get(), false));
    EXPECT_TRUE(isConnected(*m_in));
    m_connections.create(m_out.get(), &second, false);
    m_connections.create(m_out.get(), &third, false);
    int value = 1;
    // Goes through the steps of loading in their order: onLoading with the stored fields, then the
    // parameters, then onLoaded. The source changes before the last step, so the sinks get the new
    // value only if onLoaded connects them.
    auto const load = [&] {
        std::unique_ptr<QvData::FieldBase> const stored(m_node->getFieldsContainer()->clone(nullptr));
        auto& data = static_cast<QvData::Container&>(*stored);
        m_connections.onLoading(data, 620150820);
        m_node->getParameterContainer()->copyValue(data["Parameters"]);
        *m_out = ++value;
        std::istringstream nothing;
        m_connections.onLoaded(nothing, 620150820);
    };
    // The source changes while the part is away, so the new value in a sink proves that the
    // connection was made again.
    auto const comesBack = [&](QvExtension* part) {
        m_object->remove(part);
        *m_out = ++value;
        m_object->add(part);
    };
    std::function<void()> const returns[] = {[&] { comesBack(m_first.get()); }, [&] { comesBack(m_node.get()); }, load};
    for (auto const& comeBack : returns) {
        try {
            comeBack();
        } catch (std::runtime_error const&) { // The error of the observer may pass on, or be logged.
        }
        // The third field comes after the one that fails. It has the new value only if the error
        // did not stop the work on the remaining records.
        EXPECT_EQ(third.getValue(), value);
    }
}

TEST_F(ConnectionContainerTest, LoadedRecordsConnectAgain)
{
    // The first part is older than its plug-in, which fails.
    struct Failing : QvSim::IExtension
    {
        explicit Failing(QvExtension* proxy)
            : IExtension(proxy, 5)
        {
        }

        std::pair<QvData::FieldBase*, QvData::FieldBase*> onRestoringConnection(
            QvExtension*, std::string const&, int, QvExtension*, std::string const&, int) override
        {
            throw std::runtime_error("no such field");
        }
    };
    // Its exception must not keep the records from being connected, as both fields can still be
    // found by their names.
    new Failing(m_first.get());
    connect();
    // Runs the wrong way round, so the stored state contains an error text as well as a record
    // that cannot connect.
    EXPECT_EQ(m_connections.create(m_in.get(), m_out.get(), false), 1u);
    std::unique_ptr<QvData::FieldBase> const stored(m_node->getFieldsContainer()->clone(nullptr));
    auto& data = static_cast<QvData::Container&>(*stored);

    Qv::QvSmartPtr<QvExtension> const copy(new QvExtension);
    auto& loaded = *new ConnectionContainerExtension(copy.get());
    m_object->remove(m_node.get());
    // The copy takes the place of the first node, whose own connections ended when it left the
    // object.
    m_object->add(copy.get());
    loaded.onLoading(data, 620150820);
    // The stored errors are taken out of the data, since the records report their own anew.
    // Keeping both would show them twice.
    EXPECT_FALSE(data["Errors"].isValid());
    ASSERT_EQ(loaded.getConnections().size(), 2u);
    copy->getParameterContainer()->copyValue(data["Parameters"]);
    // An older version of the sink may have had another field of that name, whose successor would get the value.
    EXPECT_FALSE(isConnected(*m_in));
    std::istringstream nothing;
    // The stream is empty, so all that is needed must have come from the stored fields. From here
    // on the records connect.
    loaded.onLoaded(nothing, 620150820);
    *m_out = 9;
    EXPECT_EQ(m_in->getValue(), 9);
    // Just the record that runs the wrong way round has an error, and it has it once.
    EXPECT_EQ(copy->getErrorCount(), 1u);
}

TEST_F(ConnectionContainerTest, OnlyPluginsThatHaveChangedAreAskedForMissingFields)
{
    struct Plugin : QvSim::IExtension
    {
        explicit Plugin(QvExtension* proxy)
            : IExtension(proxy, 5)
        {
        }

        std::pair<QvData::FieldBase*, QvData::FieldBase*> onRestoringConnection(
            QvExtension*, std::string const&, int, QvExtension*, std::string const&, int) override
        {
            wasAsked = true;
            // Returning no fields means that the plug-in knows no replacement either.
            return {};
        }

        bool wasAsked = false;
    };
    auto const& plugin = *new Plugin(m_second.get());
    ConnectionContainerData& record = connect();
    // Names a field that does not exist, because a plug-in is asked only for fields that cannot be
    // found.
    record["Sink Field"].setValue(std::string("Inputs.gone"));
    // The plug-in has version 5. That version comes first because wasAsked is not reset: it must
    // still be false after 5 and becomes true with the older 4.
    for (int const version : {5, 4}) {
        m_second->_setLoadedVersion(version);
        record.restoreConnection();
        EXPECT_EQ(plugin.wasAsked, version == 4);
    }
}
