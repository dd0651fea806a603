#include "QvPlatform/Mutex.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <mutex>
#include <thread>
#include <vector>

/// Threads that repeat their locks keep each other out, and none of them sleeps on when the mutex is free.
TEST(Mutex, KeepsThreadsApartWhileTheyCompete)
{
    constexpr int kThreads = 4;
    constexpr int kRounds = 20000;
    QvPlatform::Mutex mutex;
    int entries = 0;
    std::vector<std::thread> threads;
    for (int index = 0; index < kThreads; ++index) {
        threads.emplace_back([&] {
            for (int round = 0; round < kRounds; ++round) {
                std::lock_guard const outer(mutex);
                int const before = entries;
                {
                    std::lock_guard const inner(mutex);
                }
                if (round % 256 == 0) {
                    std::this_thread::yield(); // the others fall asleep meanwhile
                }
                entries = before + 1;
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(entries, kThreads * kRounds);
}

#ifdef __SANITIZE_THREAD__
/// The threads never meet, so that nothing hangs: the sanitizer finds the danger all the same, and ends the program
/// with its own exit code.
TEST(Mutex, TellsTheThreadSanitizerOfLocksInOppositeOrders)
{
    auto const lockBothWays = [] {
        QvPlatform::Mutex first;
        QvPlatform::Mutex second;
        std::thread([&] {
            std::lock_guard const outer(first);
            std::lock_guard const inner(second);
        }).join();
        std::lock_guard const outer(second);
        std::lock_guard const inner(first);
    };
    EXPECT_EXIT(
        {
            lockBothWays();
            std::exit(0);
        },
        testing::ExitedWithCode(66), "lock-order-inversion");
}
#endif
