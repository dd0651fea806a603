/*
 * Checks how a proxy passes values to the fields it links to, how it reports changes to its
 * property observers, and how it copes when links, fields or the proxy itself vanish during those
 * calls. The fixture holds two extensions: the proxy sits among the inputs of m_owner and the
 * linked fields among those of m_target, so a test can take away either side on its own. Fields
 * come from add(), and reports() tells how often the fixture's proxy has reported since the last
 * look.
 */
#include "QvData/Proxy.h"

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "extensions/QvExtension.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

using namespace QvData;
using Extension = Qv::QvSmartPtr<QvSim::QvExtension>;

namespace {

// The constructor has already made the container the parent, which the expectation confirms. No
// test deletes such a field itself; removeField() is how a test ends its life early.
template <class T>
T* add(Container* container, T* field)
{
    field->_setDeletable(true);
    EXPECT_EQ(field->getParent(), container);
    return field;
}

/// A proxy among the inputs of one extension and fields among those of another.
class ProxyTest : public ::testing::Test
{
protected:
    ProxyTest()
    {
        // Only the fixture's first proxy is counted. One that a test adds later under the same
        // name has no such observer.
        m_proxy->addPropertyObserver([this](FieldBase const&) { ++m_reports; });
    }

    Field<int>* addInput(char const* id, int value = 0) { return add(m_inputs, new Field<int>(id, value, m_inputs)); }

    Proxy* addProxy(Extension const& extension, char const* id)
    {
        Container* const inputs = extension->getInputContainer();
        return add(inputs, new Proxy(id, Types::kUnknownType, inputs));
    }

    // Reading clears the count, so each expectation sees only the reports since the previous call.
    int reports() { return std::exchange(m_reports, 0); }

