/*
 * Applies the shared storage macros to fields and vectors of Vector3T<double>.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(QvMath::Vector3T<double>)
QV_STORE_VECTORS(QvMath::Vector3T<double>)
