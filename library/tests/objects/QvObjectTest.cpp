/*
 * Checks how a QvObject keeps its children: their order, unique names, refusals, callbacks,
 * listeners and shared application context. The small classes at the top stand on the
 * implementation side of an object or extension and turn callbacks into strings or std::function
 * calls, so that a test can compare one event list or interfere in the middle of an add or remove.
 * Most tests build a tiny tree, disturb it and check the order of children or events. The last
 * ones deal with changes asked for while the simulation is busy, which wait in a queue, and
 * compare random runs made at different moments.
 */
#include "objects/QvObject.h"

#include "../application/TestApplication.h"
#include "RecordedLog.h"
#include "TestContent.h"
#include "application/ApplicationContextData.h"
#include "application/ExecuteLaterManager.h"
#include "application/QvSimulatorModule.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "objects/ExtensionTree.h"
#include "objects/IAcceptSimulatorModule.h"
#include "objects/IObject.h"
#include "objects/QvContentDispatcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <future>
#include <random>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace {

using namespace QvSim;
using testing::ElementsAre;
using Extension = Qv::QvSmartPtr<QvExtension>;
using Object = Qv::QvSmartPtr<QvObject>;

// The name is set while the node has no owner, so nothing can alter it yet. Two calls with the
// same name give two equally named nodes, and a clash shows only when both enter the same object.
template <class Node = QvExtension>
Qv::QvSmartPtr<Node> make(char const* name)
{
    Qv::QvSmartPtr<Node> node(new Node);
    node->setName(name);
    return node;
}

// Lists names by index, so comparisons with ElementsAre check the order of the children as well as
// their number.
std::vector<std::string> childrenOf(QvObject const& object)
{
    std::vector<std::string> names;
    for (std::size_t i = 0; i < object.getExtensionCount(); ++i) {
        names.push_back(object.getExtension(i)->getName());
    }
    return names;
}

/// Accepts everything, unless told otherwise.
class Container : public IObject
{
public:
    // Creating an implementation with an object's proxy attaches it to that object. A later one
    // takes the place of the former, as the test of isCompatible() relies on.
    explicit Container(QvObject* proxy)
        : IObject(proxy, 1)
    {
    }

    ~Container() override = default;

    // An empty function accepts any extension. The function may also throw or move the extension
    // elsewhere, and tests use both to disturb an add that is under way.
    bool isCompatible(QvExtension* extension) const override { return !accepts || accepts(extension); }

    bool onExtensionAdded(QvExtension* extension) override
    {
        // Unlike onRemoved below, this function is called in place and not through a copy, so it
        // must not assign to onAdded while it runs.
        if (onAdded) {
            onAdded(extension);
        }
        return false;
    }

    void onExtensionRemoved(QvExtension* extension) override
    {
        // The callback may replace itself.
        if (auto const callback = onRemoved) {
            callback(extension);
        }
    }

    std::function<bool(QvExtension*)> accepts;
    std::function<void(QvExtension*)> onAdded;
    std::function<void(QvExtension*)> onRemoved;
};

/// Notes when it gets an owner and when it loses it.
class Child : public IExtension
{
public:
    Child(QvExtension* proxy, std::vector<std::string>& events)
        : IExtension(proxy, 1)
        , m_events(events)
    {
    }

    ~Child() override = default;

    // The event is noted before the child leaves, so the list shows the arrival even if the child
    // is gone again when this returns.
    void onAddToOwner(QvObject* owner) override
    {
        m_events.push_back(getName() + " into " + owner->getName());
        if (leavesAtOnce) {
            owner->remove(getProxy());
        }
    }

    void onRemoveFromOwner(QvObject* owner) override
    {
        m_events.push_back(getName() + " out of " + owner->getName());
        // The removal is already under way here. The repeated call must neither start a second one
        // nor add events, which the expected lists prove by naming each removal once.
        owner->remove(getProxy());
    }

    bool leavesAtOnce = false;

private:
    // Only a reference, so the vector has to outlive the extension that carries this
    // implementation. Tests declare the vector, or the listener that holds it, before the child.
    std::vector<std::string>& m_events;
};

// Overrides none of the callbacks, so the answers of IObject itself apply. Its isCompatible()
// refuses an extension that has an implementation, as the test of isCompatible() shows.
class DefaultObject : public IObject
{
public:
    explicit DefaultObject(QvObject* proxy)
        : IObject(proxy, 1)
    {
    }

    ~DefaultObject() override = default;
};

class ModuleContainer : public DefaultObject, public IAcceptSimulatorModule
{
public:
    using DefaultObject::DefaultObject;
    ~ModuleContainer() override = default;
};

