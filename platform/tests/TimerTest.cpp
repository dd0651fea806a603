/*
 * Tests the clock, the sleeps and the timers that read it. Apart from the first test, which uses
 * the real clock, each test holds a ManualClock, under which time moves only by advance() or by a
 * sleep, so that exact times can be expected.
 */
#include "QvPlatform/Timer.h"

#include "QvPlatform/Clock.h"
#include "QvPlatform/QvThread.h"
#include "QvPlatform/QvTimer.h"

#include <gtest/gtest.h>

TEST(Clock, RunsAndNeverGoesBack)
{
    double const before = Qv::QvTimer::now();
    Qv::QvThreadMicroSleep(2000);
    EXPECT_GE(Qv::QvTimer::now() - before, 0.002);
}

TEST(Clock, AStoppedClockSleepsInNoTime)
{
    QvPlatform::ManualClock const clock;
    Qv::QvTimer const timer;
    // Sleeping moves the stopped clock instead of waiting: 3,600,000 ms and 500,000 µs make 3600 s
    // and 0.5 s.
    Qv::QvThreadSleep(3'600'000);
    Qv::QvThreadMicroSleep(500'000);
    EXPECT_DOUBLE_EQ(timer.getTime(), 3600.5);
}

TEST(Timer, MeasuresWhileRunning)
{
    QvPlatform::ManualClock clock;
    QvSim::Timer::Timer timer;
    clock.advance(1.0);
    EXPECT_FALSE(timer.isRunning());
    EXPECT_DOUBLE_EQ(timer.elapsed(), 0.0);
    timer.start();
    clock.advance(2.0);
    // Starting a running timer changes nothing; a restart here would give 0 instead of 2.
    timer.start();
    EXPECT_TRUE(timer.isRunning());
    EXPECT_DOUBLE_EQ(timer.elapsed(), 2.0);
    timer.stop();
    clock.advance(4.0);
    EXPECT_DOUBLE_EQ(timer.elapsed(), 2.0);
    timer.start();
    clock.advance(8.0);
    // The stretches while running add up, 2 + 8; the 4 seconds while stopped do not count.
    EXPECT_DOUBLE_EQ(timer.elapsed(), 10.0);
    // Resetting clears the time but leaves the timer running.
    timer.reset();
    EXPECT_TRUE(timer.isRunning());
    clock.advance(0.5);
    EXPECT_DOUBLE_EQ(timer.elapsed(), 0.5);
}

TEST(Timer, StampsAndProcessTimersReadTheSameClock)
{
    QvPlatform::ManualClock clock;
    // A stamp takes the time of its construction, so the place of these declarations around
    // advance() matters.
    QvSim::Timer::Time earlier;
    Qv::QvTimer const timer;
    double const start = Qv::QvTimer::now();
    clock.advance(60.0);
    QvSim::Timer::Time const later;
    EXPECT_DOUBLE_EQ(later - earlier, 60.0);
    EXPECT_DOUBLE_EQ(earlier - later, -60.0);
    EXPECT_LT(earlier, later);
    earlier += 60.0;
    EXPECT_EQ(earlier, later);
    EXPECT_DOUBLE_EQ(timer.getTime(), 60.0);
    EXPECT_NEAR(Qv::QvTimer::now() - start, 60.0, 1e-6); // both are rounded, the more the longer the process runs
}
