/*
 * Exercises objects that count their references, the smart pointers that own them and the weak
 * pointers that observe them. The first tests check counts and the moment of destruction, the next
 * ones the deletion callbacks of weak pointers, including callbacks that alter the set of
 * observers. The last three run callbacks, locks and releases on several threads. Objects write to
 * a shared event text or call a hook when they die, which lets a test check the order of events.
 */
#include "Qv/QvRefCount.h"

#include "EndDuringCall.h"
#include "Qv/QvSmartPtr.h"
#include "Qv/QvWeakPtr.h"
#include "RecordedLog.h"

#include <atomic>
#include <barrier>
#include <functional>
#include <gtest/gtest.h>
#include <latch>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace {

using Qv::QvSmartPtr;
using Qv::QvWeakPtr;

// Reports its death twice over: first in the event text, then through the hook, which gets the
// object while its count can still be read.
class Object : public Qv::QvRefCount
{
public:
    explicit Object(std::string* events = nullptr)
        : m_events(events)
    {
    }

    ~Object() override
    {
        if (m_events) {
            *m_events += "destroyed ";
        }
        if (onDestroyed) {
            onDestroyed(this);
        }
    }

    std::int32_t count() const { return _getRefCountData()->getRefCount(); }

    std::function<void(Object*)> onDestroyed;

private:
    std::string* m_events;
};

class Derived : public Object
{
public:
    using Object::Object;
};

TEST(QvSmartPtr, KeepsTheObjectUntilTheLastOneGoes)
{
    std::string events;
    QvSmartPtr<Object> first(new Object(&events));
    EXPECT_EQ(first->count(), 1);
    {
        QvSmartPtr<Object> const second = first;
        EXPECT_EQ(first->count(), 2);
        EXPECT_EQ(first, second);
    }
    // Assigning the pointer its own object, raw or as itself, must not drop the one reference in
    // between. That would destroy the object before it is taken up again.
    first = first.get();
    first = *&first;
    EXPECT_EQ(first->count(), 1);

    QvSmartPtr<Object> const moved = std::move(first);
    EXPECT_EQ(first, nullptr);
    EXPECT_EQ(moved->count(), 1);
    EXPECT_EQ(events, "");

    QvSmartPtr<Derived> derived(new Derived);
    QvSmartPtr<Object> base = derived;
    EXPECT_EQ(base->count(), 2);
    // Both pointers hold the same object, so the move merely gives up one of two references.
    base = std::move(derived);
    EXPECT_EQ(base->count(), 1);
}

// The order inside an assignment matters because the old object's destructor can run foreign code.
// At that moment the new object must already be counted.
TEST(QvSmartPtr, OwnsTheNewObjectBeforeItReleasesTheOldOne)
{
    QvSmartPtr<Object> pointer(new Object);
    Object* const next = new Derived;
    std::int32_t countAtDeath = 0;
    // Reads the count of the new object during the old one's death: 1 if it was taken first, 0 if
    // the release came first.
    pointer->onDestroyed = [&](Object*) { countAtDeath = next->count(); };
    pointer = next;
    EXPECT_EQ(countAtDeath, 1);
    EXPECT_EQ(pointer->count(), 1);

    QvSmartPtr<Object> other(new Object);
    Object* const held = other.get();
    other = std::move(pointer);
    EXPECT_EQ(other, next);
    // The old object is therefore not released by the move, but when pointer goes or gets a new
    // value.
    EXPECT_EQ(pointer, held) << "a move exchanges the two pointers";
}

// Code in a destructor may wrap the dying object again. Raising its count from 0 to 1 and back
// would destroy it a second time, so the pointer stays null and the count stays 0.
TEST(QvSmartPtr, IsNullWhenMadeOfADyingObject)
{
    QvSmartPtr<Object> pointer(new Object);
    int deaths = 0;
    pointer->onDestroyed = [&](Object* object) {
        ++deaths;
        QvSmartPtr<Object> const late(object);
        EXPECT_EQ(late, nullptr);
        EXPECT_EQ(object->count(), 0);
        EXPECT_FALSE(QvWeakPtr<Object>(object).valid());
    };
    pointer = nullptr;
    // A second run of the destructor would be counted here.
    EXPECT_EQ(deaths, 1);
}

// Count and observers belong to the place in memory, not to the content. A copy starts anew with
// its own count, and an assignment leaves the target's count as it is.
TEST(QvRefCount, CopiesNeitherCountNorObservers)
{
    QvSmartPtr<Object> const original(new Object);
    int calls = 0;
    QvWeakPtr<Object> observer(original);
    observer.m_onDeleted = [&](Object*) { ++calls; };

    QvSmartPtr<Object> const other(new Object);
    {
        QvSmartPtr<Object> const copy(new Object(*original));
        EXPECT_EQ(copy->count(), 1);
        *other = *original;
        EXPECT_EQ(other->count(), 1);
    }
    // The copy has died by now. Had it inherited the observer, the callback would have run.
    EXPECT_EQ(calls, 0);
    EXPECT_TRUE(observer.valid());
}

