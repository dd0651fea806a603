#include "Qv/SharedListeners.h"

#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <chrono>
#include <latch>
#include <thread>

/// Each takes out the one that the other thread is calling: the same one, another one of the list, and one of another
/// list.
TEST(SharedListenersTest, TwoThreadsThatRemoveFromInsideTheirCallsDoNotWaitForEachOther)
{
    struct Listener
    {
    };
    struct Place
    {
        int list;
        int listener;
    };

    for (Place const place : {Place{0, 0}, Place{0, 1}, Place{1, 1}}) {
        Qv::SharedListeners<Listener> lists[2];
        Listener listeners[2];
        lists[0].add(&listeners[0]);
        lists[place.list].add(&listeners[place.listener]);
        std::barrier bothInside(2);
        auto const removeInside = [&](Place called, Place removed) {
            lists[called.list].call(&listeners[called.listener], [&](Listener*) {
                bothInside.arrive_and_wait();
                lists[removed.list].remove(&listeners[removed.listener]);
            });
        };
        std::thread other([&] { removeInside({0, 0}, place); });
        removeInside(place, {0, 0});
        other.join();
        EXPECT_TRUE(lists[0].getAll().empty() && lists[1].getAll().empty());
    }
}

/// Two threads are in calls to the removed listener. One of them waits for the thread that removes, the other does not.
TEST(SharedListenersTest, RemovingWaitsForEachCallThatDoesNotWaitForIt)
{
    struct Listener
    {
    };
    Qv::SharedListeners<Listener> list;
    Listener removed;
    Listener own;
    list.add(&removed);
    list.add(&own);
    std::latch allInside(3);
    std::atomic<bool> hasLeft = false;
    auto const waitForCount = [&](std::size_t count) {
        while (list.getAll().size() > count) {
            std::this_thread::yield();
        }
    };
    std::thread waiting([&] {
        list.call(&removed, [&](Listener*) {
            allInside.arrive_and_wait();
            list.remove(&own);
        });
    });
    std::thread busy([&] {
        list.call(&removed, [&](Listener*) {
            allInside.arrive_and_wait();
            waitForCount(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            hasLeft = true;
        });
    });
    list.call(&own, [&](Listener*) {
        allInside.arrive_and_wait();
        waitForCount(1);
        list.remove(&removed);
        EXPECT_TRUE(hasLeft);
    });
    waiting.join();
    busy.join();
}
