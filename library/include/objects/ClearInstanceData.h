#pragma once

namespace QvData {
class FieldBase;
} // namespace QvData

namespace QvSim {

/// Takes back what QvObject::setInstanceData() has said of the field itself: an instance has the value from its
/// definition again.
void clearInstanceData(QvData::FieldBase const& field);

} // namespace QvSim
