/*
 * Checks what QvContentRegistry finds and whom it tells. The Listener here is put on single
 * content ids and writes each call as text into the shared sEvents, where the order across several
 * listeners can be read; takeEvents() hands the list over and empties it. The cases go through
 * registering trees, refused and changed ids, searches by raw id, counted ignoring and
 * replacement. The last ones change the set of listeners during a notification, use the registry
 * from another thread meanwhile and let a callback throw.
 */
#include "objects/QvContentRegistry.h"

#include "RecordedLog.h"
#include "extensions/QvSmartInterface.h"
#include "objects/QvContentReference.h"
#include "objects/QvObject.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <latch>
#include <stdexcept>
#include <thread>

namespace {

using namespace QvSim;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// A plain QvExtension does for single nodes; QvObject is named where children are added. Either
// way the node is registered on creation.
template <class Node = QvExtension>
Qv::QvSmartPtr<Node> make(char const* name)
{
    Qv::QvSmartPtr<Node> node(new Node);
    node->setName(name);
    return node;
}

// One list for all listeners, so that their order shows. It has no lock: while another thread
// notifies, the test must leave it alone.
std::vector<std::string> sEvents;

class Listener : public QvContentRegistry::Listener
{
public:
    explicit Listener(std::string name = "")
        : m_name(std::move(name))
    {
    }

    // The registry must not be left with a pointer to a dead listener. Some cases have already
    // removed the listener by hand, so removing it again has to be allowed.
    ~Listener() override
    {
        for (QvContentID const& id : m_ids) {
            QvContentRegistry::removeListener(this, id);
        }
    }

    void listenTo(QvContentID const& id)
    {
        m_ids.push_back(id);
        QvContentRegistry::addListener(this, id);
    }

    void onExtensionRegistered(QvExtension* extension) override { record("registered " + extension->getName()); }

    void onExtensionIDChanged(QvExtension* extension, QvContentID const&) override
    {
        record("changed " + extension->getName());
    }

    void onExtensionUnregistered(QvExtension* extension) override { record("unregistered " + extension->getName()); }

    void onIgnoreChanged(QvExtension* extension, bool ignored) override
    {
        record((ignored ? "ignored " : "unignored ") + extension->getName());
    }

    void onExtensionReplaced(QvExtension* replaced, QvExtension* replacing) override
    {
        record(replaced->getName() + " replaced by " + replacing->getName());
    }

    // Runs inside the notification, after the event is recorded, so a listener that removes itself
    // here has still been counted.
    std::function<void()> onEvent;

private:
    void record(std::string const& event)
    {
        sEvents.push_back(m_name + event);
        if (onEvent) {
            onEvent();
        }
    }

    std::string m_name;
    std::vector<QvContentID> m_ids;
};

class ContentRegistry : public testing::Test
{
protected:
    ContentRegistry() { sEvents.clear(); }

