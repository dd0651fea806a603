#pragma once

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

/// Tells the thread sanitizer of mutexes that are not the system's. It then reports threads that lock two such mutexes
/// in opposite orders, also when these threads never wait for each other. In other builds these functions do nothing.
///
/// Locks that the owner thread repeats are not reported.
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

/// A later mutex at the same address is a different one.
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
