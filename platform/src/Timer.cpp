#include "QvPlatform/Timer.h"

#include "QvPlatform/Clock.h"

namespace QvSim::Timer {

Time::Time()
    : mNanoseconds(QvPlatform::Clock::now())
{
}

Time& Time::operator+=(double seconds)
{
    mNanoseconds += static_cast<std::int64_t>(seconds * 1e9);
    return *this;
}

double Time::operator-(Time const& earlier) const
{
    return static_cast<double>(mNanoseconds - earlier.mNanoseconds) * 1e-9;
}

double getTimerResolution()
{
    return 1e-4;
}

void Timer::start()
{
    if (!mRunning) {
        mStart = QvPlatform::Clock::now();
        mRunning = true;
    }
}

void Timer::stop()
{
    if (mRunning) {
        mMeasured += QvPlatform::Clock::now() - mStart;
        mRunning = false;
    }
}

void Timer::reset()
{
    mMeasured = 0;
    mStart = QvPlatform::Clock::now();
}

double Timer::elapsed() const
{
    std::int64_t const sinceStart = mRunning ? QvPlatform::Clock::now() - mStart : 0;
    return static_cast<double>(mMeasured + sinceStart) * 1e-9;
}

} // namespace QvSim::Timer
