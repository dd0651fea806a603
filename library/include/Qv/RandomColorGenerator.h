#pragma once

#include "Qv/QvColor.h"

#include <random>

namespace QvSim {

/// Draws opaque colours within bounds for each channel (0 to 255). Every new generator draws the same sequence.
/// One generator serves one thread.
class RandomColorGenerator
{
public:
    /// Minima are raised to 0, maxima lowered to 255; a maximum below its minimum becomes the minimum.
    void setRandomColorBoundaries(int redMin, int redMax, int greenMin, int greenMax, int blueMin, int blueMax);

    Qv::QvColor generateRandomColor();

private:
    struct Bounds
    {
        int minimum = 0;
        int maximum = 255;
    };

    static Bounds _validBounds(int minimum, int maximum);
    float _drawChannel(Bounds const& bounds);

    std::minstd_rand0 m_generator{1};
    Bounds m_red;
    Bounds m_green;
    Bounds m_blue;
};

} // namespace QvSim
