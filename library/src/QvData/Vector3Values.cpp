/*
 * Instantiates the field, array and vector templates of the .inl files for three-component double
 * vectors.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<QvMath::Vector3T<double>>;
template class FieldArray<Field<QvMath::Vector3T<double>>>;
template class Vector<QvMath::Vector3T<double>>;

} // namespace QvData
