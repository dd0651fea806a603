/*
 * Converts the clock's nanoseconds to seconds, either as they are or as the time since the timer
 * was constructed.
 */
#include "QvPlatform/QvTimer.h"

#include "QvPlatform/Clock.h"

namespace Qv {

QvTimer::QvTimer()
    : m_start(QvPlatform::Clock::now())
{
}

double QvTimer::now()
{
    return static_cast<double>(QvPlatform::Clock::now()) * 1e-9;
}

double QvTimer::getTime() const
{
    return static_cast<double>(QvPlatform::Clock::now() - m_start) * 1e-9;
}

} // namespace Qv
