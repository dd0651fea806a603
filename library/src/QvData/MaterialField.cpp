#include "QvData/MaterialField.h"

#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionFactory.h"

namespace QvData {

MaterialHolder::MaterialHolder(Qv::QvMaterial* material)
{
    // The factory's reference goes once the handle has its own.
    Qv::QvSmartPtr<QvSim::QvExtension> const extension =
        QvSim::QvExtensionFactory::create(QvDynamics::Material::kFactoryKey);
    m_material = extension.get();
    if (!m_material.isValid()) {
        Qv::LogError("Could not create a material field, Is %s.qvp missing in your plugin directory?\n",
            QvDynamics::Material::kFactoryKey.pluginName.c_str());
    } else if (material) {
        m_material->setMaterial(material);
    }
}

Qv::QvMaterial* MaterialHolder::get() const
{
    return m_material.isValid() ? m_material->getMaterial() : nullptr;
}

void MaterialHolder::set(Qv::QvMaterial* material)
{
    if (m_material.isValid()) {
        m_material->setMaterial(material);
    }
}

char const* _IField<Qv::QvMaterial*>::getMaterialName() const
{
    auto const* const material = static_cast<Field<Qv::QvMaterial*> const*>(this)->m_value.getImplementation();
    return material ? material->getMaterialName() : nullptr;
}

void _IField<Qv::QvMaterial*>::setMaterialByName(std::string const& name)
{
    if (auto* const material = static_cast<Field<Qv::QvMaterial*>*>(this)->m_value.getImplementation()) {
        material->setMaterialByName(name);
    }
}

template class Field<Qv::QvMaterial*>;
template class FieldArray<Field<Qv::QvMaterial*>>;

} // namespace QvData
