#include "QvPlatform/QvTimer.h"

#include "QvPlatform/Clock.h"

namespace Qv {

QvTimer::QvTimer()
    : mStart(QvPlatform::Clock::now())
{
}

double QvTimer::now()
{
    return static_cast<double>(QvPlatform::Clock::now()) * 1e-9;
}

double QvTimer::getTime() const
{
    return static_cast<double>(QvPlatform::Clock::now() - mStart) * 1e-9;
}

} // namespace Qv
