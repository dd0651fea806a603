/*
 * Applies the storage macros for fields and for vectors to int.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(int)
QV_STORE_VECTORS(int)
