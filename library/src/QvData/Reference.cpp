/*
 * Instantiates Reference for changeable and for constant fields.
 */
#include "QvData/Reference.h"

namespace QvData {

template class Reference<FieldBase>;
template class Reference<FieldBase const>;

} // namespace QvData
