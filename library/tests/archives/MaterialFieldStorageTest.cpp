#include "../QvData/TestMaterial.h"
#include "QvData/FieldArray.h"
#include "QvData/MaterialField.h"
#include "QvPlatform/Log.h"
#include "StoredForms.h"
#include "archives/FieldStorage.h"
#include "archives/LoadedPointers.h"

#include <gmock/gmock.h>

#include <memory>
#include <stdexcept>
#include <vector>

using namespace QvData;
using boost::serialization::make_nvp;
using testing::ElementsAre;

namespace {

using MaterialField = Field<Qv::QvMaterial*>;

/// The names of the materials in the copies of a field and an array, which the plug-in gives, or else the field.
std::vector<std::string> storeAndRead(std::string const& name)
{
    MaterialField field("f", nullptr);
    field.setMaterialByName(name);
    FieldArray<MaterialField> array("a", nullptr);
    array.resize(2);
    array[1].setMaterialByName(name);
    std::vector<std::string> names;
    auto const addName = [&](FieldBase const& copy) {
        auto const& material = dynamic_cast<MaterialField const&>(copy);
        char const* const copiedName = material.getMaterialName();
        names.push_back(copiedName ? copiedName : std::string("missing ") + material.getStoredMaterialName());
    };
    throughFiles(
        [&](auto& archive) {
            FieldBase* const first = &field;
            FieldBase* const second = &array;
            archive << make_nvp("f", first) << make_nvp("a", second);
        },
        [&](auto& archive) {
            addName(*QvPersistence::loadOwned<FieldBase>(archive, "f"));
            auto const copy = QvPersistence::loadOwned<FieldBase>(archive, "a");
            addName((*copy)["0"]);
            addName((*copy)["1"]);
        });
    return names;
}

TEST(MaterialFieldStorage, MaterialsAreStoredByName)
{
    auto plugin = std::make_unique<TestMaterial::Plugin>();
    EXPECT_THAT(storeAndRead("steel"), ElementsAre("steel", "", "steel", "steel", "", "steel", "steel", "", "steel"));
    // Nobody knows the material without the plug-in, but files keep its name.
    plugin = nullptr;
    EXPECT_THAT(storeAndRead("steel"), ElementsAre("missing steel", "missing ", "missing steel", "missing steel",
                                           "missing ", "missing steel", "missing steel", "missing ", "missing steel"));
}

/// While an application runs, an error that is reported throws: out of the constructor of the field here.
TEST(MaterialFieldStorage, AFieldThatCannotBeMadeLeavesNothingBehind)
{
    throughFiles(
        [](auto& archive) {
            MaterialField field("f", nullptr);
            FieldBase* const pointer = &field;
            archive << make_nvp("f", pointer);
        },
        [](auto& archive) {
            Qv::LogHandler const former =
                Qv::LogSetHandler([](Qv::eLogLevel, char const* format, va_list) { throw std::runtime_error(format); });
            EXPECT_THROW(QvPersistence::loadOwned<FieldBase>(archive, "f"), std::runtime_error);
            Qv::LogSetHandler(former);
        });
}

} // namespace
