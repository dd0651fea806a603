#include "QvPlatform/Mutex.h"

#include <cerrno>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace QvPlatform {
namespace {

void callFutex(std::atomic<std::uint32_t>& word, int operation, std::uint32_t value)
{
    // Callers may lock between a failed system call and the look at its error.
    int const error = errno;
    syscall(SYS_futex, &word, operation, value, nullptr, nullptr, 0);
    errno = error;
}

} // namespace

void Mutex::waitAndLock() noexcept
{
    // A thread that has slept cannot know whether others still sleep. So it marks the mutex as awaited, which costs one
    // needless wake-up at most.
    while (m_state.exchange(kAwaited, std::memory_order_acquire) != kFree) {
        callFutex(m_state, FUTEX_WAIT_PRIVATE, kAwaited);
    }
}

void Mutex::wakeOne() noexcept
{
    // Another thread may have locked, unlocked and destroyed the mutex by now. Only its address is used here: at worst
    // a thread that waits for another mutex at this address wakes early, and goes on waiting.
    callFutex(m_state, FUTEX_WAKE_PRIVATE, 1);
}

} // namespace QvPlatform
