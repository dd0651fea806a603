/*
 * Instantiates Field, FieldArray and Vector for short values.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<short>;
template class FieldArray<Field<short>>;
template class Vector<short>;

} // namespace QvData
