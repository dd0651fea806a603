/*
 * Instantiates Field, FieldArray and Vector for std::string values.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<std::string>;
template class FieldArray<Field<std::string>>;
template class Vector<std::string>;

} // namespace QvData
