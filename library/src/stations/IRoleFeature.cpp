/*
 * Registers the field type for role features first, since the static kFieldTypeId takes its id
 * from it.
 */
#include "stations/IRoleFeature.h"

#include "QvData/RegisterInterfaceFieldType.h"

namespace QvSim {

namespace {

QvData::Types::RegisterInterfaceFieldType<IRoleFeature> const sRoleFeatureType("QvSim::IRoleFeature", "Role Feature");

} // namespace

Qv::QvID const IRoleFeature::kFieldTypeId = sRoleFeatureType.getID();

} // namespace QvSim
