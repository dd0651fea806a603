#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"

namespace QvData {

template class Field<Qv::QvEnum>;
template class FieldArray<Field<Qv::QvEnum>>;

} // namespace QvData
