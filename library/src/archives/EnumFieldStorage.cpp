/*
 * Applies the field macro to Qv::QvEnum, without the vector one.
 */
#include "FieldStorage.inl"

QV_STORE_FIELDS(Qv::QvEnum)