    std::vector<std::string> takeEvents() { return std::exchange(sEvents, {}); }
};

TEST_F(ContentRegistry, AnnouncesTreesFromTheTopAndWithdrawsThemFromTheBottom)
{
    auto const root = make<QvObject>("root"), a = make<QvObject>("A");
    auto const a1 = make("A1"), b = make("B");
    root->add(a);
    a->add(a1);
    root->add(b);
    Listener listener;
    for (QvExtension const* const extension :
        std::initializer_list<QvExtension*>{root.get(), a.get(), a1.get(), b.get()}) {
        listener.listenTo(extension->getContentID());
    }
    EXPECT_TRUE(QvContentRegistry::registerExtension(root.get()));
    EXPECT_THAT(takeEvents(), IsEmpty());
    // Withdrawal is the exact reverse of registration: the later child B first, then A1 before A,
    // and root last.
    QvContentRegistry::unregisterExtension(root.get());
    EXPECT_THAT(takeEvents(), ElementsAre("unregistered B", "unregistered A1", "unregistered A", "unregistered root"));
    EXPECT_FALSE(QvContentRegistry::isRegistered(a1->getContentID()));
    EXPECT_TRUE(QvContentRegistry::registerExtension(root.get()));
    EXPECT_THAT(takeEvents(), ElementsAre("registered root", "registered A", "registered A1", "registered B"));
}

TEST_F(ContentRegistry, LeavesAnIDToItsHolder)
{
    auto holder = make("holder");
    auto const child = make("child");
    auto const late = make<QvObject>("late");
    late->add(child);
    QvContentRegistry::unregisterExtension(late.get());
    QvContentID const own = late->getContentID();
    late->_setContentID(holder->getContentID());
    RecordedLog const log;
    // A refused parent does not hold back its subtree: child gets registered although late does
    // not.
    EXPECT_FALSE(QvContentRegistry::registerExtension(late.get()));
    EXPECT_EQ(QvContentRegistry::getExtension(holder->getContentID()), holder.get());
    EXPECT_TRUE(QvContentRegistry::isRegistered(child->getContentID()));
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "QvContentRegistry::registerExtension: trying to register 'late', but the ID is "
                                      "already taken by 'holder'.\n");
    // The refused extension is registered with its next id.
    holder = nullptr;
    late->_setContentID(own);
    EXPECT_EQ(QvContentRegistry::getExtension(own), late.get());
}

TEST_F(ContentRegistry, MovesAnExtensionToItsNewID)
{
    auto const extension = make("E"), other = make("other");
    QvContentID const previous = extension->getContentID(), next = QvContentID::createUnique();
    // Set before the move, to see that the ignored state goes along to the new id.
    QvContentRegistry::ignoreExtension(extension.get());
    Listener atNext("next "), atPrevious("previous ");
    atPrevious.listenTo(previous);
    atNext.listenTo(next);
    // Both ids have a listener: the one at the new id is told before the one at the old.
    extension->_setContentID(next);
    EXPECT_THAT(takeEvents(), ElementsAre("next changed E", "previous changed E"));
    EXPECT_FALSE(QvContentRegistry::isRegistered(previous));
    EXPECT_TRUE(QvContentRegistry::isIgnored(extension.get()));
    EXPECT_THAT(QvContentRegistry::getExtensionsFromRawID(previous.getRawIDAsWords()), IsEmpty());
    EXPECT_THAT(QvContentRegistry::getExtensionsFromRawID(next.getRawIDAsWords()), ElementsAre(extension.get()));
    EXPECT_FALSE(QvContentRegistry::updateExtensionId(extension.get(), next));

    // A taken id: the extension is registered under neither.
    extension->_setContentID(other->getContentID());
    // atNext listens to the id just given up and still hears nothing.
    EXPECT_THAT(takeEvents(), IsEmpty());
    EXPECT_FALSE(QvContentRegistry::isRegistered(next));
    EXPECT_EQ(QvContentRegistry::getExtension(other->getContentID()), other.get());
}

TEST_F(ContentRegistry, TellsOfARawIDOnlyThoseWhoWaitForItsContent)
{
    auto const extension = make("E");
    QvContentID const rawID = QvContentID::createUnique();
    QvContentID id = rawID;
    // Changes the runtime id but not the raw id, so the listener, put on the raw id alone, is not
    // told, while a reference waiting for that content resolves.
    id.setFile("a.obj");
    Listener listener;
    listener.listenTo(rawID);
    QvContentReference const waiting(rawID);
    extension->_setContentID(id);
    EXPECT_THAT(takeEvents(), IsEmpty());
    EXPECT_EQ(waiting.getTarget(), extension.get());

    // The raw id may change alone.
    auto const [first, second] = id.getRuntimeIDAsWords();
    // The new id takes the runtime words of the old one as its plain words. The runtime id thus
    // stays the same while the raw id changes, and the search by raw id must follow on its own.
    extension->_setContentID(QvContentID::createFromWords(first, second));
    EXPECT_THAT(QvContentRegistry::getExtensionsFromRawID({first, second}), ElementsAre(extension.get()));
    EXPECT_THAT(QvContentRegistry::getExtensionsFromRawID(rawID.getRawIDAsWords()), IsEmpty());
    EXPECT_TRUE(waiting.getContentID().isRawIDSame(extension->getContentID()));
}

