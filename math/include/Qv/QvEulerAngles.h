#pragma once

#include "QvMath/Vector3.h"

#include <iosfwd>

namespace Qv {

/// Three rotation angles, in radians, and the order of the axes that they turn about. A plain value.
class QvEulerAngles
{
public:
    /// The codes 0 to 23 are the 24 orders of Shoemake's "Euler Angle Conversion" (Graphics Gems IV): bit 0 for
    /// rotating axes, bit 1 for a repeated first axis, bit 2 for odd parity, bits 3 and 4 for the inner axis. The
    /// angles are negated unless bit 5 is set: order 0 is the order of Transformation::createRotationT.
    enum eEulerOrder : int
    {
    };

    /// The order in which matrices are written as text.
    static int defaultEulerOrder;

    constexpr QvEulerAngles() = default;

    constexpr QvEulerAngles(QvMath::Vector3T<double> const& angles, eEulerOrder order)
        : m_angles(angles)
        , m_order(order)
    {
    }

    constexpr QvMath::Vector3T<double> const& getAngles() const { return m_angles; }

    constexpr eEulerOrder getOrder() const { return m_order; }

    /// Writes the rotation into the first three rows and columns of a matrix that is stored column by column.
    void toMatrix44(double (*matrix)[4]) const;

    /// Takes the rotation of a matrix that is stored column by column.
    void fromMatrix44(double const (*matrix)[4], eEulerOrder order);

    /// The angles of the same rotation in another order.
    static QvMath::Vector3T<double> getEulerAngles(
        QvMath::Vector3T<double> const& angles, eEulerOrder from, eEulerOrder to);

    /// Whether both mean the same rotation; with equal orders the angles have to be equal as well.
    static bool areEqualTol(QvEulerAngles const& a, QvEulerAngles const& b, double tolerance);

    static bool areEqualTolAndSameOrder(QvEulerAngles const& a, QvEulerAngles const& b, double tolerance);

private:
    QvMath::Vector3T<double> m_angles;
    eEulerOrder m_order{};
};

/// For example "[0.10000000000000001 0 0 order: 0]".
std::ostream& operator<<(std::ostream& stream, QvEulerAngles const& angles);

} // namespace Qv
