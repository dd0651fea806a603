/*
 * Instantiates the scalar helper templates so that other sources can link to them.
 */
#include "QvMath/Scalar.h"

namespace Qv {

template struct QV_SMALL_REAL<float>;
template struct QV_SMALL_REAL<double>;
template bool QV_ARE_EQUAL<double>(double, double);

} // namespace Qv
