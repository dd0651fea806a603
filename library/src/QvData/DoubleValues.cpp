#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<double>;
template class FieldArray<Field<double>>;
template class Vector<double>;

} // namespace QvData
