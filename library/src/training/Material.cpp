#include "training/Material.h"

#include "extensions/TypeUuids.h"

namespace QvDynamics {

QvSim::QvFactoryKey const Material::kFactoryKey(
    QvSim::QvUuid(QvSim::TypeUuids::kMaterial), "Dynamics", "Material", "QvDynamicsPlugin");

Material::Material(QvSim::QvExtension* proxy, int version)
    : IExtension(proxy, version)
{
}

} // namespace QvDynamics
