#pragma once

#include "QvPlatform/LockReport.h"

#include <atomic>
#include <cstdint>

namespace QvPlatform {

/// A mutex that its owner thread may lock again; it is free after as many unlocks as locks.
///
/// Every field, named object and counted object carries some: it is small, needs no heap, and costs one atomic step for
/// each lock and unlock while no other thread wants it. Waiting threads sleep.
class Mutex
{
public:
    constexpr Mutex() noexcept = default;
    Mutex(Mutex const&) = delete;
    Mutex& operator=(Mutex const&) = delete;

#ifdef __SANITIZE_THREAD__
    ~Mutex()
    {
        LockReport::atEnd(this);
    }
#endif

    void lock() noexcept
    {
        void const* const self = __builtin_thread_pointer();
        // Only this thread ever writes its own mark here: a relaxed read is enough.
        if (m_owner.load(std::memory_order_relaxed) == self) {
            ++m_repeats;
            return;
        }
        LockReport::beforeLock(this);
        std::uint32_t state = kFree;
        if (!m_state.compare_exchange_strong(state, kLocked, std::memory_order_acquire, std::memory_order_relaxed))
            [[unlikely]] {
            waitAndLock();
        }
        m_owner.store(self, std::memory_order_relaxed);
        LockReport::afterLock(this);
    }

    void unlock() noexcept
    {
        if (m_repeats != 0) {
            --m_repeats;
            return;
        }
        LockReport::beforeUnlock(this);
        m_owner.store(nullptr, std::memory_order_relaxed);
        if (m_state.exchange(kFree, std::memory_order_release) == kAwaited) [[unlikely]] {
            wakeOne();
        }
        LockReport::afterUnlock(this);
    }

private:
    enum State : std::uint32_t
    {
        kFree,
        kLocked,
        /// Locked, and other threads may be sleeping until it is free.
        kAwaited
    };

    void waitAndLock() noexcept;
    void wakeOne() noexcept;

    std::atomic<std::uint32_t> m_state{kFree};
    std::uint32_t m_repeats = 0;
    std::atomic<void const*> m_owner{nullptr};
};

} // namespace QvPlatform
