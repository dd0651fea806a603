/*
 * Applies the storage macros for fields and for vectors to bool.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(bool)
QV_STORE_VECTORS(bool)
