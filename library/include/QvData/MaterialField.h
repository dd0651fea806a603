#pragma once

#include "QvData/Field.h"
#include "extensions/QvSmartInterface.h"
#include "training/Material.h"

namespace QvData {

/// Keeps a material pointer inside a dynamics material, an extension of a plug-in that every holder makes for itself.
/// Without the plug-in the holder reads null and ignores what it is given.
class MaterialHolder
{
public:
    explicit MaterialHolder(Qv::QvMaterial* material = nullptr);

    Qv::QvMaterial* get() const;
    void set(Qv::QvMaterial* material);

    QvDynamics::Material* getImplementation() const { return m_material.get(); }

private:
    QvSim::QvSmartInterface<QvDynamics::Material> m_material;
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

    static bool holds(MaterialHolder const& stored, Qv::QvMaterial* value) { return stored.get() == value; }

    static void store(MaterialHolder& stored, Qv::QvMaterial* value) { stored.set(value); }
};

template <>
class _IField<Qv::QvMaterial*>
{
public:
    /// Null when the dynamics plug-in is missing.
    char const* getMaterialName() const;
    void setMaterialByName(std::string const& name);
};

extern template class Field<Qv::QvMaterial*>;

} // namespace QvData