// Deleting by hand is silent as long as nobody has taken a reference. Two calls of ref() without
// their counterpart show up as refcount = 2 in the message.
TEST(QvRefCount, ReportsTheDeletionOfAnOwnedObject)
{
    RecordedLog const log;
    auto* const free = new Object;
    delete free;
    EXPECT_TRUE(log.messages().empty());

    auto* const owned = new Object;
    owned->ref();
    owned->ref();
    delete owned;
    ASSERT_EQ(log.messages().size(), 2u);
    EXPECT_EQ(log.messages()[0].text, "QvRefCount: deleting still referenced object (refcount = 2)\n");
    EXPECT_EQ(log.messages()[1].text, "QvRefCount: memory corruption is possible.\n");
    EXPECT_EQ(log.messages()[0].level, Qv::eLogDebug);
}

// Observing costs no reference; lock() takes one for as long as its result lives. After the death
// the pointer answers null and can be given a new target.
TEST(QvWeakPtr, LocksTheObjectWhileItLives)
{
    QvSmartPtr<Object> owner(new Object);
    QvWeakPtr<Object> observer(owner);
    EXPECT_TRUE(observer.valid());
    EXPECT_EQ(owner->count(), 1);
    {
        QvSmartPtr<Object> const locked = observer.lock();
        EXPECT_EQ(locked, owner);
        EXPECT_EQ(owner->count(), 2);
    }
    owner = nullptr;
    EXPECT_FALSE(observer.valid());
    EXPECT_EQ(observer.lock(), nullptr);
    EXPECT_EQ(observer.get(), nullptr);

    // A pointer that outlives its object is as good as new.
    owner = new Object;
    observer = owner;
    EXPECT_EQ(observer.lock(), owner);
    observer = nullptr;
    EXPECT_EQ(observer.lock(), nullptr);
    EXPECT_EQ(owner->count(), 1);
}

// Callbacks run in the order in which the observers were attached, ahead of the destructor. A move
// keeps both the callback and the place in the queue; a copy observes too but has no callback.
TEST(QvWeakPtr, TellsEachObserverOnceInOrderBeforeTheObjectGoes)
{
    std::string events;
    QvSmartPtr<Object> owner(new Object(&events));
    Object* const object = owner.get();
    auto const record = [&](char const* name) {
        return [&events, object, name](Object* dying) { events += (dying == object ? name : "wrong object "); };
    };
    QvWeakPtr<Object> first(owner);
    QvWeakPtr<Object> second(owner);
    QvWeakPtr<Object> third(owner);
    first.m_onDeleted = record("first ");
    second.m_onDeleted = record("second ");
    third.m_onDeleted = record("third ");

    // Made before first is moved away, while it still has its target and its callback.
    QvWeakPtr<Object> const copy(first);
    QvWeakPtr<Object> const moved(std::move(second));
    EXPECT_FALSE(second.valid());
    EXPECT_FALSE(copy.m_onDeleted);
    QvWeakPtr<Object> assigned;
    // Moved after second was, yet it is still told first.
    assigned = std::move(first);

    owner = nullptr;
    EXPECT_EQ(events, "first second third destroyed ");
    EXPECT_FALSE(copy.valid());
}

// Callbacks may end, move or repoint observers, their own included, while the list is being worked
// through. The one that was removed stays silent, and the one that was moved is told once, at its
// new place.
TEST(QvWeakPtr, LetsACallbackChangeTheObservers)
{
    std::string events;
    QvSmartPtr<Object> owner(new Object(&events));
    QvSmartPtr<Object> const other(new Object);

    auto self = std::make_unique<QvWeakPtr<Object>>(owner);
    QvWeakPtr<Object> repointed(owner);
    std::optional<QvWeakPtr<Object>> removed(owner);
    QvWeakPtr<Object> relocated(owner);
    QvWeakPtr<Object> newPlace;

    self->m_onDeleted = [&](Object*) {
        events += "self ";
        // Destroys the pointer that owns the running callback. The lines after it still use the
        // captured references, so the function must be kept alive until it returns.
        self.reset();
        removed.reset();
        newPlace = std::move(relocated);
    };
    repointed.m_onDeleted = [&](Object*) {
        events += "repointed ";
        // Points the observer elsewhere from within its own callback; the report that is under way
        // must not clear the new target.
        repointed = other;
    };
    removed->m_onDeleted = [&](Object*) { events += "removed "; };
    relocated.m_onDeleted = [&](Object*) { events += "relocated "; };

    owner = nullptr;
    EXPECT_EQ(events, "self repointed relocated destroyed ");
    EXPECT_EQ(repointed.lock(), other) << "the new target survives the report of the old one's death";
    // The callback stays for the next target.
    EXPECT_TRUE(repointed.m_onDeleted);
}

