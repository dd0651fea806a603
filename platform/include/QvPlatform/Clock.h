#pragma once

#include <cstdint>

namespace QvPlatform {

/// The clock that all timers read: nanoseconds since the process first asked, never going back. Any thread may ask.
class Clock
{
public:
    static std::int64_t now();

    /// Puts the calling thread to sleep. A stopped clock moves on by that time instead, at once.
    static void sleep(std::int64_t nanoseconds);
};

/// Stops the clock while it lives, for tests: time passes only by advance() and by sleeping, which takes no time. One
/// at a time.
class ManualClock
{
public:
    ManualClock();
    ~ManualClock();
    ManualClock(ManualClock const&) = delete;
    ManualClock& operator=(ManualClock const&) = delete;

    void advance(double seconds);
};

} // namespace QvPlatform
