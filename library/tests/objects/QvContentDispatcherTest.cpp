/*
 * Sends small trees of extensions through a QvContentDispatcher and compares, letter by letter,
 * who was told what and in which order. The test modules write "+name" and "-name" into one string
 * of the fixture, so calls to several modules appear interleaved as they happened, while each test
 * listener keeps a string of its own. take() hands the common string over and empties it, so an
 * expectation covers what happened since the last take(). Tests in which content, modules or
 * listeners change in the middle of a round put a lambda into a module's onAdded or onRemoved, or
 * use a small local listener or extension.
 */
#include "objects/QvContentDispatcher.h"

#include "RecordedLog.h"
#include "application/QvSimulatorModule.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IContent.h"
#include "objects/IObject.h"
#include "objects/QvContentRegistry.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <string>

using QvSim::QvExtension;
using QvSim::QvObject;

namespace {

/// Notes what it is offered, and manages it.
class TestModule : public QvSim::ISimulatorModule
{
public:
    // The string is held by reference and must outlive the module, which writes to it even when
    // the dispatcher is being destroyed.
    TestModule(QvSim::QvSimulatorModule* proxy, std::string& calls)
        : ISimulatorModule(proxy, 0)
        , m_calls(calls)
    {
    }

    void onExtensionAdded(QvExtension* extension) override
    {
        m_calls += "+" + extension->getName();
        _addManagedExtension(extension);
        // The hook runs last, when the extension is already noted and managed. A hook that
        // unregisters its own module therefore makes it give the extension back, which reads
        // "+E-E".
        if (onAdded) {
            onAdded(extension);
        }
    }

    void onExtensionRemoved(QvExtension* extension) override
    {
        m_calls += "-" + extension->getName();
        _removeManagedExtension(extension);
        if (onRemoved) {
            onRemoved(extension);
        }
    }

    std::function<void(QvExtension*)> onAdded;
    std::function<void(QvExtension*)> onRemoved;

private:
    std::string& m_calls;
};

// An ignore has its own signs here, "!" for its start and "?" for its end, because a listener
// still counts ignored content as present and gets no "-" for it.
class TestListener : public QvSim::QvContentDispatcher::Listener
{
public:
    void onExtensionAdded(QvExtension* extension) override { calls += "+" + extension->getName(); }

    void onExtensionRemoved(QvExtension* extension) override { calls += "-" + extension->getName(); }

    void onExtensionIgnored(QvExtension* extension) override { calls += "!" + extension->getName(); }

    void onExtensionUnignored(QvExtension* extension) override { calls += "?" + extension->getName(); }

    std::string calls;
};

/// Tells when it is active.
class Active : public QvSim::IExtension
{
public:
    Active(QvExtension* proxy, std::string& calls)
        : IExtension(proxy, 0)
        , m_calls(calls)
    {
    }

    // Writes to the same string as the modules, so that "+E+E(on)" tells whether activation came
    // before, between or after the offers.
    void onActive() override { m_calls += "(on)"; }

    void onInactive() override { m_calls += "(off)"; }

private:
    std::string& m_calls;
};

class QvContentDispatcherTest : public testing::Test
{
protected:
    /// "P" with the children A (a configuration), B, R (a role) and D.
    QvContentDispatcherTest()
    {
        m_parent->setName("P");
        add("A", "48e129a4-935b-4ead-8d55-6cb58c6bad92");
        m_b = add("B", "");
        add("R", "2e28c388-82a6-4942-a147-fc25e50485cc");
        add("D", "");
    }

    // The result is a plain pointer that owns nothing: after the return m_parent alone keeps the
    // child alive. A test that takes a child out and still uses it has to hold a smart pointer to
    // it first.
    QvExtension* add(char const* name, char const* type)
    {
        Qv::QvSmartPtr<QvExtension> const child(new QvExtension);
        child->_setCreationKey({QvSim::QvUuid(type), "", "", ""});
        child->setName(name);
        m_parent->add(child.get());
        return child.get();
    }

