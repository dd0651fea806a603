/*
 * Instantiates the matrix versions of Field, FieldArray and Vector from their .inl definitions.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<QvMath::Matrix44T<double>>;
template class FieldArray<Field<QvMath::Matrix44T<double>>>;
template class Vector<QvMath::Matrix44T<double>>;

} // namespace QvData
