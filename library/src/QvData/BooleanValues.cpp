/*
 * Explicitly instantiates the field, array and vector templates for bool.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<bool>;
template class FieldArray<Field<bool>>;
template class Vector<bool>;

} // namespace QvData
