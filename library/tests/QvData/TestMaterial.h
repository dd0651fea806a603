#pragma once

#include "extensions/RegisterType.h"
#include "training/Material.h"

#include <string>

/// Stands in for what the dynamics plug-in makes for material fields.
class TestMaterial : public QvDynamics::Material
{
public:
    /// The plug-in is installed for as long as this lives. Let no material outlive it.
    struct Plugin
    {
        Plugin() { QvSim::registerType<QvSim::QvExtension, TestMaterial>(kFactoryKey); }

        Plugin(Plugin const&) = delete;

        ~Plugin() { QvSim::QvExtensionFactory::unregisterType(kFactoryKey); }
    };

    explicit TestMaterial(QvSim::QvExtension* proxy)
        : Material(proxy, 1)
    {
    }

    void setMaterial(Qv::QvMaterial* material) override { m_material = material; }

    Qv::QvMaterial const* getMaterial() const override { return m_material; }

    Qv::QvMaterial*& getMaterial() override { return m_material; }

    char const* getMaterialName() const override { return m_name.c_str(); }

    void setMaterialByName(std::string const& name) override { m_name = name == kUnknownName ? "" : name; }

    /// Every other name has a material.
    static constexpr char const* kUnknownName = "unknown";

private:
    Qv::QvMaterial* m_material = nullptr;
    std::string m_name;
};