class Module : public ISimulatorModule
{
public:
    Module()
        : ISimulatorModule(nullptr, 1)
    {
    }

    ~Module() override = default;
};

// Writes an addition as "object+child" and a removal as "object-child". The event is noted before
// onEvent runs, so it stays in the list even when onEvent throws.
class Listener : public QvObject::Listener
{
public:
    explicit Listener(bool isRecursive) { recursive = isRecursive; }

    void onExtensionAdded(QvObject* object, QvExtension* extension) override
    {
        events.push_back(object->getName() + "+" + extension->getName());
        // The callback may replace itself.
        if (auto const callback = onEvent) {
            callback(extension);
        }
    }

    void onExtensionRemoved(QvObject* object, QvExtension* extension) override
    {
        events.push_back(object->getName() + "-" + extension->getName());
        // The callback may replace itself.
        if (auto const callback = onEvent) {
            callback(extension);
        }
    }

    std::vector<std::string> events;
    std::function<void(QvExtension*)> onEvent;
};

TEST(QvObject, GivesReturningChildrenTheirFormerPlace)
{
    auto const object = make<QvObject>("object");
    auto const p = make("P"), q = make("Q"), r = make("R"), t = make("T");
    for (auto const& child : {p, q, r}) {
        EXPECT_TRUE(object->add(child));
    }
    object->remove(q);
    EXPECT_FALSE(q->getOwner());
    object->add(t);
    EXPECT_THAT(childrenOf(*object), ElementsAre("P", "R", "T"));
    // Q left from between P and R. T came meanwhile and stays behind R, so Q goes back to the
    // second place and not to the end.
    object->add(q);
    EXPECT_THAT(childrenOf(*object), ElementsAre("P", "Q", "R", "T"));
    // With four children the last index is 3, and an index past the end gives null.
    EXPECT_FALSE(object->getExtension(4));

    // The places of many others that died since do not matter.
    object->remove(p);
    for (int i = 0; i < 100; ++i) {
        auto const passing = make("passing");
        object->add(passing);
        object->remove(passing);
    }
    // P had the first place and gets it back, although a hundred other children have come and gone
    // since it left.
    object->add(p);
    EXPECT_THAT(childrenOf(*object), ElementsAre("P", "Q", "R", "T"));
}

TEST(QvObject, GivesEachChildANameOfItsOwn)
{
    auto const object = make<QvObject>("object");
    auto const first = make("Door"), second = make("Door"), third = make("Door");
    object->add(first);
    object->add(second);
    EXPECT_NE(second->getName(), "Door");
    // The name field has to follow when the object picks another name, or the two would disagree.
    EXPECT_EQ(second->getFieldsContainer()->getNameField().getValue(), second->getName());

    // Removing the first child frees "Door", so the third one keeps its name on arrival.
    object->remove(first);
    object->add(third);
    EXPECT_EQ(third->getName(), "Door");

    // Renaming takes the new name and frees the former one.
    second->setName("Door");
    // The third child still holds "Door" here, so the second gets some other name. Once the third
    // is called "Gate", the same request succeeds.
    EXPECT_NE(second->getName(), "Door");
    third->setName("Gate");
    second->setName("Door");
    EXPECT_EQ(second->getName(), "Door");

    // An observer may choose another name as soon as the child has got one.
    auto const fourth = make("Gate");
    // "Gate" belongs to the third child, so the fourth becomes "Gate_1". The observer then asks
    // for "Door" in the middle of the add, which the second child holds, and the result is
    // "Door_1". The outer add must not write its own choice over that.
    fourth->addPropertyObserver([&](QvData::FieldBase const&) {
        if (fourth->getName() == "Gate_1") {
            fourth->setName("Door");
        }
    });
    object->add(fourth);
    EXPECT_EQ(fourth->getName(), "Door_1");
}

TEST(QvObject, RefusesWhatItCannotTake)
{
    auto const object = make<QvObject>("object"), other = make<QvObject>("other");
    auto const child = make("child");
    object->add(child);
    RecordedLog const log;
    // The cast gives the null pointer a definite type for the call to add().
    EXPECT_FALSE(object->add(static_cast<QvExtension*>(nullptr)));
    EXPECT_FALSE(object->add(child));
    EXPECT_FALSE(other->add(child));
    EXPECT_EQ(child->getOwner(), object.get());
    other->remove(child);
    EXPECT_EQ(object->getExtensionCount(), 1u);
    // Adding null and removing a child from an object that does not own it pass silently. Only the
    // repeated add and the add to a second owner leave a message.
    ASSERT_EQ(log.messages().size(), 2u);
    EXPECT_EQ(log.messages()[0].text, "QvObject: 'child' already in 'object'\n");
    EXPECT_EQ(log.messages()[1].text, "QvObject: Can't add 'child' to 'other' because it already in 'object'\n");

    // From here object lies in other. Adding object to itself or other to object would close a
    // circle, and both are refused.
    other->add(object);
    EXPECT_FALSE(object->add(object));
    EXPECT_FALSE(object->add(other));
}

