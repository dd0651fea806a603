/*
 * Offers a mutex and a condition that remembers its signal, both through pointers that the caller
 * creates and destroys. A signal sets a flag, and one wait takes it back. So a signal sent before
 * the wait is not lost, but several sent before it count as one.
 */
#include "QvPlatform/QvConditionVariable.h"

#include <condition_variable>
#include <mutex>

namespace Qv {

struct QvMutexData
{
    std::mutex mutex;
};

struct QvConditionVariableData
{
    std::mutex mutex;
    std::condition_variable changed;
    bool signalled = false;
};

QvMutex QvMutexCreate()
{
    return new QvMutexData;
}

void QvMutexLock(QvMutex mutex)
{
    mutex->mutex.lock();
}

void QvMutexUnlock(QvMutex mutex)
{
    mutex->mutex.unlock();
}

void QvMutexDestroy(QvMutex mutex)
{
    delete mutex;
}

QvConditionVariable QvConditionVariableCreate()
{
    return new QvConditionVariableData;
}

void QvConditionVariableWait(QvConditionVariable condition, QvMutex mutex)
{
    // The caller must hold this mutex. A signal that arrives between this line and the wait is
    // kept by the flag.
    mutex->mutex.unlock();
    {
        std::unique_lock lock(condition->mutex);
        // The flag is tested again after each wake-up, as a thread may also wake without a signal.
        condition->changed.wait(lock, [condition] { return condition->signalled; });
        condition->signalled = false;
    }
    // Locked only after the condition's own lock is released; otherwise a signalling thread that
    // holds this mutex could block both.
    mutex->mutex.lock();
}

void QvConditionVariableSignal(QvConditionVariable condition)
{
    // Notified under the lock: the waiter may destroy the condition as soon as it has seen the signal.
    std::lock_guard const lock(condition->mutex);
    condition->signalled = true;
    condition->changed.notify_one();
}

void QvConditionVariableDestroy(QvConditionVariable condition)
{
    delete condition;
}

} // namespace Qv