    QvSim::QvSmartInterface<QvSim::ISimulatorModule> makeModule()
    {
        Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(0, 0, 0));
        // The new module is not stored here, as it attaches itself to the node it gets. The
        // interface made from the node is what the tests pass on, and they cast it to TestModule
        // to set hooks.
        new TestModule(node.get(), m_calls);
        return QvSim::QvSmartInterface<QvSim::ISimulatorModule>(node);
    }

    std::string take() { return std::exchange(m_calls, {}); }

    // Declared before the dispatcher and so destroyed after it. The dispatcher's end still makes
    // the registered modules write their "-" entries into this string.
    std::string m_calls;
    Qv::QvSmartPtr<QvObject> m_parent{new QvObject};
    // Does not own B. It dangles once B has left m_parent, unless somebody else holds B.
    QvExtension* m_b;
    Qv::QvSmartPtr<QvSim::QvContentDispatcher> m_dispatcher{new QvSim::QvContentDispatcher};
};

} // namespace

TEST_F(QvContentDispatcherTest, ConfigurationsAndRolesComeLastAndLeaveFirst)
{
    m_dispatcher->registerModule(makeModule());
    m_dispatcher->addExtension(m_parent.get());
    // The second call must change nothing: P and its children appear once in the string below.
    m_dispatcher->addExtension(m_parent.get());
    // The object comes first, then the plain children B and D in their order, then A and R,
    // although A was added to P before B.
    EXPECT_EQ(take(), "+P+B+D+A+R");

    auto const late = makeModule();
    m_dispatcher->registerModule(late);
    // A module that registers late is given the tree in the order of the children, A B R D, and
    // not in the order of the list. When it is unregistered the children go in that same order and
    // P goes last.
    EXPECT_EQ(take(), "+P+A+B+R+D");
    m_dispatcher->unRegisterModule(late);
    EXPECT_EQ(take(), "-A-B-R-D-P");

    m_dispatcher->removeExtension(m_b); // leaves only with its object
    m_dispatcher->removeExtension(m_parent.get());
    // The exact reverse of the order of arrival. A "-B" at the front would mean that the call for
    // B alone had an effect.
    EXPECT_EQ(take(), "-R-A-D-B-P");
    EXPECT_TRUE(m_dispatcher->getAllExtensions().empty());
}

TEST_F(QvContentDispatcherTest, ChildrenComeAndGoWithTheirObject)
{
    m_dispatcher->registerModule(makeModule());
    m_dispatcher->addExtension(m_parent.get());
    take();
    QvExtension* const late = add("L", "");
    EXPECT_EQ(take(), "+L");
    m_parent->remove(late);
    EXPECT_EQ(take(), "-L");
    m_dispatcher->removeExtension(m_parent.get());
    take();
    // P is out of the content by now, so the dispatcher must no longer follow its children.
    add("N", "");
    EXPECT_EQ(take(), "");
}