TEST_F(ContentRegistry, LetsAnExtensionStandInForOneThatGoes)
{
    auto const going = make("going"), staying = make("staying");
    Listener listener;
    listener.listenTo(going->getContentID());
    // The second argument is the id of going, not of staying. The call returns false, yet whoever
    // listens to that id is told of staying, and the raw id of going finds nothing afterwards.
    EXPECT_FALSE(QvContentRegistry::updateExtensionId(staying.get(), going->getContentID()));
    EXPECT_THAT(takeEvents(), ElementsAre("changed staying"));
    // A search for a raw id finds its only extension, and not the other one.
    EXPECT_THAT(QvContentRegistry::getExtensionsFromRawID(staying->getContentID().getRawIDAsWords()),
        ElementsAre(staying.get()));
    EXPECT_THAT(QvContentRegistry::getExtensionsFromRawID(going->getContentID().getRawIDAsWords()), IsEmpty());
}

TEST_F(ContentRegistry, FindsAllOccurrencesOfARawID)
{
    auto const first = make("first"), second = make("second");
    QvContentID id = QvContentID::createUnique();
    id.setFile("a.obj");
    first->_setContentID(id);
    // Same raw id, other file: two separate runtime ids that one search by raw id returns
    // together.
    id.setFile("b.obj");
    second->_setContentID(id);
    EXPECT_THAT(QvContentRegistry::getExtensionsFromRawID(id.getRawIDAsWords()),
        UnorderedElementsAre(first.get(), second.get()));
}

TEST_F(ContentRegistry, CountsWhoIgnoresASubtree)
{
    auto const root = make<QvObject>("root");
    auto const child = make("child");
    root->add(child);
    Listener listener;
    listener.listenTo(root->getContentID());
    listener.listenTo(child->getContentID());
    QvContentRegistry::ignoreExtension(root.get());
    // The calls are counted: 1, 2, then back to 1 leaves the subtree ignored. Events come only at
    // the steps from 0 to 1 and from 1 to 0, parent before child.
    QvContentRegistry::ignoreExtension(root.get());
    QvContentRegistry::unignoreExtension(root.get());
    EXPECT_THAT(takeEvents(), ElementsAre("ignored root", "ignored child"));
    EXPECT_TRUE(QvContentRegistry::isIgnored(child.get()));
    EXPECT_EQ(QvContentRegistry::getExtension(child->getContentID()), child.get());
    QvContentRegistry::unignoreExtension(root.get());
    EXPECT_THAT(takeEvents(), ElementsAre("unignored root", "unignored child"));

    // The count may go below zero: to -1 here and back to 0, so child is not ignored and neither
    // step makes an event.
    QvContentRegistry::unignoreExtension(child.get());
    QvContentRegistry::ignoreExtension(child.get());
    EXPECT_FALSE(QvContentRegistry::isIgnored(child.get()));
    EXPECT_THAT(takeEvents(), IsEmpty());
}

TEST_F(ContentRegistry, TellsWhoeverListensToAReplacedExtension)
{
    auto const old = make("old"), next = make("next");
    Listener listener;
    listener.listenTo(old->getContentID());
    QvContentRegistry::replaceExtension(old.get(), next.get());
    // Replacing by itself or by null is passed over without an event.
    QvContentRegistry::replaceExtension(old.get(), old.get());
    QvContentRegistry::replaceExtension(old.get(), nullptr);
    EXPECT_THAT(takeEvents(), ElementsAre("old replaced by next"));
    EXPECT_EQ(QvContentRegistry::getExtension(old->getContentID()), old.get());
}

