#include "Qv/SharedListeners.h"

#include <gtest/gtest.h>

#include <barrier>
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
