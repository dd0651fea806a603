/*
 * Runs the codes 0 to 255 through the producers and checks that the lookup by code, the visit of
 * the field and the lookup by C++ type agree on one class. A code without a field must find
 * nothing. Whether a code counts as an extension pointer must match the type of the field made for
 * it.
 */
#include "QvData/ValueTypeList.h"

#include "QvData/FieldProducers.h"

#include <gtest/gtest.h>
#include <memory>
#include <set>

using namespace QvData;

namespace {

const Qv::QvID id("made");

/// Every code from outside finds the class that the producers make for it, or nothing.
TEST(ValueTypeListTest, EveryCodeFindsTheClassOfItsFields)
{
    std::set<int> withoutValue;
    for (int code = 0; code < 256; ++code) {
        auto const type = static_cast<Types::DataTypeEnum>(code);
        std::unique_ptr<FieldBase> const field(Types::produce(type, id, nullptr));
        bool const isPointer = field && field->getType() == Types::kExtensionType;
        EXPECT_EQ(Types::isExtensionPointer(type), isPointer) << code;
        if (!field) {
            EXPECT_FALSE(FieldValueTypes::find(type, [](auto) {})) << code;
        } else if (!FieldValueTypes::visit(*field, [&]<class T>(Field<T>& typed) {
                       EXPECT_TRUE(typeid(*field) == typeid(Field<T>)) << code;
                       EXPECT_TRUE(FieldValueTypes::find(typeid(T), [&]<class Found>(std::type_identity<Found>) {
                           EXPECT_TRUE((std::is_same_v<T, Found>)) << code;
                       }));
                       EXPECT_EQ(&typed, field.get());
                   })) {
            // The visit returns false for a field whose class it does not know; just two codes may
            // end up here.
            withoutValue.insert(code);
        }
    }
    EXPECT_EQ(withoutValue, (std::set<int>{Types::kContainerType, Types::kProxyType}));
}

} // namespace
