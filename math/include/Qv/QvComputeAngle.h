#pragma once

#include "QvMath/Vector3.h"

namespace Qv {

/// The angle between two directions of any length, in radians from 0 to pi. False, and the angle as it was, when one of
/// them is too short to have a direction.
bool QvComputeAngle(QvMath::Vector3T<double> const& a, QvMath::Vector3T<double> const& b, double& angle);

} // namespace Qv
