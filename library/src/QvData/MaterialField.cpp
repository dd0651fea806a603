/*
 * Holds a material through an extension that the factory creates, and remembers names that could
 * not be resolved. MaterialHolder owns the extension handle and the missing name; the field reads
 * and writes through it. A missing name takes part in storing, copying and comparing, so a
 * reference to an absent material is not lost.
 */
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
    // Without the plugin the handle stays invalid, so the other methods of the holder test it
    // before use.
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
    // A material that is set directly replaces any name still waiting to be found.
    m_missingName.clear();
    if (m_material.isValid()) {
        m_material->setMaterial(material);
    }
}

void MaterialHolder::setByName(std::string const& name)
{
    char const* known = nullptr;
    if (m_material.isValid()) {
        m_material->setMaterialByName(name);
        known = m_material->getMaterialName();
    }
    // Success is judged by reading the name back: if "steel" is asked for and "steel" returned,
    // nothing is missing. Any other answer, or none, keeps the requested name.
    m_missingName = known && name == known ? std::string() : name;
}

MaterialHolder& _IField<Qv::QvMaterial*>::holder()
{
    // Valid because this interface is a base of the field, so it must not be used on an object of
    // its own.
    return static_cast<Field<Qv::QvMaterial*>*>(this)->m_value;
}

MaterialHolder const& _IField<Qv::QvMaterial*>::holder() const
{
    return static_cast<Field<Qv::QvMaterial*> const*>(this)->m_value;
}

char const* _IField<Qv::QvMaterial*>::getMaterialName() const
{
    auto const* const material = holder().getImplementation();
    return material ? material->getMaterialName() : nullptr;
}

void _IField<Qv::QvMaterial*>::setMaterialByName(std::string const& name)
{
    holder().setByName(name);
}

char const* _IField<Qv::QvMaterial*>::getStoredMaterialName() const
{
    // A missing name takes precedence over the current material, and null becomes an empty string,
    // so callers always get text.
    char const* const name = holder().getMissingName().empty() ? getMaterialName() : holder().getMissingName().c_str();
    return name ? name : "";
}

void _IField<Qv::QvMaterial*>::_takeReferenceOf(_IField const& other)
{
    std::string const& missing = other.holder().getMissingName();
    if (missing.empty()) {
        holder().set(other.holder().get());
    } else {
        // The name is looked up again, so the material is found if it has become available
        // meanwhile.
        holder().setByName(missing);
    }
}

// A source driven by a function gives its present result, not the function. Otherwise the holder's
// content is copied and observers are told, unless material and missing name are both equal
// already.
template <>
void Field<Qv::QvMaterial*>::takeValueOf(Field const& other)
{
    if (other.m_valueFunction) {
        setValue(other.m_valueFunction->function());
    } else if (!hasValueOf(other)) {
        _takeReferenceOf(other);
        _notifyChanged(*this);
    }
}

/// Pointers at the same missing material are equal.
template <>
bool Field<Qv::QvMaterial*>::hasValueOf(Field const& other) const
{
    return currentValue() == other.currentValue() && m_value.getMissingName() == other.m_value.getMissingName();
}

// Has to follow the specialisations above, because instantiating first would use the general
// versions.
template class Field<Qv::QvMaterial*>;
template class FieldArray<Field<Qv::QvMaterial*>>;

} // namespace QvData
