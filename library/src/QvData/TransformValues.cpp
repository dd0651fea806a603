/*
 * Instantiates the field, array and vector templates of the .inl files for Qv::QvTransform.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<Qv::QvTransform>;
template class FieldArray<Field<Qv::QvTransform>>;
template class Vector<Qv::QvTransform>;

} // namespace QvData
