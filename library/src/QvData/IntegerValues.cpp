/*
 * Generates the field, array and vector code for int once.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<int>;
template class FieldArray<Field<int>>;
template class Vector<int>;

} // namespace QvData
