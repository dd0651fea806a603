/*
 * Applies the shared storage macros to fields and vectors of unsigned int.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(unsigned int)
QV_STORE_VECTORS(unsigned int)