TEST(QvObject, AsksItsImplementationWhetherAChildFits)
{
    auto const object = make<QvObject>("object"), inner = make<QvObject>("inner");
    new DefaultObject(object.get());
    // isCompatible() is not called for an extension without implementation.
    EXPECT_TRUE(object->add(inner));
    object->remove(inner);
    // With an implementation of its own, inner is now put before isCompatible(), and the same add
    // that succeeded above fails.
    new DefaultObject(inner.get());
    EXPECT_FALSE(object->add(inner));

    auto* const container = new Container(object.get());
    EXPECT_TRUE(object->add(inner));
    object->remove(inner);
    // An exception counts as a refusal, and its text ends up in the log. The explicit return type
    // is needed because a lambda that only throws would return void and not fit the function type.
    container->accepts = [](QvExtension*) -> bool { throw std::runtime_error("too full"); };
    RecordedLog const log;
    EXPECT_FALSE(object->add(inner));
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(
        log.messages()[0].text, "QvObject: fatal error in 'object' isCompatible while adding 'inner'. [too full]\n");
}

TEST(QvObject, TakesNoChildThatFindsAnotherPlaceMeanwhile)
{
    // Declared first so that it is destroyed last: the Child below writes into it through a
    // reference.
    std::vector<std::string> events;
    auto const object = make<QvObject>("object"), other = make<QvObject>("other");
    auto* const container = new Container(object.get());
    // The question itself gives the child away: other takes it and the answer is true. So add()
    // has to look at the owner again after asking, or the child would end up in two objects.
    container->accepts = [&](QvExtension* asked) { return other->add(asked); };
    auto const child = make("Door");
    // isCompatible() is asked only about extensions with an implementation, hence the Child. The
    // plain extensions named "Gate" below have none and so are not sent to other by the function
    // above.
    new Child(child.get(), events);
    EXPECT_FALSE(object->add(child));
    EXPECT_EQ(child->getOwner(), other.get());

    // An extension that goes to another object as soon as it gets another name.
    object->add(make("Gate"));
    auto const second = make("Gate");
    // "Gate" is taken in object, so second becomes "Gate_1", and this change of name sends it to
    // other before object has finished adding it.
    second->addPropertyObserver([&](QvData::FieldBase const&) { other->add(second); });
    object->add(second);
    EXPECT_EQ(second->getOwner(), other.get());
    EXPECT_THAT(childrenOf(*object), ElementsAre("Gate"));
    EXPECT_THAT(childrenOf(*other), ElementsAre("Door", "Gate_1"));
    // The name "Gate_1" was meant for second in object. As second went elsewhere, the name must be
    // free again, and the newcomer keeps it.
    object->add(make("Gate_1"));
    EXPECT_THAT(childrenOf(*object), ElementsAre("Gate", "Gate_1"));
}

TEST(QvObject, TellsTheChildThenItsImplementationThenTheListeners)
{
    auto const object = make<QvObject>("box");
    Listener listener(false);
    auto* const container = new Container(object.get());
    // The container writes into the listener's own list, as does the Child below, so one list
    // shows the order across the three of them.
    container->onAdded = [&](QvExtension*) { listener.events.push_back("added"); };
    container->onRemoved = [&](QvExtension* removed) {
        listener.events.push_back("removed");
        object->remove(removed); // is what happens already
    };
    object->registerListener(&listener);
    auto const child = make("pump");
    auto* const pump = new Child(child.get(), listener.events);
    object->add(child);
    object->remove(child);
    // An addition reaches the child first, a removal reaches the implementation first, and the
    // listeners come last both times.
    EXPECT_THAT(
        listener.events, ElementsAre("pump into box", "added", "box+pump", "removed", "pump out of box", "box-pump"));

    listener.events.clear();
    pump->leavesAtOnce = true;
    object->add(child);
    // The child leaves inside onAddToOwner(), so "added" and "box+pump" must not follow. The
    // removal is still told in full, which means listeners can hear of a removal without the
    // addition before it.
    EXPECT_THAT(listener.events, ElementsAre("pump into box", "removed", "pump out of box", "box-pump"));
}

