#pragma once

#include <cstdint>

namespace QvPlatform {

/// The clock that all timers read: nanoseconds since the process first asked, never going back. Any thread may ask.
class Clock
{
public:
    static std::int64_t now();
};

/// Stops the clock while it lives, for tests: time passes only by advance(). One at a time.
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
