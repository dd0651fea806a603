/*
 * Applies the shared storage macros to fields and vectors of Vector4T<double>.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(QvMath::Vector4T<double>)
QV_STORE_VECTORS(QvMath::Vector4T<double>)
