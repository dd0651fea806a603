#pragma once

#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"

#include <string>

namespace Qv {
class QvMaterial;
}

namespace QvDynamics {

/// The extension behind a material-pointer field. The plug-in QvDynamicsPlugin implements it and registers it under
/// kFactoryKey; fields make one each and keep their material pointer in it. Never change the order of the operations:
/// compiled plug-ins rely on it.
class Material : public QvSim::IExtension
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;

    Material(QvSim::QvExtension* proxy, int version);

    virtual void setMaterial(Qv::QvMaterial* material) = 0;
    virtual Qv::QvMaterial const* getMaterial() const = 0;
    /// The pointer as it is stored.
    virtual Qv::QvMaterial*& getMaterial() = 0;
    virtual char const* getMaterialName() const = 0;
    virtual void setMaterialByName(std::string const& name) = 0;
};

} // namespace QvDynamics
