/*
 * Applies the shared storage macros to fields and vectors of transforms.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(Qv::QvTransform)
QV_STORE_VECTORS(Qv::QvTransform)
