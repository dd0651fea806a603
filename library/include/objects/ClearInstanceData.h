#pragma once

namespace QvData {
class FieldBase;
} // namespace QvData

namespace QvSim {

/// Removes the mark that QvObject::setInstanceData() has set on this field: an instance takes the value from its
/// definition again.
void clearInstanceData(QvData::FieldBase const& field);

} // namespace QvSim
