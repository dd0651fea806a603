/*
 * Tests connections in which one end is a proxy standing for several linked fields. The connection
 * is made of plain connections between the field and each linked field, and the tests look these
 * up in the extension sorter to see which exist. They cover values moving in both directions,
 * links that come and go, disabling, and observers that interfere while a value moves. Each test
 * starts with the field at 5, the inputs at 0 and links to a, b and c in that order; several
 * results depend on this order.
 */
#include "Qv/ProxyConnection.h"

#include "Qv/QvConnectionFactory.h"
#include "QvData/Container.h"
#include "QvData/Field.h"
#include "QvData/Proxy.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionSorter.h"

#include <gtest/gtest.h>

#include <memory>
#include <stdexcept>
#include <vector>

using QvData::Field;
using QvData::FieldBase;

namespace {

using Connections = std::vector<Qv::QvConnectionBase*>;

/// A proxy that stands for three inputs a, b and c of another extension, and a field of a third one.
class ProxyConnectionTest : public testing::Test
{
protected:
    ProxyConnectionTest()
    {
        for (FieldBase* const field : {&m_a, &m_b, &m_c}) {
            EXPECT_TRUE(m_proxy.addLink(field));
        }
    }

    // The caller owns the connection, which lets a test end it at a chosen moment.
    static std::unique_ptr<Qv::QvConnectionBase> connect(FieldBase& source, FieldBase& sink)
    {
        return std::unique_ptr<Qv::QvConnectionBase>(Qv::QvConnectionFactory::_create(&source, &sink, false));
    }

    /// The connections between two plain fields, in the order in which they were made.
    static Connections between(FieldBase const& source, FieldBase const& sink)
    {
        Connections all, found;
        QvSim::QvExtensionSorter::instance().getConnections(all);
        for (Qv::QvConnectionBase* const connection : all) {
            // Compares addresses, so a connection to the proxy itself is not taken for one to a
            // linked field.
            if (connection->getSource() == &source && connection->getSink() == &sink) {
                found.push_back(connection);
            }
        }
        return found;
    }

    // The extensions are declared before the fields and the proxy placed in their containers, so
    // they are destroyed after them.
    Qv::QvSmartPtr<QvSim::QvExtension> m_driver{new QvSim::QvExtension};
    Qv::QvSmartPtr<QvSim::QvExtension> m_owner{new QvSim::QvExtension};
    Qv::QvSmartPtr<QvSim::QvExtension> m_target{new QvSim::QvExtension};
    Field<int> m_field{"field", 5, m_driver->getInputContainer()};
    Field<int> m_a{"a", 0, m_target->getInputContainer()};
    Field<int> m_b{"b", 0, m_target->getInputContainer()};
    Field<int> m_c{"c", 0, m_target->getInputContainer()};
    QvData::Proxy m_proxy{"proxy", QvData::Types::kUnknownType, m_owner->getInputContainer()};
};

} // namespace

TEST_F(ProxyConnectionTest, AFieldDrivesAllLinkedFields)
{
    auto const connection = connect(m_field, m_proxy);
    ASSERT_TRUE(connection);
    EXPECT_STREQ(connection->getClassName(), "FieldBaseToProxyConnection");
    EXPECT_EQ(connection->getSourceNode(), m_driver.get());
    EXPECT_EQ(connection->getSinkNode(), m_owner.get());
    // Connecting already moves the value, with no change to the field: 3 * 5 = 15. The assignment
    // below then gives 3 * 2 = 6.
    EXPECT_EQ(m_a.getValue() + m_b.getValue() + m_c.getValue(), 15);
    m_field = 2;
    EXPECT_EQ(m_a.getValue() + m_b.getValue() + m_c.getValue(), 6);
}

TEST_F(ProxyConnectionTest, EveryLinkedFieldDrivesAField)
{
    m_b = 8;
    auto const connection = connect(m_proxy, m_field);
    ASSERT_TRUE(connection);
    EXPECT_STREQ(connection->getClassName(), "ProxyToFieldBaseConnection");
    EXPECT_EQ(connection->getSourceNode(), m_owner.get());
    // All three links pass on their value in turn, so the 8 of b is overwritten by the 0 of c.
    EXPECT_EQ(m_field.getValue(), m_c.getValue());
    m_a = 3;
    EXPECT_EQ(m_field.getValue(), 3);
    // Moves the values of all links again, which takes the field from 3 back to the 0 of c.
    connection->transferValue(nullptr);
    EXPECT_EQ(m_field.getValue(), m_c.getValue()) << "the last link wins";
}

