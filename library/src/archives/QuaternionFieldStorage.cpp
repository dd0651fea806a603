/*
 * Applies the storage macros for fields and vectors to double quaternions.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(QvMath::QuaternionT<double>)
QV_STORE_VECTORS(QvMath::QuaternionT<double>)
