#include "QvPlatform/Mutex.h"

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
