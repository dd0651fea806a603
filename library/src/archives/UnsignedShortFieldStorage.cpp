/*
 * Applies the shared storage macros to fields and vectors of unsigned short.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(unsigned short)
QV_STORE_VECTORS(unsigned short)
