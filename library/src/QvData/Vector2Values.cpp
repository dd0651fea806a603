/*
 * Instantiates the field, array and vector templates of the .inl files for two-component double
 * vectors.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<QvMath::Vector2T<double>>;
template class FieldArray<Field<QvMath::Vector2T<double>>>;
template class Vector<QvMath::Vector2T<double>>;

} // namespace QvData