TEST_F(QvContentDispatcherTest, IgnoredContentIsKeptFromTheModules)
{
    m_dispatcher->registerModule(makeModule());
    m_dispatcher->addExtension(m_parent.get());
    Qv::QvSmartPtr<TestListener> const listener(new TestListener);
    m_dispatcher->registerListener(listener.get());
    // A listener that registers late is told of everything already present, in the order of the
    // list.
    EXPECT_EQ(std::exchange(listener->calls, {}), "+P+B+D+A+R");
    take();

    // Ignores are counted, and the call returns the new count. Going from 0 to 1 takes B from the
    // modules, and going back from 1 to 0 offers it again; the steps between 1 and 2 are silent.
    EXPECT_EQ(m_dispatcher->ignoreExtension(m_b, false), 1u);
    EXPECT_EQ(m_dispatcher->ignoreExtension(m_b, false), 2u);
    EXPECT_TRUE(QvSim::QvContentRegistry::isIgnored(m_b));
    EXPECT_EQ(take(), "-B");
    EXPECT_EQ(m_dispatcher->unignoreExtension(m_b), 1u);
    EXPECT_EQ(take(), "");
    EXPECT_EQ(m_dispatcher->unignoreExtension(m_b), 0u);
    // One call more than there were ignores: the count stays at 0 and B is not offered a second
    // time, as the single "+B" shows.
    EXPECT_EQ(m_dispatcher->unignoreExtension(m_b), 0u);
    EXPECT_EQ(take(), "+B");
    EXPECT_FALSE(QvSim::QvContentRegistry::isIgnored(m_b));
    EXPECT_EQ(listener->calls, "!B?B");

    m_dispatcher->ignoreExtension(m_parent.get(), false);
    take();
    add("L", "");
    EXPECT_EQ(take(), "");
    m_dispatcher->unignoreExtension(m_parent.get());
    // L came during the ignore without a word and is offered with the others at its end. As a
    // plain child it takes its turn after D and before A and R.
    EXPECT_EQ(take(), "+P+B+D+L+A+R");
}

TEST_F(QvContentDispatcherTest, AnIgnoreHoldsForContentThatComesLater)
{
    m_dispatcher->registerModule(makeModule());
    Qv::QvSmartPtr<TestListener> const listener(new TestListener);
    m_dispatcher->registerListener(listener.get());
    {
        // The block ends the life of the extension while its ignore is still open. The count has
        // to vanish with it, or a new extension could start out ignored.
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        extension->setName("E");
        EXPECT_EQ(m_dispatcher->ignoreExtension(extension.get(), false), 1u);
        m_dispatcher->addExtension(extension.get());
        // The ignore was given before the extension was content, so the listener is told of it
        // directly after the arrival. On the way out the end of the ignore is told before the
        // removal, and the module hears of neither.
        EXPECT_EQ(listener->calls, "+E!E");
        m_dispatcher->removeExtension(extension.get());
        EXPECT_EQ(listener->calls, "+E!E?E-E");
        EXPECT_EQ(take(), "");
    }
    // The address may belong to another extension by now.
    for (int i = 0; i < 10; ++i) {
        Qv::QvSmartPtr<QvExtension> const other(new QvExtension);
        EXPECT_EQ(m_dispatcher->getIgnoreCount(other.get()), 0u);
    }
}

TEST_F(QvContentDispatcherTest, ContentThatAnIgnoreMadeLeavesTheListAsWell)
{
    m_dispatcher->addExtension(m_parent.get());
    EXPECT_TRUE(m_dispatcher->getAllContentExtensions().empty());
    // Adding P alone leaves this list empty. After an ignore and its end, the arrival of L makes
    // one entry, and the removal of P has to take that entry away too.
    m_dispatcher->ignoreExtension(m_parent.get(), false);
    m_dispatcher->unignoreExtension(m_parent.get());
    add("L", "");
    EXPECT_EQ(m_dispatcher->getAllContentExtensions().size(), 1u);
    m_dispatcher->removeExtension(m_parent.get());
    EXPECT_TRUE(m_dispatcher->getAllContentExtensions().empty());
}

