/*
 * Applies the shared storage macros to fields and vectors of short.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(short)
QV_STORE_VECTORS(short)
