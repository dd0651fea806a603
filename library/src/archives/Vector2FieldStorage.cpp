/*
 * Applies the shared storage macros to fields and vectors of Vector2T<double>.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(QvMath::Vector2T<double>)
QV_STORE_VECTORS(QvMath::Vector2T<double>)
