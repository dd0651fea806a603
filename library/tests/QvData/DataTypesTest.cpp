/*
 * Checks the texts for data type codes and field roles, and the enumeration table from which a
 * type is picked by name.
 */
#include "QvData/DataTypes.h"

#include "Qv/QvEnum.h"

#include <gtest/gtest.h>

using namespace QvData::Types;

namespace {

TEST(DataTypesTest, CodesAndRolesHaveNames)
{
    EXPECT_STREQ(nameFor(kUnknownType), "Unknown data type");
    EXPECT_STREQ(nameFor(kUnsignedShortType), "Unsigned Short Integer");
    // A number without a type still yields a text, so a caller can print the result for a code
    // that it has not checked.
    for (int const code : {9, 10, 28, 40, 55, 255}) {
        EXPECT_STREQ(nameFor(DataTypeEnum(code)), "Invalid data type") << code;
    }
    EXPECT_STREQ(nameFor(kOutput), "Output");
    EXPECT_STREQ(nameFor(FieldTypeEnum(5)), "Invalid field type");
}

TEST(DataTypesTest, UsersChooseFromATableOfTypes)
{
    auto const& table = Qv::QvEnum::getEnumeration("QvData::Types::DataTypeEnum");
    EXPECT_EQ(table.getValues().size(), 27u);
    EXPECT_EQ(table.getStringFromValue(kVector2Type), "Vector 2");
    EXPECT_EQ(table.getStringFromValue(kMatrix44Type), "Matrix 4x4");
    // These enumerators are missing from the table, so hasValue() tells whether a type can be
    // chosen, not whether it exists.
    for (DataTypeEnum const type : {kMaterialType, kProxyType, kInvalidType}) {
        EXPECT_FALSE(table.hasValue(type)) << int(type);
    }
}

} // namespace
