/*
 * Defines the ready-made colours and makes new ones, either from hue, saturation and value or at
 * random. The conversion depends on its arguments alone. The random maker draws on the
 * process-wide state of std::rand, so its colours follow the seed set with std::srand.
 */
#include "Qv/QvColor.h"

#include <cmath>
#include <cstdlib>

namespace Qv {

// Constant initialisation: the static initialisers of other files may use them.
constinit QvColor const QvColor::WHITE{1.0f, 1.0f, 1.0f};
constinit QvColor const QvColor::BLACK{0.0f, 0.0f, 0.0f};
constinit QvColor const QvColor::RED{1.0f, 0.0f, 0.0f};
constinit QvColor const QvColor::GREEN{0.0f, 1.0f, 0.0f};
constinit QvColor const QvColor::BLUE{0.0f, 0.0f, 1.0f};
constinit QvColor const QvColor::CYAN{0.0f, 1.0f, 1.0f};
constinit QvColor const QvColor::MAGENTA{1.0f, 0.0f, 1.0f};
constinit QvColor const QvColor::YELLOW{1.0f, 1.0f, 0.0f};
constinit QvColor const QvColor::LIGHTGREY{0.9f, 0.9f, 0.9f};
constinit QvColor const QvColor::NONE{0.0f, 0.0f, 0.0f, 0.0f};

// Hue is in degrees and nothing is clamped. In each 60-degree sector one channel stays at value,
// one at low, and the third moves between them. Hue 90 with saturation 1 and value 1 gives
// position 1.5, sector 1 and fraction 0.5, so falling is 0.5 and the colour 0.5, 1, 0.
QvColor QvColor::HSVtoRGB(float hue, float saturation, float value)
{
    if (saturation == 0.0f) {
        return {value, value, value};
    }

    float const position = hue / 60.0f;
    float const sector = std::floor(position);
    float const fraction = position - sector;
    float const low = (1.0f - saturation) * value;
    float const falling = (1.0f - saturation * fraction) * value;
    float const rising = (1.0f - (1.0f - fraction) * saturation) * value;

    // The sector stays a float: a hue too large for an integer, or none at all, belongs to the last case too.
    if (sector == 0.0f) {
        return {value, rising, low};
    }
    if (sector == 1.0f) {
        return {falling, value, low};
    }
    if (sector == 2.0f) {
        return {low, value, rising};
    }
    if (sector == 3.0f) {
        return {low, falling, value};
    }
    if (sector == 4.0f) {
        return {rising, low, value};
    }
    return {value, low, falling};
}

QvColor QvColor::generateRandomColor(double alpha)
{
    // Dividing by 256 keeps a channel below 1: a byte of 128 gives 0.5 and 255 about 0.996.
    auto const channel = [](int bits) { return static_cast<float>((bits & 0xFF) / 256.0); };

    int const first = std::rand();
    int const second = std::rand();
    return {channel(first), channel(first >> 8), channel(second), static_cast<float>(alpha)};
}

} // namespace Qv
