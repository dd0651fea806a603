#include "Qv/SharedListeners.h"

#include <gtest/gtest.h>

#include <barrier>
#include <thread>

/// Each takes out the one that the other thread is calling, or both take out the one that both call.
TEST(SharedListenersTest, TwoThreadsThatRemoveFromInsideTheirCallsDoNotWaitForEachOther)
{
    struct Listener
    {
    };

    for (bool const isShared : {true, false}) {
        Qv::SharedListeners<Listener> listeners;
        Listener first;
        Listener second;
        listeners.add(&first);
        listeners.add(&second);
        std::barrier bothInside(2);
        auto const removeInside = [&](Listener& called, Listener& removed) {
            listeners.call(&called, [&](Listener*) {
                bothInside.arrive_and_wait();
                listeners.remove(&removed);
            });
        };
        std::thread other([&] { removeInside(first, isShared ? first : second); });
        removeInside(isShared ? first : second, first);
        other.join();
        EXPECT_EQ(listeners.getAll().size(), isShared ? 1u : 0u);
    }
}
