#pragma once

namespace Qv {

/// A colour: red, green, blue and alpha, nominally 0 to 1; nothing clamps them. A plain value that any thread may copy.
class QvColor
{
public:
    float r;
    float g;
    float b;
    float a;

    /// Opaque white.
    constexpr QvColor()
        : QvColor(1.0f, 1.0f, 1.0f)
    {
    }

    constexpr QvColor(float red, float green, float blue, float alpha = 1.0f)
        : r(red)
        , g(green)
        , b(blue)
        , a(alpha)
    {
    }

    /// The opaque colour of a hue in degrees and a saturation and value in 0 to 1. Hues outside 0 to 360 are not
    /// wrapped: they are treated as the last sixth of the circle.
    static QvColor HSVtoRGB(float hue, float saturation, float value);

    /// Draws from the process-wide rand(). For a sequence that repeats use QvSim::RandomColorGenerator.
    static QvColor generateRandomColor(double alpha);

    static QvColor const WHITE;
    static QvColor const BLACK;
    static QvColor const RED;
    static QvColor const GREEN;
    static QvColor const BLUE;
    static QvColor const CYAN;
    static QvColor const MAGENTA;
    static QvColor const YELLOW;
    static QvColor const LIGHTGREY;
    static QvColor const NONE;
};

/// Exact: a colour with a component that is not a number equals nothing.
constexpr bool operator==(QvColor const& left, QvColor const& right)
{
    return left.r == right.r && left.g == right.g && left.b == right.b && left.a == right.a;
}

constexpr bool operator!=(QvColor const& left, QvColor const& right)
{
    return !(left == right);
}

} // namespace Qv