TEST_F(QvContentDispatcherTest, AnExtensionIsActiveWhileAModuleManagesIt)
{
    m_dispatcher->registerModule(makeModule());
    m_dispatcher->registerModule(makeModule());
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    new Active(extension.get(), m_calls);
    extension->setName("E");
    m_dispatcher->addExtension(extension.get());
    // Activation waits until both modules were offered the extension, and the way out is the
    // mirror image: inactive first, then the two withdrawals.
    EXPECT_EQ(take(), "+E+E(on)");
    m_dispatcher->removeExtension(extension.get());
    EXPECT_EQ(take(), "(off)-E-E");

    // The only module that manages the extension leaves before all modules were offered it: the extension never was
    // active.
    QvSim::QvContentDispatcher seat;
    auto const first = makeModule(), second = makeModule();
    dynamic_cast<TestModule&>(*first).onAdded = [&](QvExtension*) { seat.unRegisterModule(first); };
    seat.registerModule(first);
    seat.addExtension(extension.get());
    // Neither "(on)" nor "(off)" may appear. The extension stays in the content of the seat
    // without a module, which is why registering the first one again below offers it at once.
    EXPECT_EQ(take(), "+E-E");
    // The second module leaves while the extension does. The extension is told only once that it is no longer active.
    dynamic_cast<TestModule&>(*first).onAdded = nullptr;
    dynamic_cast<TestModule&>(*first).onRemoved = [&](QvExtension*) { seat.unRegisterModule(second); };
    seat.registerModule(first);
    seat.registerModule(second);
    // The first module makes the extension active. The second finds it active already, so there is
    // no second "(on)".
    EXPECT_EQ(take(), "+E(on)+E");
    seat.removeExtension(extension.get());
    // The second "-E" belongs to the module that the hook unregisters. It must not get another one
    // when the round would have reached it.
    EXPECT_EQ(take(), "(off)-E-E");
}

TEST_F(QvContentDispatcherTest, ModulesAndListedExtensionsAreRefused)
{
    RecordedLog const log(Qv::eLogError);
    m_dispatcher->addExtension(nullptr);
    m_dispatcher->addExtension(makeModule().getExtension());
    EXPECT_TRUE(m_dispatcher->getAllExtensions().empty());
    m_dispatcher->addExtension(m_parent.get());
    m_dispatcher->addExtension(m_b);
    // The log is recorded from the first call on, so a single message also means that null and the
    // module left none there. B is refused because it came in with P.
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text,
        "QvContentDispatcher::addExtension: Invalid content. Extension 'B' is already in the content.\n");
}

TEST_F(QvContentDispatcherTest, HooksMayChangeTheChildren)
{
    auto const node = makeModule();
    auto& module = dynamic_cast<TestModule&>(*node);
    m_dispatcher->registerModule(node);
    m_dispatcher->registerModule(makeModule());
    Qv::QvSmartPtr<TestListener> const listener(new TestListener);
    m_dispatcher->registerListener(listener.get());

    // B goes while it is offered, D before its turn, and L comes.
    module.onAdded = [&](QvExtension* extension) {
        if (extension == m_b) {
            m_parent->remove(m_parent->findExtensionByName("D", false));
            add("L", "");
            m_parent->remove(m_b);
        }
    };
    m_dispatcher->addExtension(m_parent.get());
    // The first module's hook runs at its "+B". D goes without a sign, as nobody was offered it
    // yet, and L is offered to both modules at once. The removal of B has to wait until the second
    // module got its "+B"; otherwise that module would hear of a going without a coming.
    EXPECT_EQ(take(), "+P+P+B+L+L+B-B-B+A+A+R+R");
    std::string listed;
    for (QvExtension const* const extension : m_dispatcher->getAllExtensions()) {
        listed += extension->getName();
    }
    // The list must agree with what the modules were told: no B, no D, and L before A and R.
    EXPECT_EQ(listed, "PLAR");

    // An extension that a hook removes, and that has no other owner, is gone when the hook returns.
    Qv::QvWeakPtr<QvExtension> const former(m_parent->findExtensionByName("L", false));
    module.onAdded = [&](QvExtension*) {
        m_parent->remove(former.get());
        EXPECT_FALSE(former.valid());
    };
    add("M", "");
    // The removal of L is complete for both modules before the second one is offered M.
    EXPECT_EQ(take(), "+M-L-L+M");

    // What comes while its object leaves does not enter the content.
    module.onAdded = nullptr;
    module.onRemoved = [&](QvExtension* extension) {
        if (extension->getName() == "A") {
            add("N", "");
        }
    };
    m_dispatcher->removeExtension(m_parent.get());
    // P is still with the modules when N is added, since its own "-P" comes last, and yet there is
    // no "+N".
    EXPECT_EQ(take(), "-R-R-A-A-M-M-P-P");
    EXPECT_TRUE(m_dispatcher->getAllExtensions().empty());
}

