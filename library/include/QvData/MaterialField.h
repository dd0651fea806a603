#pragma once

#include "QvData/Field.h"
#include "extensions/QvSmartInterface.h"
#include "training/Material.h"

#include <string>

namespace QvData {

/// Keeps a material pointer inside a dynamics material, an extension of a plug-in that every holder makes for itself.
/// Without the plug-in the holder reads null and ignores the pointers that it is given.
///
/// The holder keeps the name of a material that is missing here until it is given another one: other processes and
/// later runs, which read the name, may have the material.
class MaterialHolder
{
public:
    explicit MaterialHolder(Qv::QvMaterial* material = nullptr);

    Qv::QvMaterial* get() const;
    void set(Qv::QvMaterial* material);
    void setByName(std::string const& name);

    /// Empty when the material is there, or none was named.
    std::string const& getMissingName() const { return m_missingName; }

    QvDynamics::Material* getImplementation() const { return m_material.get(); }

private:
    QvSim::QvSmartInterface<QvDynamics::Material> m_material;
    std::string m_missingName;
};

template <>
struct ValueTraits<Qv::QvMaterial*>
{
    static constexpr Types::DataTypeEnum kDataType = Types::kMaterialType;
    static constexpr char const* kFieldName = "QvData::Field_pQvQvMaterial_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_Qv::QvMaterial*";
    static constexpr char const* kVectorName = nullptr;
    using Range = NoRange;
    using Stored = MaterialHolder;
    using Cached = MaterialHolder;
    using Read = Qv::QvMaterial*;

    static Qv::QvMaterial* defaultValue() { return nullptr; }

    static bool isEqual(Qv::QvMaterial* left, Qv::QvMaterial* right) { return left == right; }

    static MaterialHolder make(FieldBase&, Qv::QvMaterial* value) { return MaterialHolder(value); }

    static Qv::QvMaterial* read(MaterialHolder const& stored) { return stored.get(); }

    static bool holds(MaterialHolder const& stored, Qv::QvMaterial* value)
    {
        return stored.get() == value && stored.getMissingName().empty();
    }

    static void store(MaterialHolder& stored, Qv::QvMaterial* value) { stored.set(value); }
};

template <>
class _IField<Qv::QvMaterial*>
{
public:
    /// Null when the dynamics plug-in is missing.
    char const* getMaterialName() const;
    void setMaterialByName(std::string const& name);
    /// For files, states and other processes: also the name of a material that is missing here, and never null.
    char const* getStoredMaterialName() const;
    /// Takes the other's material, by its name when that is missing. Tells nobody.
    void _takeReferenceOf(_IField const& other);

private:
    MaterialHolder& holder();
    MaterialHolder const& holder() const;
};

template <>
void Field<Qv::QvMaterial*>::takeValueOf(Field const& other);
template <>
bool Field<Qv::QvMaterial*>::hasValueOf(Field const& other) const;

extern template class Field<Qv::QvMaterial*>;

} // namespace QvData
