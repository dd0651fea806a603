/*
 * Finds the angle between two vectors, from 0 to pi, without needing unit lengths.
 */
#include "Qv/QvComputeAngle.h"

#include <cmath>

namespace Qv {

bool QvComputeAngle(QvMath::Vector3T<double> const& a, QvMath::Vector3T<double> const& b, double& angle)
{
    double const sine = a.cross(b).norm();
    double const cosine = a * b;
    // Both values vanish only if a vector is almost zero; angle then stays untouched.
    if (sine < 1e-14 && std::abs(cosine) < 1e-14) {
        return false;
    }
    angle = std::atan2(sine, cosine);
    return true;
}

} // namespace Qv