/// Listeners are not told of a move that ends where it began.
TEST_F(QvContentDispatcherTest, ContentMayReturnFromInsideItsHooks)
{
    auto const node = makeModule();
    auto& module = dynamic_cast<TestModule&>(*node);
    m_dispatcher->registerModule(node);
    m_dispatcher->registerModule(makeModule());
    // Prepares a hook to take B out of P and put it back, a single time, when B's turn comes.
    auto const moveOnce = [&](std::function<void(QvExtension*)>& hook) {
        hook = [&](QvExtension* extension) {
            if (extension == m_b) {
                hook = nullptr;
                // P may be the only owner of B, which would then die between remove and add.
                Qv::QvSmartPtr<QvExtension> const held(m_b);
                m_parent->remove(m_b);
                m_parent->add(m_b);
            }
        };
    };
    // Counts the entries of B, to catch one that is listed twice after its return or is missing.
    auto const placesOfB = [&] {
        auto const& listed = m_dispatcher->getAllExtensions();
        return std::count(listed.begin(), listed.end(), m_b);
    };
    // The number of modules that manage B at the moment, so 2 when both registered modules have
    // it.
    auto const manageCount = [&] { return m_b->getFieldsContainer()->getManageCount(); };

    moveOnce(module.onAdded);
    m_dispatcher->addExtension(m_parent.get());
    // The move inside the first "+B" leaves no trace: no "-B", one offer to each module, and B
    // still before D.
    EXPECT_EQ(take(), "+P+P+B+B+D+D+A+A+R+R");
    EXPECT_EQ(placesOfB(), 1);
    EXPECT_EQ(manageCount(), 2);

    moveOnce(module.onRemoved);
    Qv::QvSmartPtr<QvExtension> const held(m_b);
    m_parent->remove(m_b);
    // The return is told only after both modules heard of the going. The outer remove therefore
    // ends with B in the content again.
    EXPECT_EQ(take(), "-B-B+B+B");
    EXPECT_EQ(placesOfB(), 1);
    EXPECT_EQ(manageCount(), 2);

    // An ignored extension that returns is still ignored.
    moveOnce(module.onRemoved);
    // The hook moves B while the ignore is taking it from the modules. B has to be listed once and
    // managed by nobody afterwards, because the ignore belongs to the extension and not to its
    // stay in P.
    m_dispatcher->ignoreExtension(m_b, false);
    EXPECT_EQ(placesOfB(), 1);
    EXPECT_EQ(manageCount(), 0);
    EXPECT_TRUE(QvSim::QvContentRegistry::isIgnored(m_b));
    m_dispatcher->unignoreExtension(m_b);
    EXPECT_FALSE(QvSim::QvContentRegistry::isIgnored(m_b));
    EXPECT_EQ(manageCount(), 2);

    // A late module that moves content misses nothing and gets nothing twice.
    auto const late = makeModule();
    moveOnce(dynamic_cast<TestModule&>(*late).onAdded);
    take();
    m_dispatcher->registerModule(late);
    for (std::size_t i = 0; i < m_parent->getExtensionCount(); ++i) {
        // Two earlier modules and the late one make 3. A child that the late module missed would
        // show 2, and one that it got twice would show 4.
        EXPECT_EQ(m_parent->getExtension(i)->getFieldsContainer()->getManageCount(), 3);
    }
    m_dispatcher->removeExtension(m_parent.get());
    EXPECT_EQ(manageCount(), 0);
}

