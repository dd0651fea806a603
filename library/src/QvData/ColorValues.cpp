/*
 * Explicitly instantiates the field, array and vector templates for Qv::QvColor.
 */
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/Vector.inl"

namespace QvData {

template class Field<Qv::QvColor>;
template class FieldArray<Field<Qv::QvColor>>;
template class Vector<Qv::QvColor>;

} // namespace QvData
