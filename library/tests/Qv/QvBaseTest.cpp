/*
 * Follows a QvBase from its construction to its end: the name it gets, the notices its subscribers
 * receive, the list of live objects, and the QvPointer that becomes null when its object goes.
 * Recorder writes down each notice, so a test can compare order, number and names in one string.
 * The instance counter, the constructor subscriber and the tracking switch are shared by all
 * objects, so tests that depend on them reset them first or put them back.
 */
#include "Qv/QvBase.h"

#include "Qv/QvPointer.h"
#include "RecordedLog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>
#include <string>

namespace {

using Qv::QvBase;

class Box : public QvBase
{
public:
    char const* getClassName() const override { return "Box"; }
};

// Derived from Box, so a Box is not a Crate and a QvPointer to Crate has something to refuse.
class Crate : public Box
{
public:
    char const* getClassName() const override { return "Crate"; }
};

class Recorder : public QvBase::Subscriber
{
public:
    void notify(int event, QvBase* object) override
    {
        // Gives for example 0[box], where 0 is eDestroyed and 1 is eConstructed. A second notice
        // is appended and not lost.
        calls += std::to_string(event) + "[" + object->getName() + "]";
        if (toRemove) {
            object->removeSubscriber(toRemove);
        }
    }

    std::string calls;
    // If set, this subscriber is removed from within the notice, while the object is still going
    // through its subscribers.
    QvBase::Subscriber* toRemove = nullptr;
};

TEST(QvBase, MakesUpTheNameThatIsMissing)
{
    QvBase::resetQvBaseCounter();
    Crate const first;
    Crate second;
    // Asked in reverse order on purpose: the number belongs to the construction and not to the
    // first question for the name.
    EXPECT_EQ(second.getName(), "default_Crate_1");
    EXPECT_EQ(first.getName(), "default_Crate_0");

    second.setName("a/b:c");
    EXPECT_EQ(second.getName(), "a_b_c");
    // Null brings back the made-up name with the same number as before.
    second.setName(nullptr);
    EXPECT_EQ(second.getName(), "default_Crate_1");
}

TEST(QvBase, CutsCombinedNames)
{
    QvBase::resetQvBaseCounter();
    Box box;
    std::string const longText(300, 'x');

    struct Case
    {
        std::string prefix;
        std::string middle;
        unsigned long number;
        std::string expected;
    };

    // The prefix is cut to 197 characters, and prefix, underscore and middle together to 248: 197
    // + 1 + 50 or 0 + 1 + 247. The whole ends at 254, which leaves 12345 of 123456789.
    // kInstanceNumber stands for the object's own number, 0 for the first one after the reset.
    Case const cases[] = {
        {"a", "b", 7, "a_b_7"},
        {"a", "b", QvBase::kInstanceNumber, "a_b_0"},
        {longText, "b", 7, std::string(197, 'x') + "_b_7"},
        {longText, longText, 123456789, std::string(197, 'x') + "_" + std::string(50, 'x') + "_12345"},
        {"", longText, 7, "_" + std::string(247, 'x') + "_7"},
    };
    for (Case const& testCase : cases) {
        box.setCombinedName(testCase.prefix.c_str(), testCase.middle.c_str(), testCase.number);
        EXPECT_EQ(box.getName(), testCase.expected);
    }
}

TEST(QvBase, TellsItsSubscribersThatItGoes)
{
    // The recorders are declared outside the block because they must outlive the box, which calls
    // them when it ends.
    Recorder one;
    Recorder all;
    Recorder both;
    Recorder constructed;
    Recorder removed;
    {
        Box box;
        box.setName("box");
        box.addSubscriber(QvBase::eDestroyed, &one);
        box.addSubscriber(&all);
        // Subscribing twice makes two entries. The removal below takes away one of them, so one
        // call is left.
        box.addSubscriber(&all);
        box.addSubscriber(QvBase::eDestroyed, &both);
        box.addSubscriber(&both);
        box.addSubscriber(QvBase::eConstructed, &constructed);
        box.addSubscriber(QvBase::eDestroyed, &removed);

        box.removeSubscriber(&all);
        EXPECT_TRUE(box.isSubscribed(&all));
        // A subscription to all events is kept apart from one to a single event, which is why a
        // subscriber with both is called twice.
        EXPECT_FALSE(box.isSubscribed(QvBase::eDestroyed, &all));
        EXPECT_TRUE(box.isSubscribed(QvBase::eDestroyed, &one));
        // A subscriber that another one removes during the call is still called.
        one.toRemove = &removed;
    }
    EXPECT_EQ(one.calls, "0[box]");
    EXPECT_EQ(all.calls, "0[box]");
    EXPECT_EQ(both.calls, "0[box]0[box]");
    EXPECT_EQ(constructed.calls, "");
    EXPECT_EQ(removed.calls, "0[box]");
}

/// Subscribers that ask for the name while the object is made or destroyed get an empty one.
TEST(QvBase, TellsTheHostOfEveryConstruction)
{
    Recorder host;
    Recorder subscriber;
    QvBase::sConstructorSubscriber = &host;
    {
        Box box;
        box.addSubscriber(&subscriber);
    }
    // The host is a local object, so the pointer must not stay behind for objects made later.
    QvBase::sConstructorSubscriber = nullptr;
    EXPECT_EQ(host.calls, "1[]");
    EXPECT_EQ(subscriber.calls, "0[]");
}

TEST(QvBase, ListsLiveObjectsWhileTrackingIsOn)
{
    Box untracked;
    QvBase::setEnableMemoryTracking(true);
    auto tracked = std::make_unique<Box>();
    QvBase* const address = tracked.get();
    // Switching off only keeps new objects out. The tracked one stays listed until it is
    // destroyed.
    QvBase::setEnableMemoryTracking(false);

    EXPECT_FALSE(QvBase::isQvBaseValid(&untracked));
    EXPECT_TRUE(QvBase::isQvBaseValid(address));
    EXPECT_THAT(QvBase::getQvBaseList(), testing::ElementsAre(address));
    tracked.reset();
    EXPECT_FALSE(QvBase::isQvBaseValid(address));
    EXPECT_TRUE(QvBase::getQvBaseList().empty());
}

TEST(QvPointer, ForgetsTheObjectThatGoes)
{
    auto crate = std::make_unique<Crate>();
    auto other = std::make_unique<Crate>();
    Qv::QvPointer<Crate> pointer(crate.get());
    Qv::QvPointer<Crate> const copy(pointer);
    // The pointer must let go of the first crate here, or that crate's end would clear it although
    // it holds the other one.
    pointer = other.get();
    crate.reset();
    EXPECT_EQ(copy.get(), nullptr);
    EXPECT_EQ(pointer.get(), other.get());
    other.reset();
    EXPECT_FALSE(pointer);
}

TEST(QvPointer, RefusesObjectsOfOtherTypes)
{
    RecordedLog const log(Qv::eLogDebug);
    Crate crate;
    crate.setName("crate");
    Box box;
    box.setName("box");
    Qv::QvPointer<Crate> pointer(&crate);
    std::string const start = std::string("QvPointer::changeTo(): Trying to assign [box] of type [") +
                              typeid(Box).name() + "] into a QvPointer of type [" + typeid(Crate).name() + "]";
    std::string const end = " Those two types are incompatible. Setting pointer to NULL instead of crashing.\n";

    pointer.changeTo(&box);
    EXPECT_FALSE(pointer);
    // A QvPointer is itself a subscriber of its object, and a refused assignment ends that
    // subscription too.
    EXPECT_FALSE(crate.isSubscribed(&pointer));
    // The pointer is empty by now, so the second message lacks the part about the old content.
    pointer.changeTo(&box);
    ASSERT_EQ(log.messages().size(), 2u);
    EXPECT_EQ(log.messages()[0].text, start + " which already contains [crate]." + end);
    EXPECT_EQ(log.messages()[1].text, start + "." + end);
}

} // namespace