TEST(QvObject, GoesOnWhenItsImplementationThrowsOrChangesTheChildren)
{
    auto const object = make<QvObject>("object");
    auto* const container = new Container(object.get());
    Listener listener(false);
    object->registerListener(&listener);
    auto const child = make("child"), other = make("other");

    // An int is thrown to show that exceptions not derived from std::exception are held back too.
    // The children still change as asked.
    container->onAdded = container->onRemoved = [](QvExtension*) { throw 1; };
    object->add(child);
    object->add(other);
    object->remove(child);
    EXPECT_THAT(childrenOf(*object), ElementsAre("other"));

    // Clearing onRemoved from within works because Container calls a copy, which keeps the
    // captured references alive. It also keeps the nested removal of other from coming here again.
    // Both children are gone afterwards, though the outer call named only one.
    container->onRemoved = [&](QvExtension*) {
        container->onRemoved = nullptr;
        object->remove(other);
    };
    object->add(child);
    object->remove(child);
    EXPECT_EQ(object->getExtensionCount(), 0u);

    // Listeners are not told of a child that the implementation removes at once.
    listener.events.clear();
    container->onAdded = [&](QvExtension* added) { object->remove(added); };
    Qv::QvWeakPtr<QvExtension> weak;
    {
        // No smart pointer in the test holds this extension. Once the implementation removes it
        // during add(), nothing keeps it, and the weak pointer shows that it has died.
        auto* const passing = new QvExtension;
        weak = passing;
        object->add(passing);
    }
    EXPECT_FALSE(weak.valid());
    // The single event is the removal, as the addition is not announced.
    EXPECT_EQ(listener.events.size(), 1u);
}

TEST(QvObject, TellsListenersOfItsChildren)
{
    auto const a = make<QvObject>("A"), b = make<QvObject>("B"), c = make<QvObject>("C");
    // Done before any listener is registered, so this addition appears in neither list.
    a->add(b);
    Listener recursive(true), direct(false);
    a->registerListener(&recursive);
    // Registering the same listener twice has no effect: each event below is noted once.
    a->registerListener(&recursive);
    a->registerListener(&direct);
    b->add(c);
    auto const leaf = make("leaf");
    c->add(leaf);
    // Only the recursive listener hears of grandchildren. It also follows C, which came into the
    // tree after the registration.
    EXPECT_THAT(recursive.events, ElementsAre("B+C", "C+leaf"));
    a->remove(b);
    // B has left A together with C, so a change below C no longer reaches the listeners of A.
    c->remove(leaf);
    EXPECT_THAT(recursive.events, ElementsAre("B+C", "C+leaf", "A-B"));
    EXPECT_THAT(direct.events, ElementsAre("A-B"));

    // A listener may unregister itself and another one from inside a notification.
    recursive.onEvent = [&](QvExtension*) {
        // The recursive listener is told first and takes both off the list. The direct one must
        // then be skipped in the same round, so it never hears "A+B".
        a->unregisterListener(&recursive);
        a->unregisterListener(&direct);
    };
    a->add(b);
    a->remove(b);
    EXPECT_THAT(recursive.events, ElementsAre("B+C", "C+leaf", "A-B", "A+B"));
    EXPECT_THAT(direct.events, ElementsAre("A-B"));
}

TEST(QvObject, AListenerThatThrowsKeepsNobodyFromHearing)
{
    auto const object = make<QvObject>("object");
    auto const child = make("child");
    Listener failing(false), second(false);
    failing.onEvent = [](QvExtension*) { throw std::runtime_error("listener"); };
    object->registerListener(&failing);
    object->registerListener(&second);
    // The exception reaches the caller only after the child is in and the second listener has been
    // told. A caller that catches it must not take the operation as undone.
    EXPECT_THROW(object->add(child), std::runtime_error);
    EXPECT_EQ(child->getOwner(), object.get());
    EXPECT_THROW(object->remove(child), std::runtime_error);
    EXPECT_THAT(second.events, ElementsAre("object+child", "object-child"));

    // The same holds for an observer of the name that the child gets.
    object->unregisterListener(&failing);
    object->add(make("twin"));
    auto const twin = make("twin");
    twin->addPropertyObserver([](QvData::FieldBase const&) { throw std::runtime_error("observer"); });
    EXPECT_THROW(object->add(twin), std::runtime_error);
    EXPECT_EQ(twin->getOwner(), object.get());
    // Two events came from child, one from the first twin and one from the second, whose observer
    // threw while it was being renamed.
    EXPECT_EQ(second.events.size(), 4u);
    object->unregisterListener(&second);
}

