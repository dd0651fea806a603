#include "QvData/FilenameField.h"

#include "QvData/Container.h"
#include "QvData/Vector.h"

#include <gtest/gtest.h>

#include <memory>

using namespace QvData;
using FilenameField = Field<Qv::QvString<512>>;

namespace {

TEST(FilenameFieldTest, ComparesTextsAndIsClearedSilently)
{
    FilenameField field("field", nullptr);
    int heard = 0;
    field.addObserver([&](FieldBase const&) { ++heard; });
    field = "a.qvo";
    field = "a.qvo";
    EXPECT_EQ(heard, 1);
    EXPECT_TRUE(field.copyValue(Field<std::string>("text", "b.qvo", nullptr)));
    EXPECT_TRUE(field.isEqual(FilenameField("other", "b.qvo", nullptr)));
    EXPECT_EQ(heard, 2);
    field.reset();
    EXPECT_TRUE(field.getValue() == Qv::QvString<512>());
    EXPECT_EQ(heard, 2);
}

TEST(FilenameFieldTest, FiltersAndDirectoryFlagAreMetadataThatClonesKeep)
{
    FilenameField field("field", nullptr);
    EXPECT_TRUE(field.getNameFilters().empty());
    EXPECT_FALSE(field.isDirectory());
    EXPECT_FALSE(field.hasInternal());

    field.setNameFilters({"*.qvo", "*.qva"});
    field.enableDirectory(true);
    std::unique_ptr<FieldBase> const clone(field.clone(nullptr));
    field.setNameFilters({});
    field.enableDirectory(false);
    EXPECT_TRUE(field.getNameFilters().empty());
    EXPECT_FALSE(field.isDirectory());

    auto const& copy = static_cast<FilenameField const&>(*clone);
    ASSERT_EQ(copy.getNameFilters().size(), 2u);
    EXPECT_EQ(copy.getNameFilters()[1], "*.qva");
    EXPECT_TRUE(copy.isDirectory());
}

} // namespace