/// While both run, each callback ends an observer of the object that the other thread releases.
TEST(QvWeakPtr, CallbacksOnTwoThreadsMayEndObserversOfEachOthersObject)
{
    QvSmartPtr<Object> owners[] = {new Object, new Object};
    // Row n is used by callback n, and column m observes object m. Only the entries on the
    // diagonal get a callback.
    QvWeakPtr<Object> observers[][2] = {{owners[0], owners[1]}, {owners[0], owners[1]}};
    std::latch bothInside(2);
    for (int const number : {0, 1}) {
        observers[number][number].m_onDeleted = [&, number](Object*) {
            // Holds both threads inside their callbacks, so that each then ends an observer of an
            // object that is dying on the other thread. If callbacks ran under a lock which that
            // needs, the two would wait for each other forever.
            bothInside.arrive_and_wait();
            observers[number][1 - number] = nullptr;
        };
    }
    std::thread thread([&] { owners[1] = nullptr; });
    owners[0] = nullptr;
    thread.join();
}

// Whoever destroys or moves a weak pointer may afterwards free what its callback uses. Both must
// therefore wait until a callback running on another thread has returned.
TEST(QvWeakPtr, NoOtherThreadIsInTheCallbackOfAPointerThatHasGoneOrMoved)
{
    for (bool const moves : {false, true}) {
        QvSmartPtr<Object> owner(new Object);
        std::optional<QvWeakPtr<Object>> observer(owner);
        EndDuringCall end([&] {
            if (moves) {
                QvWeakPtr<Object> const moved = std::move(*observer);
            } else {
                observer.reset();
            }
        });
        // The callback triggers the end of the very observer it belongs to, and hasWaited() tells
        // whether that end was held up.
        observer->m_onDeleted = [&](Object*) { end(); };
        owner = nullptr;
        EXPECT_TRUE(end.hasWaited());
    }
}

/// Threads that observe the same objects lock, copy, move and drop their pointers while the owners let go of them.
TEST(QvWeakPtr, AnswersALiveObjectOrNullWhileOtherThreadsReleaseIt)
{
    // Two of the six threads own the objects, the other four only watch.
    constexpr int kThreads = 6;
    constexpr int kRounds = 60; // Few: on a busy machine the threads wait long for each other.
    constexpr int kObjects = 50;

    struct Shared : Qv::QvRefCount
    {
        explicit Shared(std::atomic<int>& living)
            : living(living)
        {
            ++living;
        }

        ~Shared() override
        {
            // Marks the object as dead, so that a pointer locked too late is likely to be caught
            // by its value.
            value = -1;
            --living;
        }

        std::atomic<int>& living;
        int value = 42;
    };

    struct Pointers
    {
        QvSmartPtr<Shared> owner;
        QvWeakPtr<Shared> observer;
    };

    std::atomic<int> living{0};
    std::atomic<int> deadOnes{0};
    std::atomic<int> callbacks{0};
    std::vector<std::vector<Pointers>> threadPointers(kThreads);

    // Serves as the completion step of the barrier, which requires it to be noexcept. It runs
    // while the threads are held there, so it can change their pointers without a lock.
    auto const prepareRound = [&]() noexcept {
        for (auto& pointers : threadPointers) {
            pointers.resize(kObjects);
        }
        for (int number = 0; number < kObjects; ++number) {
            // Keeps the object alive until the pointers are handed out, and then leaves it to the
            // two owners.
            QvSmartPtr<Shared> const object(new Shared(living));
            for (int index = 0; index < kThreads; ++index) {
                Pointers& pointers = threadPointers[index][number];
                // Two threads own the object; the others only observe it.
                pointers.owner = index < 2 ? object.get() : nullptr;
                pointers.observer = object;
                pointers.observer.m_onDeleted = [&](Shared*) { ++callbacks; };
            }
        }
    };
    // Sets up the first round; the barrier prepares the following ones.
    prepareRound();
    std::barrier start(kThreads);
    std::barrier end(kThreads, prepareRound);

    auto const look = [&](QvWeakPtr<Shared> const& observer) {
        if (QvSmartPtr<Shared> const object = observer.lock()) {
            // As long as the lock holds, the object must be intact and its observer must still
            // call it valid.
            deadOnes += object->value != 42 || !observer.valid();
        }
    };
    std::vector<std::thread> threads;
    for (auto& ownPointers : threadPointers) {
        threads.emplace_back([&] {
            for (int round = 0; round < kRounds; ++round) {
                start.arrive_and_wait();
                for (Pointers& pointers : ownPointers) {
                    // Most look on until the last release, so that it happens before their eyes.
                    for (int looks = 1; looks <= 20 && pointers.observer.valid(); ++looks) {
                        look(pointers.observer);
                        // The copy carries no callback and so doesn't disturb the count of
                        // callbacks.
                        look(QvWeakPtr<Shared>(pointers.observer));
                        // An owner's own reference keeps its observer valid up to this point, so
                        // both owners do reach their third look and release the object.
                        if (looks == 3) {
                            pointers.owner = nullptr;
                        }
                    }
                }
                end.arrive_and_wait();
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(deadOnes, 0);
    // The barrier also prepares a round after the last one, which leaves 50 objects with their
    // owners.
    EXPECT_EQ(living, kObjects) << "only the objects of the round that was not run";
    // 6 threads * 60 rounds * 50 objects = 18000 reports. One lost or repeated would change the
    // number.
    EXPECT_EQ(callbacks, kThreads * kRounds * kObjects);
}

} // namespace