/// The removed object lives on, and must not call listeners that are gone.
TEST(QvObject, LosesTheListenersThatEndWhileItIsRemoved)
{
    auto const a = make<QvObject>("A"), b = make<QvObject>("B");
    // Both are recursive, so they also hear about changes in B for as long as B belongs to A.
    Listener first(true), second(true);
    a->registerListener(&first);
    a->registerListener(&second);
    a->add(b);
    first.onEvent = [&](QvExtension*) {
        a->unregisterListener(&first);
        a->unregisterListener(&second);
    };
    a->remove(b);
    // B still exists but has left A, and both listeners have unregistered. The new leaf must reach
    // neither of them.
    b->add(make("leaf"));
    EXPECT_THAT(first.events, ElementsAre("A+B", "A-B"));
    EXPECT_THAT(second.events, ElementsAre("A+B"));
}

TEST(QvObject, TellsEveryListenerOfAChildThatReturnsAtOnceInTheSameOrder)
{
    Listener first(true), second(true);
    auto const data = std::make_shared<ApplicationContextData>();
    data->m_inApplication = true;
    auto const a = make<QvObject>("A"), b = make<QvObject>("B");
    a->getFieldsContainer()->_setApplicationContext(ApplicationContext(data));
    a->registerListener(&first);
    a->registerListener(&second);
    a->add(b);
    // B returns to A while its removal is still being announced. Clearing onEvent first keeps the
    // nested addition from starting the same again.
    first.onEvent = [&](QvExtension*) {
        first.onEvent = nullptr;
        a->add(b);
    };
    a->remove(b);
    b->add(make("leaf"));
    EXPECT_THAT(first.events, ElementsAre("A+B", "A-B", "A+B", "B+leaf"));
    // The second listener is still waiting for "A-B" when B is added again. It must get the
    // removal before the addition, or it would end up believing that B is gone.
    EXPECT_THAT(second.events, ElementsAre("A+B", "A-B", "A+B", "B+leaf"));
    // The end of the outer removal must not take away the application context that B got by its
    // return.
    EXPECT_TRUE(b->getApplicationContext().isInApplication());
}

TEST(QvObject, RemovesItsChildrenBeforeItGoes)
{
    auto object = make<QvObject>("object");
    auto* const container = new Container(object.get());
    std::vector<std::string> removed;
    container->onRemoved = [&](QvExtension* extension) {
        removed.push_back(extension->getName());
        // Nothing comes in any more.
        EXPECT_FALSE(container->getObjectProxy()->add(make("successor")));
    };
    auto const kept = make("kept");
    object->add(kept);
    object->add(make("dropped"));
    Listener listener(false);
    // Exceptions from listeners must not leave the destruction of the object. Both removals are
    // still noted, as the size of the list shows below.
    listener.onEvent = [](QvExtension*) { throw std::runtime_error("listener"); };
    object->registerListener(&listener);
    // This was the only strong reference, so the object is destroyed within this line. The child
    // that the test also holds lives on without an owner.
    object = nullptr;
    EXPECT_THAT(removed, ElementsAre("kept", "dropped"));
    EXPECT_EQ(listener.events.size(), 2u);
    EXPECT_FALSE(kept->getOwner());
}

TEST(QvObject, LetsAChildTakeTheNameOfOneThatHasGoneAlsoWhileItGoes)
{
    auto object = make<QvObject>("object");
    auto const first = make("Valve 1"), second = make("Valve 2");
    object->add(first);
    object->add(second);
    Listener listener(false);
    listener.onEvent = [&](QvExtension* removed) {
        // The name of the first child has to be free by the time listeners hear of its removal,
        // even though the whole object is going. The check leaves the later removal of second
        // alone.
        if (removed == first.get()) {
            second->setName("Valve 1");
        }
    };
    object->registerListener(&listener);
    object = nullptr;
    EXPECT_EQ(second->getName(), "Valve 1");
}

