#pragma once

#include "Qv/QvString.h"

/// Names of the types that fields hold as values, without their definitions.

namespace Qv {
class QvColor;
class QvEnum;
class QvMaterial;
class QvTransform;
} // namespace Qv

namespace QvMath {
template <class Real>
class Vector2T;
template <class Real>
class Vector3T;
template <class Real>
class Vector4T;
template <class Real>
class QuaternionT;
template <class Real>
class Matrix44T;
} // namespace QvMath

namespace QvSim {
class QvExtension;
}
