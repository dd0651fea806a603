#pragma once

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

/// What the thread sanitizer hears of a mutex that is not one of the system's. It then reports threads that lock two of
/// them in opposite orders, also when these threads never wait for each other. Other builds contain nothing of it.
///
/// A lock that its owner repeats is not told.
namespace QvPlatform::LockReport {

#ifdef __SANITIZE_THREAD__
inline void beforeLock(void* mutex) noexcept
{
    __tsan_mutex_pre_lock(mutex, 0);
}

inline void afterLock(void* mutex) noexcept
{
    __tsan_mutex_post_lock(mutex, 0, 0);
}

inline void beforeUnlock(void* mutex) noexcept
{
    __tsan_mutex_pre_unlock(mutex, 0);
}

inline void afterUnlock(void* mutex) noexcept
{
    __tsan_mutex_post_unlock(mutex, 0);
}

/// The next mutex at this address is another one.
inline void atEnd(void* mutex) noexcept
{
    __tsan_mutex_destroy(mutex, 0);
}
#else
constexpr void beforeLock(void*) noexcept {}

constexpr void afterLock(void*) noexcept {}

constexpr void beforeUnlock(void*) noexcept {}

constexpr void afterUnlock(void*) noexcept {}
#endif

} // namespace QvPlatform::LockReport