TEST(QvObject, FindsExtensionsInItsSubtrees)
{
    auto const root = make<QvObject>("root"), a = make<QvObject>("A"), b = make<QvObject>("B");
    auto const deep = make("X"), shallow = make("X"), last = make("last");
    QvFactoryKey const key(QvUuid(), "Simulation", "Pump", "");
    deep->_setCreationKey(key);
    // Shares only the uuid with key and differs in both names, yet the searches below find it: the
    // uuid alone decides.
    last->_setCreationKey(QvFactoryKey(key.uuid, "Other", "Name", ""));
    root->add(a);
    root->add(b);
    a->add(deep);
    root->add(shallow);
    root->add(last);

    EXPECT_EQ(root->findExtensionByName("X", false), shallow.get());
    // A comes before the shallow X among the children of root, and its subtree is searched before
    // the next sibling, so the deep X is found first.
    EXPECT_EQ(root->findExtensionByName("X", true), deep.get());
    EXPECT_FALSE(root->findExtensionByName("root", true));
    EXPECT_THAT(root->findExtensionsByKey(key, false), ElementsAre(last.get()));
    EXPECT_THAT(root->findExtensionsByKey(key, true), ElementsAre(deep.get(), last.get()));
    // A and B count as objects although no implementation was created for them here. The plain
    // extensions do not count.
    EXPECT_EQ(root->findExtensionsByType<IObject>(false).size(), 2u);
    EXPECT_EQ(a->findExtensionsByType<IObject>(true).size(), 0u);
    EXPECT_EQ(fullNameOf(deep.get()), "root.A.X");
    EXPECT_EQ(fullNameOf(nullptr), "");

    std::vector<std::string> visited;
    visitChildren(
        root.get(),
        [&](QvExtension* extension) {
            visited.push_back(extension->getName());
            return extension != a.get();
        },
        true);
    // The walk begins with root itself. Answering false for A skips what lies below it, so the one
    // X in the list is the shallow one.
    EXPECT_THAT(visited, ElementsAre("root", "A", "B", "X", "last"));
}

TEST(QvObject, ReportsTheErrorsOfItsSubtree)
{
    auto const root = make<QvObject>("root"), inner = make<QvObject>("inner");
    auto const leaf = make("leaf");
    root->add(inner);
    inner->add(leaf);
    leaf->addError("broken", false);
    leaf->addInfo("new", false);
    EXPECT_FALSE(root->hasError(false));
    EXPECT_TRUE(root->hasError(true));
    root->addError("empty", false);
    // The object's own errors come before those of its subtree, one to a line with the name in
    // front. Infos carry no name, as the last check shows.
    EXPECT_EQ(root->getAllErrors(true), "root: empty\nleaf: broken\n");
    EXPECT_EQ(root->getAllErrors(false), "root: empty\n");
    EXPECT_TRUE(root->hasInfo(true));
    EXPECT_EQ(root->getAllInfos(true), "new\n");
}

TEST(QvObject, SharesItsApplicationWithItsSubtree)
{
    auto const data = std::make_shared<ApplicationContextData>();
    data->m_inApplication = true;
    auto const root = make<QvObject>("root"), inner = make<QvObject>("inner");
    auto const leaf = make("leaf");
    root->getFieldsContainer()->_setApplicationContext(ApplicationContext(data));
    // Neither of the two belongs to an application yet. When inner enters root, the context has to
    // travel down to the leaf as well.
    inner->add(leaf);
    root->add(inner);
    EXPECT_TRUE(leaf->getApplicationContext().isInApplication());
    root->remove(inner);
    EXPECT_FALSE(leaf->getApplicationContext().isInApplication());
    EXPECT_FALSE(inner->getApplicationContext().isInApplication());

    // A listener that is told of the leaf's removal may remove the leaf's former object as well.
    root->add(inner);
    Listener listener(false);
    listener.onEvent = [&](QvExtension*) { root->remove(inner); };
    inner->registerListener(&listener);
    // While the listeners hear of this removal, inner leaves root too. The leaf is no longer below
    // inner by then, so it has to lose its context by its own removal.
    inner->remove(leaf);
    EXPECT_FALSE(leaf->getApplicationContext().isInApplication());
    inner->unregisterListener(&listener);
}

