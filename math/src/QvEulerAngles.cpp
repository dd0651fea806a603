/*
 * Converts three Euler angles to and from a rotation matrix, for any axis order packed into an
 * integer code. Order unpacks the code, and both directions then share one set of formulas for
 * repeated axes and one for three different axes. Changing from one order to another, and
 * comparing angles of different orders, goes through the matrix. Angles are in radians.
 */
#include "Qv/QvEulerAngles.h"

#include "Qv/QvTransform.h"
#include "QvMath/Scalar.h"

#include <array>
#include <cmath>
#include <ostream>
#include <utility>

namespace Qv {

using Vector = QvMath::Vector3T<double>;

int QvEulerAngles::defaultEulerOrder = 0;

namespace {

/// An order's code taken apart; i, j and k are the axes in the order in which they turn.
struct Order
{
    // Bit 0 selects rotating axes, bit 1 a repeated first axis, bit 2 the parity and bits 3 and 4
    // the first axis. The angles are negated when bits 2 and 5 are equal. Code 0 gives the axes 0,
    // 1, 2 and code 4 gives 0, 2, 1.
    explicit Order(int code)
        : hasRotatingAxes(code & 1)
        , isRepeating(code & 2)
        , isNegated(((code & 4) != 0) != ((code & 32) == 0))
    {
        constexpr int kSafe[] = {0, 1, 2, 0};
        // The fourth entry repeats the first, since i + parity can reach 3.
        constexpr int kNext[] = {1, 2, 0, 1};
        int const parity = (code >> 2) & 1;
        i = kSafe[(code >> 3) & 3];
        j = kNext[i + parity];
        k = kNext[i + 1 - parity];
    }

    bool hasRotatingAxes;
    bool isRepeating;
    bool isNegated;
    int i;
    int j;
    int k;
};

} // namespace

// Writes only the 3x3 rotation part; the caller provides the remaining elements.
void QvEulerAngles::toMatrix44(double (*matrix)[4]) const
{
    Order const order(m_order);
    auto const [i, j, k] = std::array{order.i, order.j, order.k};
    Vector angles = order.isNegated ? -m_angles : m_angles;
    // Turns about rotating axes equal the same turns about fixed axes in reverse order, so
    // swapping the outer angles lets the formulas below serve both.
    if (order.hasRotatingAxes) {
        std::swap(angles.x(), angles.z());
    }
    double const ci = std::cos(angles.x());
    double const si = std::sin(angles.x());
    double const cj = std::cos(angles.y());
    double const sj = std::sin(angles.y());
    double const ch = std::cos(angles.z());
    double const sh = std::sin(angles.z());
    double const cc = ci * ch;
    double const cs = ci * sh;
    double const sc = si * ch;
    double const ss = si * sh;
    if (order.isRepeating) {
        matrix[i][i] = cj;
        matrix[i][j] = sj * si;
        matrix[i][k] = sj * ci;
        matrix[j][i] = sj * sh;
        matrix[j][j] = -cj * ss + cc;
        matrix[j][k] = -cj * cs - sc;
        matrix[k][i] = -sj * ch;
        matrix[k][j] = cj * sc + cs;
        matrix[k][k] = cj * cc - ss;
    } else {
        matrix[i][i] = cj * ch;
        matrix[i][j] = sj * sc - cs;
        matrix[i][k] = sj * cc + ss;
        matrix[j][i] = cj * sh;
        matrix[j][j] = sj * ss + cc;
        matrix[j][k] = sj * cs - sc;
        matrix[k][i] = -sj;
        matrix[k][j] = cj * si;
        matrix[k][k] = cj * ci;
    }
}

void QvEulerAngles::fromMatrix44(double const (*matrix)[4], eEulerOrder code)
{
    // 16 times the precision of a float: below it two of the axes coincide.
    constexpr double kSingular = 0x1p-19;
    Order const order(code);
    auto const [i, j, k] = std::array{order.i, order.j, order.k};
    Vector angles;
    if (order.isRepeating) {
        double const sine = std::sqrt(matrix[i][j] * matrix[i][j] + matrix[i][k] * matrix[i][k]);
        // The arc tangent of both sine and cosine stays accurate near 0 and pi, where an arc
        // cosine would lose digits.
        angles.y() = std::atan2(sine, matrix[i][i]);
        if (sine > kSingular) {
            angles.x() = std::atan2(matrix[i][j], matrix[i][k]);
            angles.z() = std::atan2(matrix[j][i], -matrix[k][i]);
        } else {
            // With a middle angle of 0 the outer turns share an axis and only their sum is known:
            // 30 and 20 degrees come back as 50 in x.
            angles.x() = std::atan2(-matrix[j][k], matrix[j][j]);
        }
    } else {
        double const cosine = std::sqrt(matrix[i][i] * matrix[i][i] + matrix[j][i] * matrix[j][i]);
        angles.y() = std::atan2(-matrix[k][i], cosine);
        if (cosine > kSingular) {
            angles.x() = std::atan2(matrix[k][j], matrix[k][k]);
            angles.z() = std::atan2(matrix[j][i], matrix[i][i]);
        } else {
            // At a middle angle of 90 degrees only the difference of the outer angles remains: 30
            // and 20 degrees give 10.
            angles.x() = std::atan2(-matrix[j][k], matrix[j][j]);
        }
    }
    // Undoes the swap and the sign change of toMatrix44, so that both methods agree on the meaning
    // of a code.
    if (order.hasRotatingAxes) {
        std::swap(angles.x(), angles.z());
    }
    m_angles = order.isNegated ? -angles : angles;
    m_order = code;
}

Vector QvEulerAngles::getEulerAngles(Vector const& angles, eEulerOrder from, eEulerOrder to)
{
    // Equal orders return the angles as they are, without bringing them into the range that the
    // matrix route yields.
    if (from == to) {
        return angles;
    }
    QvEulerAngles converted;
    converted.fromMatrix44(QvTransform(Vector(), QvEulerAngles(angles, from)).getMatrix(), to);
    return converted.m_angles;
}

bool QvEulerAngles::areEqualTol(QvEulerAngles const& a, QvEulerAngles const& b, double tolerance)
{
    // Within one order the angles themselves are compared, so 0 and a full turn differ here
    // although their matrices agree.
    if (a.m_order == b.m_order) {
        return areEqualTolAndSameOrder(a, b, tolerance);
    }
    // The last rows are equal in any case.
    return QvMath::Matrix44T<double>::areEqualTol(
        QvTransform(Vector(), a).getMatrix(), QvTransform(Vector(), b).getMatrix(), tolerance);
}

bool QvEulerAngles::areEqualTolAndSameOrder(QvEulerAngles const& a, QvEulerAngles const& b, double tolerance)
{
    return a.m_order == b.m_order && Vector::areEqualTol(a.m_angles, b.m_angles, tolerance);
}

std::ostream& operator<<(std::ostream& stream, QvEulerAngles const& angles)
{
    // 17 significant digits are enough to read a double back exactly; the stream gets its former
    // precision back afterwards.
    auto const precision = stream.precision(17);
    Vector const& v = angles.getAngles();
    stream << "[" << v.x() << " " << v.y() << " " << v.z() << " order: " << static_cast<int>(angles.getOrder()) << "]";
    stream.precision(precision);
    return stream;
}

} // namespace Qv
