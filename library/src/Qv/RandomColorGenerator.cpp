/*
 * Draws random colours channel by channel within integer bounds and divides each channel by 255 to
 * get a float.
 */
#include "Qv/RandomColorGenerator.h"

#include <algorithm>

namespace QvSim {

void RandomColorGenerator::setRandomColorBoundaries(
    int redMin, int redMax, int greenMin, int greenMax, int blueMin, int blueMax)
{
    m_red = _validBounds(redMin, redMax);
    m_green = _validBounds(greenMin, greenMax);
    m_blue = _validBounds(blueMin, blueMax);
}

Qv::QvColor RandomColorGenerator::generateRandomColor()
{
    // Each draw advances the generator, so the order of the channels is part of the result.
    float const red = _drawChannel(m_red);
    float const green = _drawChannel(m_green);
    float const blue = _drawChannel(m_blue);
    return {red, green, blue};
}

RandomColorGenerator::Bounds RandomColorGenerator::_validBounds(int minimum, int maximum)
{
    int const lowest = std::max(minimum, 0);
    // A maximum below the minimum is raised to it, (200, 100) becoming {200, 200}, so count in
    // _drawChannel() is at least 1.
    return {lowest, std::max(std::min(maximum, 255), lowest)};
}

// Written out, where std::uniform_int_distribution would do: its rule may differ from one standard library to the next,
// and the colours must not.
float RandomColorGenerator::_drawChannel(Bounds const& bounds)
{
    constexpr auto kRange = std::minstd_rand0::max() - std::minstd_rand0::min();
    auto const count = static_cast<std::minstd_rand0::result_type>(bounds.maximum - bounds.minimum + 1);
    auto const drawsPerValue = kRange / count;

    auto draw = m_generator() - std::minstd_rand0::min();
    // Draws past the last full share are repeated, so that no value is favoured. For bounds 0 to
    // 255, drawsPerValue is 8388607 and draws from 2147483392 on are dropped.
    while (draw >= count * drawsPerValue) {
        draw = m_generator() - std::minstd_rand0::min();
    }
    return static_cast<float>(bounds.minimum + static_cast<int>(draw / drawsPerValue)) / 255.0f;
}

} // namespace QvSim
