/*
 * Instantiates the field, array and vector templates of the .inl files for unsigned int.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<unsigned int>;
template class FieldArray<Field<unsigned int>>;
template class Vector<unsigned int>;

} // namespace QvData