    // The order of these members matters: m_inputs is taken from m_target, and m_proxy is created
    // inside m_owner. Both are plain pointers into the extensions and own nothing.
    Extension m_owner{new QvSim::QvExtension};
    Extension m_target{new QvSim::QvExtension};
    Container* m_inputs = m_target->getInputContainer();
    Proxy* m_proxy = addProxy(m_owner, "proxy");
    int m_reports = 0;
};

TEST_F(ProxyTest, AllLinkedFieldsGetTheValueAlthoughAnObserverFails)
{
    Field<int>* const fields[] = {addInput("first"), addInput("second")};
    for (Field<int>* const field : fields) {
        m_proxy->addLink(field);
        field->addObserver([](int) { throw std::runtime_error("observer"); });
    }
    // The observer of the first field throws before the second has its turn. The second must hold
    // 3 all the same, so the exception may leave setValue() only after the remaining links are
    // served.
    EXPECT_THROW(m_proxy->setValue(3), std::runtime_error);
    EXPECT_EQ(fields[1]->getValue(), 3);

    Field<int>* const late = addInput("late");
    late->addObserver([](int) { throw std::runtime_error("observer"); });
    // Linking hands the new field the 3 of the others, and that change makes its observer throw.
    // The link stays in spite of the exception, hence three links.
    EXPECT_THROW(m_proxy->addLink(late), std::runtime_error);
    EXPECT_EQ(m_proxy->getLinks().size(), 3u);
}

TEST_F(ProxyTest, StandsForAllItsFields)
{
    Field<int>* const first = addInput("first", 3);
    Field<int>* const second = addInput("second");
    // Without a link there is no field to take the value, so the copy is refused.
    EXPECT_FALSE(m_proxy->copyValue(*first));
    EXPECT_TRUE(m_proxy->addLink(first));
    EXPECT_TRUE(m_proxy->addLink(second));
    EXPECT_EQ(second->getValue(), 3) << "a new field takes the value of the others";
    EXPECT_EQ(m_proxy->getProxyDataType(), Types::kIntegerType);
    // The linked fields have settled the type as integer, so a different one is refused.
    EXPECT_FALSE(m_proxy->setProxyDataType(Types::kDoubleType));

    Field<int> const source("source", 7, nullptr);
    EXPECT_TRUE(m_proxy->copyValue(source));
    EXPECT_EQ(first->getValue() + second->getValue(), 14);
    EXPECT_TRUE(m_proxy->isEqual(source));
    m_proxy->reset();
    EXPECT_EQ(first->getValue() + second->getValue(), 0);
    // The count matches the two links added; the refused calls, the copied value and the reset add
    // nothing to it.
    EXPECT_EQ(reports(), 2);
}

TEST_F(ProxyTest, LinksFieldsOfItsOwnRoleOnce)
{
    Field<int>* const input = addInput("input");
    Container* const outputs = m_target->getOutputContainer();
    Field<int>* const output = add(outputs, new Field<int>("output", outputs));
    Field<int> free("free", nullptr);
    EXPECT_TRUE(m_proxy->addLink(input));
    // Each of these is refused for its own reason: already linked, an output while the proxy is an
    // input, a field in no container, the proxy itself, and null.
    for (FieldBase* const field : {static_cast<FieldBase*>(input), static_cast<FieldBase*>(output),
             static_cast<FieldBase*>(&free), static_cast<FieldBase*>(m_proxy), static_cast<FieldBase*>(nullptr)}) {
        EXPECT_FALSE(m_proxy->addLink(field));
    }
    EXPECT_EQ(m_proxy->getLinks().size(), 1u);
}

TEST_F(ProxyTest, ReportsEveryChangeOfAnyOfItsLinks)
{
    Field<int>* const first = addInput("first");
    Field<int>* const second = addInput("second");
    m_proxy->addLink(first);
    m_proxy->addLink(second);
    reports();
    // The links were copied when their array grew.
    m_inputs->removeField("first");
    // The death of a field gives one report, but its link stays in the list. Only
    // removeInvalidLinks() takes the two dead links out, with one report for each.
    EXPECT_EQ(reports(), 1);
    m_inputs->removeField("second");
    EXPECT_EQ(reports(), 1);
    EXPECT_EQ(m_proxy->removeInvalidLinks(), 2u);
    EXPECT_EQ(reports(), 2);
}

TEST_F(ProxyTest, ItsOwnerMayRemoveLinksInsideAReport)
{
    m_proxy->addLink(addInput("first"));
    m_proxy->addLink(addInput("second"));
    // Removing a link reports as well, so this observer is entered again from inside its own call.
    // The recursion ends when no invalid link is left.
    m_proxy->addPropertyObserver([this](FieldBase const&) { m_proxy->removeInvalidLinks(); });
    m_inputs->removeField("first");
    ASSERT_EQ(m_proxy->getLinks().size(), 1u);
    EXPECT_EQ(m_proxy->getLinks()[0].getField(), &(*m_inputs)["second"]);
    m_proxy->addLink(addInput("third"));
    // Releasing the extension takes "second" and "third" away together. From here on m_inputs must
    // not be used.
    m_target = nullptr;
    EXPECT_TRUE(m_proxy->getLinks().empty());
}

TEST_F(ProxyTest, EveryFieldGetsTheValueThoughLinksAndFieldsGoMeanwhile)
{
    Field<int>* const first = addInput("first");
    Field<int>* const second = addInput("second");
    Field<int>* const third = addInput("third");
    for (Field<int>* const field : {first, second, third}) {
        m_proxy->addLink(field);
    }
    // The first two links leave the list while the value is still being handed round. A plain walk
    // by index over the live list would skip fields; here 5 must reach the second and the third,
    // and only the third link remains.
    first->addObserver([&](int) { m_proxy->removeLink(first); });
    second->addObserver([&](int) { m_proxy->removeLink(second); });
    m_proxy->copyValue(Field<int>("five", 5, nullptr));
    EXPECT_EQ(second->getValue(), 5);
    EXPECT_EQ(third->getValue(), 5);
    EXPECT_EQ(m_proxy->getLinks().size(), 1u);
}

TEST_F(ProxyTest, WhoeverHearsOfAChangeMayDestroyTheProxy)
{
    Container* const proxies = m_owner->getInputContainer();
    auto const destroy = [proxies](FieldBase const&) { proxies->removeField("proxy"); };
    Field<int>* const first = addInput("first", 1);
    Field<int>* const second = addInput("second", 2);
    second->addObserver(destroy);

    m_proxy->addLink(first);
    // Linking changes the second field from 2 to 1, its observer destroys the proxy, and addLink()
    // has to return without touching the proxy again.
    EXPECT_FALSE(m_proxy->addLink(second)) << "it took the value of the first";

    m_proxy = addProxy(m_owner, "proxy");
    m_proxy->addLink(second);
    // Both fields hold 1 by now, so linking changes no value and the proxy lives on until
    // copyValue().
    m_proxy->addLink(first);
    EXPECT_TRUE(m_proxy->copyValue(Field<int>("five", 5, nullptr)));
    // The second field was linked first. Its change to 5 destroys the proxy, so the first field is
    // not reached and keeps its 1.
    EXPECT_EQ(first->getValue(), 1);

    m_proxy = addProxy(m_owner, "proxy");
    m_proxy->addLink(first->getOwnerExtension(), "Inputs.missing");
    m_proxy->addLink(first->getOwnerExtension(), "Inputs.gone");
    m_proxy->addPropertyObserver(destroy);
    // Both links lead nowhere, but the report on the first removal destroys the proxy, so the
    // count stops at 1.
    EXPECT_EQ(m_proxy->removeInvalidLinks(), 1u);
    EXPECT_TRUE(proxies->empty());
}

/// Several proxies hear of one death, and the first report already takes links and fields away from the others.
TEST_F(ProxyTest, LinksMayDieInsideAReport)
{
    Field<int>* const field = addInput("field");
    addInput("other");
    std::string heard;
    std::vector<Proxy*> proxies;
    for (char const* const id : {"a", "b", "c"}) {
        Proxy* const proxy = addProxy(m_owner, id);
        proxy->addLink(field);
        proxy->addLink(&(*m_inputs)["other"]);
        proxies.push_back(proxy);
    }
    for (Proxy* const proxy : proxies) {
        proxy->addPropertyObserver([&, proxy](FieldBase const&) {
            heard += proxy->getID().str();
            m_inputs->removeField("other");
            for (Proxy* const any : proxies) {
                // Each proxy leaves its own links alone and prunes those of the others, some of
                // which may still be waiting to hear of the same death.
                if (any != proxy) {
                    any->removeInvalidLinks();
                }
            }
        });
    }
    m_inputs->removeField("field");
    for (Proxy* const proxy : proxies) {
        // The order of the reports is left open; each proxy only has to be heard at least once.
        EXPECT_NE(heard.find(proxy->getID().str()), std::string::npos) << proxy->getID().str();
        proxy->removeInvalidLinks();
        EXPECT_TRUE(proxy->getLinks().empty());
    }
}

TEST_F(ProxyTest, WaitsForAFieldThatIsNotThere)
{
    QvSim::QvContentReference const reference(m_target.get());
    EXPECT_FALSE(m_proxy->addLink(reference, ""));
    EXPECT_TRUE(m_proxy->addLink(reference, "Inputs.late"));
    Field<int>* const late = addInput("late");
    m_inputs->refreshObservers();
    EXPECT_EQ(m_proxy->getLinks()[0].getField(), late);
    EXPECT_EQ(m_proxy->getProxyDataType(), Types::kIntegerType);
    // One report for the new link and one for the moment it finds its field.
    EXPECT_EQ(reports(), 2);
    EXPECT_TRUE(m_proxy->removeLink(reference, "Inputs.late"));
    EXPECT_FALSE(m_proxy->removeLink(late));
}

TEST_F(ProxyTest, ProxiesNeverFormARing)
{
    Proxy* const middle = addProxy(m_target, "middle");
    Proxy* const last = addProxy(m_target, "last");
    Field<int>* const value = addInput("value", 5);
    EXPECT_TRUE(last->addLink(value));
    EXPECT_TRUE(middle->addLink(last));
    EXPECT_TRUE(m_proxy->addLink(middle));
    EXPECT_EQ(m_proxy->getProxyDataType(), Types::kIntegerType) << "never the type of proxies";
    // The chain runs from m_proxy over middle and last to value, so this link would close it into
    // a ring.
    EXPECT_FALSE(last->addLink(m_proxy));
    EXPECT_TRUE(m_proxy->isEqual(Field<int>("five", 5, nullptr)));

    // By address no rule applies until the field is there.
    QvSim::QvContentReference const owner(m_owner.get());
    last->addLink(owner, "Inputs.loop");
    Proxy* const loop = addProxy(m_owner, "loop");
    loop->addLink(middle);
    m_owner->getInputContainer()->refreshObservers();
    // Finding the field would close the ring from last over loop and middle back to last. The link
    // therefore stays without a field but keeps its path.
    EXPECT_EQ(last->getLinks()[1].getField(), nullptr);
    EXPECT_EQ(last->getLinks()[1].getFieldPath(), "Inputs.loop");
    // Links resolve anew when their array grows.
    for (char const* const id : {"third", "fourth", "fifth"}) {
        last->addLink(addInput(id));
        EXPECT_EQ(last->getLinks()[1].getField(), nullptr) << id;
    }
    // The value still runs down the open chain from loop over middle and last to value.
    EXPECT_TRUE(loop->copyValue(Field<int>("six", 6, nullptr)));
    EXPECT_EQ(value->getValue(), 6);
}

TEST_F(ProxyTest, CopiesHaveLinksOfTheirOwn)
{
    Field<int>* const field = addInput("field");
    m_proxy->addLink(field);
    auto* const clone = static_cast<Proxy*>(m_proxy->clone("clone", m_owner->getInputContainer()));
    m_proxy->removeAllLinks();
    ASSERT_EQ(clone->getLinks().size(), 1u);
    EXPECT_EQ(clone->getLinks()[0].getField(), field);
    EXPECT_TRUE(m_proxy->initializeFrom(*clone));
    EXPECT_EQ(m_proxy->getLinks()[0].getField(), field);
    EXPECT_FALSE(m_proxy->initializeFrom(*field));
    // Initializing a proxy from itself must not clear the links before they are read.
    EXPECT_TRUE(m_proxy->initializeFrom(*m_proxy));
    EXPECT_EQ(m_proxy->getLinks().size(), 1u);
}

} // namespace
