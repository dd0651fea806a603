/*
 * Gives the time in nanoseconds since it was first asked for, from the steady clock or, while a
 * ManualClock exists, from one shared atomic that sleep() and advance() move forward.
 */
#include "QvPlatform/Clock.h"

#include <atomic>
#include <chrono>
#include <thread>

namespace QvPlatform {
namespace {

// The running time is never negative, so a clock stopped at Clock::now() cannot hold this mark by
// accident.
constexpr std::int64_t kRuns = -1;

/// The time at which a test has stopped the clock.
constinit std::atomic<std::int64_t> sStoppedAt{kRuns};

std::int64_t systemTime()
{
    auto const time = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::nanoseconds>(time).count();
}

} // namespace

std::int64_t Clock::now()
{
    static std::int64_t const start = systemTime();
    std::int64_t const stoppedAt = sStoppedAt.load(std::memory_order_relaxed);
    return stoppedAt == kRuns ? systemTime() - start : stoppedAt;
}

void Clock::sleep(std::int64_t nanoseconds)
{
    std::int64_t stoppedAt = sStoppedAt.load();
    while (stoppedAt != kRuns) {
        // A failed exchange reloads stoppedAt: steps of other threads add up, and a clock that
        // runs again meanwhile leads to the real sleep below.
        if (sStoppedAt.compare_exchange_weak(stoppedAt, stoppedAt + nanoseconds)) {
            return;
        }
    }
    std::this_thread::sleep_for(std::chrono::nanoseconds(nanoseconds));
}

ManualClock::ManualClock()
{
    sStoppedAt = Clock::now();
}

ManualClock::~ManualClock()
{
    sStoppedAt = kRuns;
}

void ManualClock::advance(double seconds)
{
    sStoppedAt += static_cast<std::int64_t>(seconds * 1e9);
}

} // namespace QvPlatform
