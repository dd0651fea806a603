#pragma once

namespace Qv {

/// Three rotation angles, in radians, and the order of their axes.
class QvEulerAngles
{
public:
    enum eEulerOrder : int
    {
    };

    /// The order in which matrices are written as text.
    static int defaultEulerOrder;

    constexpr QvEulerAngles() = default;

    double const* getAngles() const { return m_angles; }

    /// Takes the rotation of a matrix that is stored column by column.
    void fromMatrix44(double const (*matrix)[4], eEulerOrder order);

private:
    double m_angles[3] = {};
    eEulerOrder m_order{};
};

} // namespace Qv
