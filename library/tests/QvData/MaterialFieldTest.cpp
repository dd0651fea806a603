#include "QvData/MaterialField.h"

#include "RecordedLog.h"
#include "TestMaterial.h"

#include <gtest/gtest.h>

#include <memory>

using MaterialField = QvData::Field<Qv::QvMaterial*>;

namespace {

class MaterialFieldTest : public ::testing::Test
{
protected:
    TestMaterial::Plugin const m_plugin;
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

TEST(MissingMaterialTest, ItsNameStaysUntilTheMaterialIsThere)
{
    RecordedLog const log;
    MaterialField field("field", nullptr);
    field.setMaterialByName("steel");
    MaterialField copy(field);
    MaterialField assigned("assigned", nullptr);
    assigned = copy;
    std::unique_ptr<QvData::FieldBase> const clone(assigned.clone(nullptr));
    EXPECT_STREQ(static_cast<MaterialField&>(*clone).getStoredMaterialName(), "steel");
    EXPECT_TRUE(clone->isEqual(field));

    TestMaterial::Plugin const plugin;
    MaterialField const found(field);
    EXPECT_STREQ(found.getMaterialName(), "steel");
    MaterialField unknown("unknown", nullptr);
    unknown.setMaterialByName(TestMaterial::kUnknownName);
    EXPECT_STREQ(unknown.getMaterialName(), "");
    EXPECT_STREQ(unknown.getStoredMaterialName(), TestMaterial::kUnknownName);

    // A field that names no material differs from one whose material is missing.
    EXPECT_FALSE(field.isEqual(MaterialField("none", nullptr)));
    field.reset();
    EXPECT_STREQ(field.getStoredMaterialName(), "");
}

} // namespace
