/*
 * Collects how far the time between successive frames strays from the wanted period, and prints
 * the average and the largest deviation. onFrame has to be called once for each frame, and print
 * after the last one.
 */
#pragma once

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>

/// How well the frames keep to their pace.
class Pace
{
public:
    explicit Pace(double framesPerSecond)
        : m_period(1 / framesPerSecond)
    {
    }

    void onFrame()
    {
        auto const now = Clock::now();
        // The first frame has no predecessor to compare with and just marks the start.
        if (m_frames++ > 0) {
            // Early and late frames both count: at 50 frames a second, gaps of 17 ms and 23 ms are
            // each 3 ms off.
            double const deviation = std::abs(seconds(now - m_last) - m_period);
            m_largest = std::max(m_largest, deviation);
            m_sum += deviation;
        } else {
            m_first = now;
        }
        m_last = now;
    }

    void print() const
    {
        // Frames enclose one period fewer than their number; with none or one there is nothing to
        // divide by.
        int const periods = m_frames - 1;
        if (periods < 1) {
            return;
        }
        std::printf("\n%d frames in %.3f s: %.3f a second\n", periods, seconds(m_last - m_first),
            periods / seconds(m_last - m_first));
        std::printf(
            "A frame was %.3f ms off its time on average, %.3f ms at most\n", 1000 * m_sum / periods, 1000 * m_largest);
    }

private:
    using Clock = std::chrono::steady_clock;

    static double seconds(Clock::duration duration) { return std::chrono::duration<double>(duration).count(); }

    double const m_period;
    Clock::time_point m_first;
    Clock::time_point m_last;
    int m_frames = 0;
    double m_sum = 0;
    double m_largest = 0;
};
