/*
 * Applies the storage macros for fields and vectors to Qv::QvColor.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(Qv::QvColor)
QV_STORE_VECTORS(Qv::QvColor)
