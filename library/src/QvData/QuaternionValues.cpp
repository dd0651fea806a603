/*
 * Instantiates the quaternion versions of Field, FieldArray and Vector from their .inl
 * definitions.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<QvMath::QuaternionT<double>>;
template class FieldArray<Field<QvMath::QuaternionT<double>>>;
template class Vector<QvMath::QuaternionT<double>>;

} // namespace QvData
