#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <limits>

namespace Qv {

/// The magnitude at and below which a number counts as zero. The double one is 1e-14 in single precision, which is not
/// the double nearest to it.
template <class T>
struct QV_SMALL_REAL
{
    static constexpr T epsilon = std::same_as<T, float> ? 1e-6f : 1e-14f;
};

extern template struct QV_SMALL_REAL<float>;
extern template struct QV_SMALL_REAL<double>;

using QvReal4 = double[4];

} // namespace Qv

namespace QvMath {

/// Whether two numbers are equal within a tolerance: absolute when one of them is small, else relative to both. False
/// with any NaN.
template <class T>
inline bool areEqualWithin(T a, T b, double tolerance)
{
    double const magnitudeOfA = std::abs(a);
    double const magnitudeOfB = std::abs(b);
    double const difference = std::abs(a - b);
    if (magnitudeOfA <= tolerance || magnitudeOfB <= tolerance) {
        return difference <= tolerance;
    }
    return difference / magnitudeOfA <= tolerance && difference / magnitudeOfB <= tolerance;
}

} // namespace QvMath

namespace Qv {

template <std::same_as<double> T>
inline bool QV_ARE_EQUAL(T a, T b)
{
    return QvMath::areEqualWithin(a, b, QV_SMALL_REAL<T>::epsilon);
}

extern template bool QV_ARE_EQUAL<double>(double, double);

} // namespace Qv
