/*
 * Generates the vector code for float-based types once, for other sources to link.
 */
#include "QvData/Vector.inl"

namespace QvData {

template class Vector<float>;
template class Vector<QvMath::Vector3T<float>>;
template class Vector<QvMath::QuaternionT<float>>;
template class Vector<QvMath::Matrix44T<float>>;

} // namespace QvData