/// Changes that come while the modules are updated wait for the simulation thread.
TEST(QvObject, LeavesChangesToTheSimulationThreadWhileItIsBusy)
{
    auto const manager = ExecuteLaterManager::create();
    auto const data = std::make_shared<ApplicationContextData>();
    data->m_inApplication = true;
    data->m_executeLaterManager = manager.get();
    auto root = make<QvObject>("root");
    auto const kept = make("kept");
    root->getFieldsContainer()->_setApplicationContext(ApplicationContext(data));
    root->add(kept);
    // Runs whatever waits so far, so that the checks below begin with kept as the only child.
    manager->executeFunctionsInPreModuleSequence();

    data->m_processingUpdate = true;
    // True means here that the request was taken. The list of children does not change until the
    // queue runs.
    EXPECT_TRUE(root->add(make("added")));
    root->remove(kept);
    EXPECT_THAT(childrenOf(*root), ElementsAre("kept"));
    manager->executeFunctionsInPreModuleSequence();
    EXPECT_THAT(childrenOf(*root), ElementsAre("added"));

    data->m_processingUpdate = false;
    // The thread is joined before the count is checked, so an unchanged count proves that a call
    // from another thread waits even when no update is going on.
    std::thread([&] { root->add(make("from elsewhere")); }).join();
    EXPECT_EQ(root->getExtensionCount(), 1u);
    manager->executeFunctionsInPreModuleSequence();
    EXPECT_EQ(root->getExtensionCount(), 2u);

    // An extension that moves into a new object comes there before one that is added after it.
    data->m_processingUpdate = true;
    auto const crate = make<QvObject>("crate");
    Extension const moved = root->getExtension(0);
    root->remove(moved);
    // The extension is still in root, as its removal waits. The addition has to wait behind that
    // removal, and the label behind this addition, although crate is new and belongs to no
    // application.
    EXPECT_TRUE(crate->add(moved));
    crate->add(make("label"));
    manager->executeFunctionsInPreModuleSequence();
    EXPECT_THAT(childrenOf(*crate), ElementsAre("added", "label"));

    // Of two additions that contradict each other the first one counts.
    auto const pallet = make<QvObject>("pallet");
    root->remove(crate);
    pallet->add(crate);
    // By the turn of this request crate already lies in pallet, so pallet cannot go into it.
    crate->add(pallet);
    manager->executeFunctionsInPreModuleSequence();
    EXPECT_EQ(crate->getOwner(), pallet);
    data->m_processingUpdate = false;

    // Whether an extension is free and fits is asked in the turn of its addition.
    auto const guest = make("guest");
    auto const other = make<QvObject>("other");
    other->add(guest);
    data->m_processingUpdate = true;
    {
        RecordedLog const log(Qv::eLogWarn);
        // The guest lies in other, yet the answer is true because the check comes later. The
        // failure then shows only as a warning in the log.
        EXPECT_TRUE(root->add(guest));
        manager->executeFunctionsInPreModuleSequence();
        ASSERT_EQ(log.messages().size(), 1u);
        EXPECT_EQ(log.messages()[0].text, "QvObject: Adding 'guest' to 'root' has failed.\n");
    }

    data->m_processingUpdate = true;
    EXPECT_TRUE(root->add(kept));
    // The object dies while an addition to it is still waiting. Running the queue afterwards must
    // do nothing with it, and kept stays without an owner.
    root = nullptr;
    manager->executeFunctionsInPreModuleSequence();
    EXPECT_FALSE(kept->getOwner());
}

/// Boxes in an application, one of which takes a single child, and things that lie in them. The same seed makes the
/// same changes.
class Yard
{
public:
    // The moment decides who calls changeAll(): the test itself, a module in its onUpdate(), or a
    // second thread while frames go on. Just the last two ask for changes that have to wait.
    enum Moment
    {
        kBetweenFrames,
        kInUpdate,
        kOnOtherThread
    };

    /// Answers where each thing is afterwards. With odd seeds, functions that wait for the simulation thread make some
    /// of the changes.
    std::vector<std::string> play(unsigned seed, Moment moment)
    {
        // Even seeds draw from kinds 0 to 4. Odd seeds add kind 5, which hands its work to
        // executeLater().
        m_kindCount = seed % 2 ? 6 : 5;
        for (char const* const name : {"slot", "shed", "yard", "truck"}) {
            m_boxes.push_back(TestContent::makeBox(name));
            m_application->add(m_boxes.back().get());
            m_things.push_back(TestContent::makePump((name + std::string("'s")).c_str()));
            m_boxes.back()->add(m_things.back());
        }
        Container* const slot = new Container(m_boxes[0].get());
        // Takes a child only while the slot is empty. The slot got its first pump above, before
        // this rule was attached, so it starts out full.
        slot->accepts = [slot](QvExtension*) { return slot->getObjectProxy()->getExtensionCount() == 0; };
        m_random.seed(seed);

        if (moment == kInUpdate) {
            Qv::QvSmartPtr<QvSimulatorModule> const node(new QvSimulatorModule);
            new Mover(node.get(), *this);
            m_application->insertModule(QvSmartInterface<ISimulatorModule>(node));
        } else if (moment == kOnOtherThread) {
            auto const changes = std::async(std::launch::async, [this] { changeAll(); });
            // Frames go on while the other thread asks for changes, so its requests are carried
            // out in pieces spread over several updates.
            while (changes.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
                m_application->update();
            }
        } else {
            changeAll();
        }
        // A change that is asked for later may wait once more.
        for (int i = 0; i < 3; ++i) {
            m_application->update();
        }
        std::vector<std::string> places;
        for (auto const& thing : m_things) {
            // The full path shows both the owner and the name, so a different name given on a
            // clash would count as a difference too.
            places.push_back(fullNameOf(thing.get()));
        }
        return places;
    }

private:
    class Mover : public ISimulatorModule
    {
    public:
        Mover(QvSimulatorModule* proxy, Yard& yard)
            : ISimulatorModule(proxy, 0)
            , m_yard(yard)
        {
        }

