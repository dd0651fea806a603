/*
 * Tests the thread functions with real threads: numbers that tell threads apart, a mutex that its
 * owner may lock repeatedly, and a condition variable that keeps a signal until a wait takes it.
 */
#include "QvPlatform/QvThread.h"

#include "QvPlatform/QvConditionVariable.h"
#include "QvPlatform/QvThreadMutex.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

TEST(QvThread, IdsDifferAmongThreadsAndStay)
{
    std::uint64_t const own = Qv::QvThreadGetID();
    std::uint64_t other = 0;
    std::thread([&other] { other = Qv::QvThreadGetID(); }).join();
    EXPECT_NE(own, 0u);
    EXPECT_NE(other, 0u);
    EXPECT_NE(own, other);
    EXPECT_EQ(own, Qv::QvThreadGetID());
}

TEST(QvThreadMutex, IsFreeForOthersAfterAsManyUnlocksAsLocks)
{
    Qv::QvThreadMutex const mutex = Qv::QvThreadMutexCreate();
    std::atomic<bool> entered = false;
    Qv::QvThreadMutexLock(mutex);
    Qv::QvThreadMutexLock(mutex);
    std::thread other([&] {
        Qv::QvThreadMutexLock(mutex);
        entered = true;
        Qv::QvThreadMutexUnlock(mutex);
    });
    // One of two locks is still held, so the other thread must stay outside until the second
    // unlock.
    Qv::QvThreadMutexUnlock(mutex);
    // Gives the other thread 20 ms to enter wrongly. If it starts later than that, the check still
    // passes, so a slow machine cannot make the test fail.
    Qv::QvThreadSleep(20);
    EXPECT_FALSE(entered);
    Qv::QvThreadMutexUnlock(mutex);
    other.join();
    EXPECT_TRUE(entered);
    Qv::QvThreadMutexDestroy(mutex);
}

/// Hangs when a signal is lost.
TEST(QvConditionVariable, RemembersASignalUntilOneWaitHasPassed)
{
    Qv::QvMutex const mutex = Qv::QvMutexCreate();
    Qv::QvConditionVariable const condition = Qv::QvConditionVariableCreate();
    Qv::QvMutexLock(mutex);
    // No one waits yet; the wait below returns only because the signal is kept.
    Qv::QvConditionVariableSignal(condition);
    Qv::QvConditionVariableWait(condition, mutex);

    std::atomic<bool> signalled = false;
    std::thread other([&] {
        Qv::QvMutexLock(mutex); // free only once the wait below has begun
        signalled = true;
        Qv::QvMutexUnlock(mutex);
        Qv::QvConditionVariableSignal(condition);
    });
    // The first wait has used up the kept signal, so this one must block and release the mutex. If
    // it returned at once, the other thread could not have entered and signalled would still be
    // false.
    Qv::QvConditionVariableWait(condition, mutex);
    EXPECT_TRUE(signalled);
    Qv::QvMutexUnlock(mutex);
    other.join();
    Qv::QvConditionVariableDestroy(condition);
    Qv::QvMutexDestroy(mutex);
}
