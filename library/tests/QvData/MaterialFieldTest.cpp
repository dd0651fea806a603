#include "QvData/MaterialField.h"

#include "RecordedLog.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionFactory.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

using MaterialField = QvData::Field<Qv::QvMaterial*>;

namespace {

/// Stands in for the dynamics plug-in.
class TestMaterial : public QvDynamics::Material
{
public:
    explicit TestMaterial(QvSim::QvExtension* proxy)
        : Material(proxy, 1)
    {
    }

    void setMaterial(Qv::QvMaterial* material) override { m_material = material; }

    Qv::QvMaterial const* getMaterial() const override { return m_material; }

    Qv::QvMaterial*& getMaterial() override { return m_material; }

    char const* getMaterialName() const override { return m_name.c_str(); }

    void setMaterialByName(std::string const& name) override { m_name = name; }

private:
    Qv::QvMaterial* m_material = nullptr;
    std::string m_name;
};

class MaterialFieldTest : public ::testing::Test
{
protected:
    static QvSim::QvExtension* create(QvSim::QvFactoryKey const& key)
    {
        auto* const extension = new QvSim::QvExtension;
        extension->_setCreationKey(key);
        new TestMaterial(extension);
        return extension;
    }

    MaterialFieldTest()
    {
        QvSim::QvExtensionFactory::_registerType(
            QvDynamics::Material::kFactoryKey, create,
            [](QvSim::QvExtension* extension, QvSim::QvFactoryKey const&) { new TestMaterial(extension); },
            QvSim::QvExtensionFactory::kExtension, typeid(TestMaterial));
    }

    ~MaterialFieldTest() override { QvSim::QvExtensionFactory::unregisterType(QvDynamics::Material::kFactoryKey); }

    Qv::QvMaterial* const m_steel = reinterpret_cast<Qv::QvMaterial*>(this);
};

TEST_F(MaterialFieldTest, KeepsThePointerInAMaterialOfItsOwn)
{
    MaterialField field("field", nullptr);
    int heard = 0;
    field.addObserver([&](QvData::FieldBase const&) { ++heard; });
    field = m_steel;
    field = m_steel;
    EXPECT_EQ(field.getValue(), m_steel);
    EXPECT_EQ(heard, 1);
    field.setMaterialByName("steel");
    EXPECT_STREQ(field.getMaterialName(), "steel");

    std::unique_ptr<QvData::FieldBase> const clone(field.clone(nullptr));
    field.reset();
    EXPECT_EQ(field.getValue(), nullptr);
    EXPECT_EQ(static_cast<MaterialField&>(*clone).getValue(), m_steel);
}

TEST(MissingMaterialTest, ReadsNullAndIgnoresWhatItIsGiven)
{
    RecordedLog const log;
    MaterialField field("field", nullptr);
    ASSERT_FALSE(log.messages().empty());
    EXPECT_EQ(log.messages().back().text,
        "Could not create a material field, Is QvDynamicsPlugin.qvp missing in your plugin directory?\n");
    field = reinterpret_cast<Qv::QvMaterial*>(&field);
    field.setMaterialByName("steel");
    EXPECT_EQ(field.getValue(), nullptr);
    EXPECT_EQ(field.getMaterialName(), nullptr);
}

} // namespace
