#include "training/Material.h"

namespace QvDynamics {

QvSim::QvFactoryKey const Material::kFactoryKey(
    QvSim::QvUuid("CE743BF3-0348-4D77-A383-6E5F59742808"), "Dynamics", "Material", "QvDynamicsPlugin");

Material::Material(QvSim::QvExtension* proxy, int version)
    : IExtension(proxy, version)
{
}

} // namespace QvDynamics