        ~Mover() override = default;

        void onUpdate(eApplicationMode) override
        {
            // onUpdate() comes with each frame, but the changes may be made only once. The flag is
            // set before they begin.
            if (!std::exchange(m_isDone, true)) {
                m_yard.changeAll();
            }
        }

    private:
        Yard& m_yard;
        bool m_isDone = false;
    };

    template <class T>
    T const& pick(std::vector<T> const& list)
    {
        return list[m_random() % list.size()];
    }

    // Asks each box to let go, because the present owner may be unknown while earlier requests
    // wait. A box that does not hold the thing ignores this. If the target refuses, the thing is
    // left without an owner.
    static void move(std::vector<Object> const& boxes, Extension const& thing, Object const& target)
    {
        for (auto const& box : boxes) {
            box->remove(thing);
        }
        target->add(thing);
    }

    // The random draws depend only on the seed and on the lengths of the two lists, which this
    // method alone extends once play() has filled them. They must never depend on where things lie
    // at present, or runs at different moments would draw different changes.
    void changeAll()
    {
        for (int i = 0; i < 20; ++i) {
            // Copies and not references, because pick() refers into vectors that kind 4 makes
            // longer. The two picks may be the same thing.
            Extension const thing = pick(m_things), other = pick(m_things);
            Object const box = pick(m_boxes);
            switch (m_random() % m_kindCount) {
            case 0:
                // The thing is not taken from its owner first, so this is refused whenever it
                // still lies somewhere.
                box->add(thing);
                break;
            case 1:
                box->remove(thing);
                break;
            case 2:
                move(m_boxes, thing, box);
                break;
            case 3:
                // The slot is emptied first, so that it can take the new thing when its turn
                // comes.
                for (auto const& former : m_things) {
                    m_boxes[0]->remove(former);
                }
                move(m_boxes, thing, m_boxes[0]);
                break;
            case 4: {
                auto const crate = TestContent::makeBox(("crate " + std::to_string(i)).c_str());
                move(m_boxes, thing, crate);
                // The crate is not yet in m_boxes, so if other is the same as thing, it is not
                // taken out again and the second add is simply refused.
                move(m_boxes, other, crate);
                m_things.push_back(TestContent::makePump(("label " + std::to_string(i)).c_str()));
                crate->add(m_things.back());
                // The box may itself have just gone into the crate, for it can be one of the
                // things. This would close a circle and is refused.
                box->add(crate);
                m_boxes.push_back(crate);
                // A crate is a box and a thing at once, so later changes can fill it and also move
                // it about.
                m_things.emplace_back(crate);
                break;
            }
            case 5:
                // Whether the slot is free, or one crate lies inside another, depends on when the functions run: they
                // leave these alone.
                if (box != m_boxes[0] && !thing->toObject()) {
                    // A copy without the slot, since the function runs later, when m_boxes may
                    // have grown. A thing that lies in the slot by then stays there, because it
                    // still has an owner when the target is asked to take it.
                    std::vector<Object> const boxes(m_boxes.begin() + 1, m_boxes.end());
                    m_application->getApplicationContext().executeLater(
                        [boxes, thing, box] { move(boxes, thing, box); });
                }
                break;
            }
        }
    }

    // Declared first and so destroyed last, after the boxes and things that the lists hold.
    TestApplication m_application;
    std::vector<Object> m_boxes;
    std::vector<Extension> m_things;
    std::mt19937 m_random;
    unsigned m_kindCount = 0;
};

TEST(QvObject, ChangesEndTheSameWheneverTheyAreAskedFor)
{
    for (unsigned seed = 0; seed < 30; ++seed) {
        // Changes made directly between frames give the result that the other moments are compared
        // with. Each run needs a new Yard, because play() adds to the lists and does not clear
        // them.
        auto const places = Yard().play(seed, Yard::kBetweenFrames);
        EXPECT_EQ(Yard().play(seed, Yard::kInUpdate), places) << "seed " << seed;
        // Odd seeds are left out for the other thread: frames run beside it, so the turn of the
        // functions given to executeLater() among its other changes is not fixed.
        if (seed % 2 == 0) {
            EXPECT_EQ(Yard().play(seed, Yard::kOnOtherThread), places) << "seed " << seed;
        }
    }
}

} // namespace
