#pragma once

#include "QvPlatform/Mutex.h"

#include <utility>

namespace Qv {

/// Holds a mutex while foreign code is called. The mutex is unlocked while its thread waits for a call that another
/// thread makes (see CallsUnderWay), because that call may need the mutex.
class YieldingLock
{
public:
    explicit YieldingLock(QvPlatform::Mutex& mutex)
        : m_mutex(mutex)
        , m_outer(s_innermost)
    {
        m_mutex.lock();
        s_innermost = this;
    }

    YieldingLock(YieldingLock const&) = delete;
    YieldingLock& operator=(YieldingLock const&) = delete;

    ~YieldingLock()
    {
        s_innermost = m_outer;
        m_mutex.unlock();
    }

    /// Unlocks all yielding locks of this thread while the Pause exists.
    class Pause
    {
    public:
        Pause() { unlockFrom(s_innermost); }

        Pause(Pause const&) = delete;
        Pause& operator=(Pause const&) = delete;

        ~Pause() { lockUpTo(s_innermost); }
    };

private:
    static void unlockFrom(YieldingLock const* innermost)
    {
        for (auto const* lock = innermost; lock; lock = lock->m_outer) {
            lock->m_mutex.unlock();
        }
    }

    /// In the order in which they were locked first.
    static void lockUpTo(YieldingLock const* innermost)
    {
        if (innermost) {
            lockUpTo(innermost->m_outer);
            innermost->m_mutex.lock();
        }
    }

    static inline constinit thread_local YieldingLock* s_innermost = nullptr;

    QvPlatform::Mutex& m_mutex;
    YieldingLock* const m_outer;
};

} // namespace Qv
