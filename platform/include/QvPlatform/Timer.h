#pragma once

#include <compare>
#include <cstdint>

namespace QvSim::Timer {

/// A point in time; a new one is the present. The difference of two is a double in seconds.
class Time
{
public:
    Time();

    /// Moves the point by that many seconds.
    Time& operator+=(double seconds);

    double operator-(Time const& earlier) const;
    auto operator<=>(Time const&) const = default;

private:
    std::int64_t m_nanoseconds;
};

/// How late a sleeping thread may wake up, in seconds. To meet a moment exactly, sleep until this long before it and
/// watch the clock for the rest.
double getTimerResolution();

/// A stopwatch: stopped and at zero when new. A plain value that belongs to one thread.
class Timer
{
public:
    /// Goes on from the time measured so far; a running one is left alone.
    void start();
    void stop();

    bool isRunning() const { return m_running; }

    /// Back to zero. A running one goes on from there.
    void reset();

    /// The time measured while running, in seconds.
    double elapsed() const;

private:
    std::int64_t m_start = 0;
    std::int64_t m_measured = 0;
    bool m_running = false;
};

} // namespace QvSim::Timer
