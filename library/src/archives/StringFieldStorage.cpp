/*
 * Applies the shared storage macros to fields and vectors of strings.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(std::string)
QV_STORE_VECTORS(std::string)
