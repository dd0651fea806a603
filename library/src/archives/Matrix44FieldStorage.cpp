/*
 * Applies the storage macros for fields and vectors to double matrices.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(QvMath::Matrix44T<double>)
QV_STORE_VECTORS(QvMath::Matrix44T<double>)