/// The two listeners of each case change each other's registration from inside the same notification.
TEST_F(ContentRegistry, TellsThoseThatStillListenWhenTheirTurnComes)
{
    auto const extension = make("E"), replacing = make("R");
    QvContentID const id = extension->getContentID();
    std::function<void()> const notifications[] = {
        [&] { QvContentRegistry::ignoreExtension(extension.get()); },
        [&] { QvContentRegistry::replaceExtension(extension.get(), replacing.get()); },
        [&] { extension->_setContentID(QvContentID::createUnique()); },
    };
    for (auto const& notify : notifications) {
        extension->_setContentID(id);
        Listener first, second, added;
        first.listenTo(id);
        second.listenTo(id);
        // Whichever is called first removes the other one, which is then gone for this notification too.
        first.onEvent = [&] { QvContentRegistry::removeListener(&second, id); };
        second.onEvent = [&] { QvContentRegistry::removeListener(&first, id); };
        takeEvents();
        notify();
        // Whichever listener comes first, it records one event and the other none.
        EXPECT_EQ(takeEvents().size(), 1u);
    }

    extension->_setContentID(id);
    Listener again, late;
    again.listenTo(id);
    // Leaves and joins again, and brings in late: new registrations must wait for the next
    // notification, or this one could call the same listener over and over.
    again.onEvent = [&] {
        QvContentRegistry::removeListener(&again, id);
        QvContentRegistry::addListener(&again, id);
        late.listenTo(id);
    };
    QvContentRegistry::replaceExtension(extension.get(), replacing.get());
    EXPECT_EQ(takeEvents().size(), 1u);
    // Otherwise the next notification would add late a second time.
    again.onEvent = nullptr;
    QvContentRegistry::replaceExtension(extension.get(), replacing.get());
    EXPECT_EQ(takeEvents().size(), 2u);
}

TEST_F(ContentRegistry, IsOpenToOthersWhileAListenerIsCalledAndHasItsOwnerWaitForTheEnd)
{
    auto const extension = make("E");
    Listener listener;
    listener.listenTo(extension->getContentID());
    std::latch called(1);
    std::atomic<bool> hasEnded{false};
    listener.onEvent = [&] {
        // Making an extension enters the registry from another thread. If the registry held its
        // lock during the call, this would not get ready and the 20 seconds would run out.
        auto const made = std::async(std::launch::async, [] { make("made meanwhile"); });
        EXPECT_EQ(made.wait_for(std::chrono::seconds(20)), std::future_status::ready);
        // Only now may the main thread go on, so that removeListener() meets a running call; the
        // pause gives it time to return too early if it does not wait.
        called.count_down();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        hasEnded = true;
    };
    std::thread changing([&] { QvContentRegistry::ignoreExtension(extension.get()); });
    called.wait();
    // Must block until the running call is over, since the owner may destroy the listener right
    // after.
    QvContentRegistry::removeListener(&listener, extension->getContentID());
    EXPECT_TRUE(hasEnded);
    changing.join();
    // No longer reaches the listener, whose second count_down() would take the latch below zero.
    QvContentRegistry::unignoreExtension(extension.get());
}

TEST_F(ContentRegistry, AListenerThatFailsKeepsNobodyFromFollowingTheContent)
{
    auto const extension = make("E"), replacing = make("R");
    // Three, so that others are still to be told after one has thrown.
    std::vector<QvContentReference> references(3, QvContentReference(extension.get()));
    for (auto& reference : references) {
        reference.extensionChangedCallback = [](auto, auto) { throw std::runtime_error("no such pump"); };
    }
    // The exceptions must not leave this call, nor stop the remaining references from switching to
    // R.
    QvContentRegistry::replaceExtension(extension.get(), replacing.get());
    for (auto const& reference : references) {
        EXPECT_EQ(reference.getExtension(), replacing);
    }
}

} // namespace
