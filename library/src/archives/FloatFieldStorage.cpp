/*
 * Applies the vector storage macro to float and three float-based math types.
 */
#include "FieldStorage.inl"

QV_STORE_VECTORS(float)
QV_STORE_VECTORS(QvMath::Vector3T<float>)
QV_STORE_VECTORS(QvMath::QuaternionT<float>)
QV_STORE_VECTORS(QvMath::Matrix44T<float>)