TEST_F(QvContentDispatcherTest, ModulesAndListenersMayLeaveFromTheirHooks)
{
    auto node = makeModule();
    auto& module = dynamic_cast<TestModule&>(*node);
    m_dispatcher->registerModule(node);
    m_dispatcher->registerModule(makeModule());
    module.onAdded = [&](QvExtension*) {
        // The module leaves in its very first offer, and the test lets go of its handle in the
        // same hook. The first module gives P back and hears no more, while the other one gets the
        // whole round.
        m_dispatcher->unRegisterModule(node);
        node = {};
    };
    m_dispatcher->addExtension(m_parent.get());
    EXPECT_EQ(take(), "+P-P+P+B+D+A+R");
    EXPECT_EQ(m_dispatcher->getRegisteredModules().size(), 1u);
}

TEST_F(QvContentDispatcherTest, AListenerThatLeavesAndDiesMayTakeTheNextOneAlong)
{
    struct Leader : QvSim::QvContentDispatcher::Listener
    {
        Leader(QvSim::QvContentDispatcher& heard, TestListener& follower)
            : m_dispatcher(heard)
            , m_follower(follower)
        {
        }

        // Runs inside the dispatcher's round over its listeners, so the round loses the current
        // listener and the next one in a single step.
        ~Leader() override { m_dispatcher.unregisterListener(&m_follower); }

        void onExtensionIgnored(QvExtension*) override { m_dispatcher.unregisterListener(this); }

    private:
        QvSim::QvContentDispatcher& m_dispatcher;
        TestListener& m_follower;
    };

    Qv::QvSmartPtr<TestListener> const follower(new TestListener);
    // The test keeps no pointer to the leader, so that unregistering it can end its life.
    m_dispatcher->registerListener(new Leader(*m_dispatcher, *follower));
    m_dispatcher->registerListener(follower.get());
    m_dispatcher->addExtension(m_parent.get());
    follower->calls.clear();
    // A new module ignores an extension of which it was not told yet.
    auto const node = makeModule();
    dynamic_cast<TestModule&>(*node).onAdded = [&](QvExtension*) { m_dispatcher->ignoreExtension(m_b, false); };
    m_dispatcher->registerModule(node);
    // Leaving tells the follower that everything goes, in the order of the list. There is no "!B",
    // because it was gone before its turn in the round about the ignore.
    EXPECT_EQ(follower->calls, "-P-B-D-A-R");
    // The hook ignores B at "+P", before B's turn, so the module gets neither "+B" nor "-B".
    EXPECT_EQ(take(), "+P+A+R+D");
}

TEST_F(QvContentDispatcherTest, AListenerThatThrowsKeepsNobodyFromHearing)
{
    struct Failing : QvSim::QvContentDispatcher::Listener
    {
        void onExtensionAdded(QvExtension*) override { throw std::runtime_error("added"); }

        void onExtensionRemoved(QvExtension*) override { throw std::runtime_error("removed"); }
    };

    Qv::QvSmartPtr<Failing> const failing(new Failing);
    Qv::QvSmartPtr<TestListener> const listener(new TestListener);
    // This dispatcher hears of the children after the other one.
    QvSim::QvContentDispatcher seat;
    seat.addExtension(m_parent.get());
    // The failing listener is registered first, so the other one hears something only if the round
    // goes on after the exception.
    m_dispatcher->registerListener(failing.get());
    m_dispatcher->registerListener(listener.get());
    m_dispatcher->registerModule(makeModule());
    EXPECT_THROW(m_dispatcher->addExtension(m_parent.get()), std::runtime_error);
    // The exception reaches the caller after the round is finished: the module has received the
    // whole tree.
    EXPECT_EQ(take(), "+P+B+D+A+R");
    EXPECT_THROW(m_parent->remove(m_b), std::runtime_error);
    EXPECT_EQ(take(), "-B");
    // P, A, R and D remain. The exception from the other dispatcher must not keep this one from
    // hearing that B left.
    EXPECT_EQ(seat.getAllExtensions().size(), 4u);
    // The dispatcher's destructor logs the failure instead.
    RecordedLog const log(Qv::eLogError);
    m_dispatcher = nullptr;
    EXPECT_EQ(take(), "-R-A-D-P");
    // The complete history without a gap, although the listener before it threw at each arrival
    // and each removal.
    EXPECT_EQ(listener->calls, "+P+B+D+A+R-B-R-A-D-P");
}

