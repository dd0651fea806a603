#include "stations/IRoleFeature.h"

#include "QvData/RegisterInterfaceFieldType.h"

namespace QvSim {

namespace {

QvData::Types::RegisterInterfaceFieldType<IRoleFeature> const sFieldType("QvSim::IRoleFeature", "Role Feature");

} // namespace

Qv::QvID const IRoleFeature::kFieldTypeId = sFieldType.getID();

} // namespace QvSim
