/*
 * Instantiates the field, array and vector templates of the .inl files for unsigned short.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<unsigned short>;
template class FieldArray<Field<unsigned short>>;
template class Vector<unsigned short>;

} // namespace QvData