TEST_F(QvContentDispatcherTest, AnIgnoreInsideAnotherShowsWhenTheOuterOneEnds)
{
    m_dispatcher->registerModule(makeModule());
    m_dispatcher->addExtension(m_parent.get());
    take();
    auto const isIgnored = [](QvExtension* extension) { return QvSim::QvContentRegistry::isIgnored(extension); };

    m_dispatcher->ignoreExtension(m_parent.get(), false);
    EXPECT_EQ(take(), "-R-A-D-B-P");
    // B has a count of its own, which starts at 1 whatever the count of P is. Nothing is
    // withdrawn, as B already went with P.
    EXPECT_EQ(m_dispatcher->ignoreExtension(m_b, false), 1u);
    m_dispatcher->unignoreExtension(m_parent.get());
    // The ignore of P ends, but the one of B still holds, so B is left out.
    EXPECT_EQ(take(), "+P+D+A+R");
    EXPECT_TRUE(isIgnored(m_b));

    m_dispatcher->ignoreExtension(m_parent.get(), false);
    take();
    // Now the inner ignore ends first. The count of B is 0, yet B stays ignored because P above it
    // is, and it is offered when that ends.
    EXPECT_EQ(m_dispatcher->unignoreExtension(m_b), 0u);
    EXPECT_EQ(take(), "");
    EXPECT_TRUE(isIgnored(m_b));
    m_dispatcher->unignoreExtension(m_parent.get());
    EXPECT_EQ(take(), "+P+B+D+A+R");
    EXPECT_FALSE(isIgnored(m_b));
}

TEST_F(QvContentDispatcherTest, ALateModuleReceivesIgnoredContentWhenTheIgnoreEnds)
{
    m_dispatcher->addExtension(m_parent.get());
    m_dispatcher->ignoreExtension(m_b, false);
    auto const late = makeModule();
    m_dispatcher->registerModule(late);
    // B is passed over, since a module that registers during an ignore gets only what is not
    // ignored.
    EXPECT_EQ(take(), "+P+A+R+D");
    m_dispatcher->unignoreExtension(m_b);
    EXPECT_EQ(take(), "+B");
    m_dispatcher->ignoreExtension(m_b, false);
    take();
    m_dispatcher->unRegisterModule(late);
    // There is no "-B": the ignore had already taken it back, and a leaving module is told of what
    // it still has.
    EXPECT_EQ(take(), "-A-R-D-P");
}

TEST_F(QvContentDispatcherTest, WhatEntersAnIgnoredObjectIsIgnoredUntilItLeaves)
{
    m_dispatcher->addExtension(m_parent.get());
    m_dispatcher->ignoreExtension(m_parent.get(), false);
    Qv::QvSmartPtr<QvExtension> const guest(add("G", ""));
    Qv::QvSmartPtr<QvExtension> const leaving(m_b);
    // G has no ignore of its own; it is marked because of P. For the same reason the mark of B is
    // gone as soon as B has left P.
    EXPECT_TRUE(QvSim::QvContentRegistry::isIgnored(guest.get()));
    m_parent->remove(m_b);
    EXPECT_FALSE(QvSim::QvContentRegistry::isIgnored(m_b));

    m_dispatcher->unignoreExtension(m_parent.get());
    EXPECT_FALSE(QvSim::QvContentRegistry::isIgnored(guest.get()));
    m_dispatcher->ignoreExtension(m_parent.get(), false);
    // G came in during the first ignore, but from then on it follows P like the other children.
    EXPECT_TRUE(QvSim::QvContentRegistry::isIgnored(guest.get()));
}

