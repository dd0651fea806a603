/*
 * Applies the storage macros for fields and vectors to double.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(double)
QV_STORE_VECTORS(double)