TEST_F(ProxyConnectionTest, FollowsTheLinksAndKeepsWhatStays)
{
    auto const connection = connect(m_field, m_proxy);
    // Kept to compare pointers later: connections to links that stay must be the same objects, not
    // new ones.
    Connections const toA = between(m_field, m_a), toC = between(m_field, m_c);
    ASSERT_EQ(toA.size(), 1u);
    EXPECT_TRUE(m_proxy.removeLink(&m_b));
    EXPECT_TRUE(between(m_field, m_b).empty());
    EXPECT_EQ(between(m_field, m_a), toA);
    EXPECT_EQ(between(m_field, m_c), toC);
    {
        // This field is destroyed while it is still linked. The proxy has to drop it, or the next
        // assignment would write to a dead field.
        Field<int> passing("d", 0, m_target->getInputContainer());
        EXPECT_TRUE(m_proxy.addLink(&passing));
        m_field = 6;
        EXPECT_EQ(passing.getValue(), 6);
    }
    m_field = 7;
    EXPECT_EQ(m_a.getValue(), 7);
    EXPECT_EQ(between(m_field, m_a), toA);

    m_proxy.removeAllLinks();
    // Without links the connection remains valid but moves nothing, so a keeps its 7 when the
    // field becomes 8.
    EXPECT_TRUE(connection->isValid());
    connection->transferValue(nullptr);
    m_field = 8;
    EXPECT_EQ(m_a.getValue(), 7);
}

TEST_F(ProxyConnectionTest, RestsWhileItIsDisabled)
{
    auto const connection = connect(m_field, m_proxy);
    // With false the plain connections stay in place but rest; the call with true at the end of
    // the test removes them.
    connection->disable(false);
    EXPECT_FALSE(connection->isEnabled());
    m_field = 6;
    m_proxy.removeLink(&m_b);
    EXPECT_EQ(between(m_field, m_b).size(), 1u) << "links are not followed";
    connection->setFeedback(true);
    EXPECT_EQ(m_a.getValue(), 5) << "no new connection moves a value";

    // Catches up on what was missed: a receives the 6, b is no longer linked and keeps its 5, and
    // the feedback flag set in the meantime holds for the connection to a.
    connection->enable(true);
    EXPECT_TRUE(connection->isEnabled());
    EXPECT_EQ(m_a.getValue(), 6);
    EXPECT_EQ(m_b.getValue(), 5);
    ASSERT_EQ(between(m_field, m_a).size(), 1u);
    EXPECT_TRUE(between(m_field, m_a)[0]->isFeedback());

    connection->disable(true);
    EXPECT_TRUE(between(m_field, m_a).empty() && between(m_field, m_proxy).empty());
}

TEST_F(ProxyConnectionTest, LinksMayChangeWhileAValueMoves)
{
    auto const connection = connect(m_field, m_proxy);
    Field<int> late("late", 0, m_target->getInputContainer());
    // Runs in the middle of the transfer, after a has its 6 and before c has its turn. So c keeps
    // the 5 from connecting, while the field linked just now still gets the 6.
    m_a.addObserver([&](FieldBase const&) {
        if (m_a.getValue() == 6) {
            m_proxy.removeLink(&m_c);
            m_proxy.addLink(&late);
        }
    });
    m_field = 6;
    EXPECT_EQ(m_b.getValue(), 6);
    EXPECT_EQ(m_c.getValue(), 5);
    EXPECT_EQ(late.getValue(), 6);
    EXPECT_EQ(between(m_field, late).size(), 1u);
}

TEST_F(ProxyConnectionTest, LinksMayChangeWhileTheyAreBound)
{
    // Added before connecting, so it runs when the first value reaches a. By then b has not been
    // bound and must be left out, while c still has to be bound.
    m_a.addObserver([&](FieldBase const&) { m_proxy.removeLink(&m_b); });
    auto const connection = connect(m_field, m_proxy);
    EXPECT_EQ(between(m_field, m_a).size(), 1u);
    EXPECT_TRUE(between(m_field, m_b).empty());
    EXPECT_EQ(between(m_field, m_c).size(), 1u);
}

TEST_F(ProxyConnectionTest, MayBeDeletedWhileAValueMoves)
{
    auto connection = connect(m_field, m_proxy);
    // Deletes the connection from within its own transfer. The transfer must stop there without
    // touching the connection again: b keeps the 5 it got on connecting.
    m_a.addObserver([&](FieldBase const&) { connection.reset(); });
    m_field = 6;
    EXPECT_EQ(m_b.getValue(), 5);
    EXPECT_TRUE(between(m_field, m_b).empty());
}

TEST_F(ProxyConnectionTest, AnObserverThatFailsKeepsNobodyFromBeingConnected)
{
    // Throws while the connection is being made. The exception must neither leave connect nor keep
    // b from being bound after a.
    m_a.addObserver([&](FieldBase const&) { throw std::runtime_error("no"); });
    auto const connection = connect(m_field, m_proxy);
    EXPECT_EQ(between(m_field, m_a).size(), 1u);
    EXPECT_EQ(between(m_field, m_b).size(), 1u);
}