TEST_F(QvContentDispatcherTest, ObserversHearOfChangesDuringAnIgnoreWhenItEnds)
{
    m_dispatcher->registerModule(makeModule());
    m_dispatcher->addExtension(m_parent.get());
    // With true the changes made during the ignore are gathered, so that observers can be called
    // at its end.
    m_dispatcher->ignoreExtension(m_parent.get(), true);
    // The application is no editor: extensions that no module manages call no observers.
    QvExtension* const guest = add("G", "");
    int calls = 0;
    // B was there before the ignore and G came during it; both have to gather alike.
    for (QvExtension* const extension : {m_b, guest}) {
        extension->getFieldsContainer()->setApplicationModeIsEditing(false);
        auto* const field = extension->addInput("new", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        field->addObserver([&](QvData::FieldBase const&) { ++calls; });
        field->setValue(1.0);
        field->setValue(2.0);
    }
    EXPECT_EQ(calls, 0);
    m_dispatcher->unignoreExtension(m_parent.get());
    // Two fields with two changes each make 2 calls and not 4: the changes of a field are told as
    // one.
    EXPECT_EQ(calls, 2);
}

TEST_F(QvContentDispatcherTest, OnlyIgnoredContentGathersChanges)
{
    auto const gathers = [](QvExtension* extension) {
        return extension->getFieldsContainer()->_isExtensionAccumulatingNotifications();
    };
    m_dispatcher->addExtension(m_parent.get());
    m_dispatcher->ignoreExtension(m_parent.get(), true);
    Qv::QvSmartPtr<QvExtension> const leaving(m_b);
    EXPECT_TRUE(gathers(m_b));
    m_parent->remove(m_b);
    EXPECT_FALSE(gathers(m_b));

    m_dispatcher->removeExtension(m_parent.get());
    // Removal stops the gathering but does not end the ignore. When P comes back it gathers again,
    // until the ignore itself ends.
    EXPECT_FALSE(gathers(m_parent.get()));
    m_dispatcher->addExtension(m_parent.get());
    EXPECT_TRUE(gathers(m_parent.get()));
    m_dispatcher->unignoreExtension(m_parent.get());
    EXPECT_FALSE(gathers(m_parent.get()));

    // An extension that has not come in yet when its object is ignored and leaves.
    struct Shy : QvSim::IExtension
    {
        Shy(QvExtension* proxy, QvSim::QvContentDispatcher& dispatcher)
            : IExtension(proxy, 0)
            , m_dispatcher(dispatcher)
        {
        }

        // Runs inside m_parent->add() below. P is ignored and gone before the new child could
        // enter the content, so nothing would later stop a gathering that was started for it.
        void onAddToOwner(QvObject* owner) override
        {
            m_dispatcher.ignoreExtension(owner, true);
            m_dispatcher.removeExtension(owner);
        }

    private:
        QvSim::QvContentDispatcher& m_dispatcher;
    };

    Qv::QvSmartPtr<QvExtension> const shy(new QvExtension);
    new Shy(shy.get(), *m_dispatcher);
    m_parent->add(shy.get());
    EXPECT_FALSE(gathers(shy.get()));
}

/// The registry knows nothing of an extension whose id another one has.
TEST_F(QvContentDispatcherTest, AnIgnoreHoldsWithoutThePlaceInTheRegistry)
{
    Qv::QvSmartPtr<QvObject> const twin(new QvObject);
    // m_parent has this id already, so the dispatcher has to find the ignore of the twin without
    // help from the registry.
    twin->_setContentID(m_parent->getContentID());
    m_dispatcher->registerModule(makeModule());
    m_dispatcher->addExtension(twin.get());
    m_dispatcher->ignoreExtension(twin.get(), false);
    take();
    Qv::QvSmartPtr<QvExtension> const guest(new QvExtension);
    twin->add(guest.get());
    // The guest was given no name, but an offer would still leave its plus sign in the string.
    EXPECT_EQ(take(), "");
}
