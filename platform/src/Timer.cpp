/*
 * Measures time by a clock that counts whole nanoseconds, and takes and gives spans in seconds. A
 * timer adds up the spans between start() and stop(), and elapsed() includes the one still
 * running.
 */
#include "QvPlatform/Timer.h"

#include "QvPlatform/Clock.h"

namespace QvSim::Timer {

Time::Time()
    : m_nanoseconds(QvPlatform::Clock::now())
{
}

Time& Time::operator+=(double seconds)
{
    m_nanoseconds += static_cast<std::int64_t>(seconds * 1e9);
    return *this;
}

double Time::operator-(Time const& earlier) const
{
    return static_cast<double>(m_nanoseconds - earlier.m_nanoseconds) * 1e-9;
}

double getTimerResolution()
{
    return 1e-4;
}

void Timer::start()
{
    if (!m_running) {
        m_start = QvPlatform::Clock::now();
        m_running = true;
    }
}

void Timer::stop()
{
    if (m_running) {
        m_measured += QvPlatform::Clock::now() - m_start;
        m_running = false;
    }
}

void Timer::reset()
{
    m_measured = 0;
    // A running timer goes on from here; for a stopped one start() sets this anew.
    m_start = QvPlatform::Clock::now();
}

double Timer::elapsed() const
{
    std::int64_t const sinceStart = m_running ? QvPlatform::Clock::now() - m_start : 0;
    return static_cast<double>(m_measured + sinceStart) * 1e-9;
}

} // namespace QvSim::Timer
