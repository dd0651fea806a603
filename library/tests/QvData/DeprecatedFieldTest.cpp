/*
 * Checks a field type that holds a value but is not meant for regular use: its clone is an
 * ordinary Field of another C++ type, and copying a value into it is refused with a log message.
 * Name, description, dimension and range have to survive the change of type.
 */
#include "QvData/DeprecatedField.h"

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "RecordedLog.h"

#include <gtest/gtest.h>

using namespace QvData;
using LongField = DeprecatedField<long, int, 9>;
using UnsignedLongField = DeprecatedField<unsigned long, unsigned int, 10>;

namespace {

TEST(DeprecatedFieldTest, BecomesARegularFieldWhenItIsCloned)
{
    Container parent("parent", nullptr);
    LongField field(3, "speed", nullptr);
    field.setDescription("how fast");
    field.setPhysicalDimension(Qv::QvPhysicalDimension::kLinearSpeed);
    EXPECT_TRUE(field.setValidRange(1, 4));
    // A minimum above the maximum is refused, and the clone shows below that the range from 1 to 4
    // stayed in force.
    EXPECT_FALSE(field.setValidRange(4, 1));

    auto* const clone = dynamic_cast<Field<int>*>(field.clone(&parent));
    ASSERT_TRUE(clone);
    int minimum = 0;
    int maximum = 0;
    EXPECT_TRUE(clone->getValidRange(minimum, maximum));
    EXPECT_EQ(minimum, 1);
    EXPECT_EQ(maximum, 4);
    EXPECT_EQ(clone->getValue(), 3);
    EXPECT_EQ(clone->getDescription(), "how fast");
    EXPECT_EQ(clone->getPhysicalDimension(), Qv::QvPhysicalDimension::kLinearSpeed);
    EXPECT_TRUE(clone->isDeletable());
    EXPECT_EQ(clone->getPath(), "parent.speed");
}

TEST(DeprecatedFieldTest, OnlyANewRangeReportsWhatItBounds)
{
    UnsignedLongField field(20, "field", nullptr);
    int heard = 0;
    field.addObserver([&](FieldBase const&) { ++heard; });
    // The value 20 lies above the new maximum, so it is cut to 9 and reported once.
    field.setValidRange(2, 9);
    EXPECT_EQ(field.getValue(), 9u);
    EXPECT_EQ(heard, 1);
    // The reset goes to the lower bound 2 without a report, so heard stays 1.
    field.reset();
    EXPECT_EQ(field.getValue(), 2u);
    EXPECT_EQ(heard, 1);
}

TEST(DeprecatedFieldTest, RefusesToBeUsedAsAField)
{
    RecordedLog const log;
    LongField field(3, "field", nullptr);
    EXPECT_FALSE(field.copyValue(Field<int>("other", 5, nullptr)));
    EXPECT_EQ(field.getValue(), 3);
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "Field<l> should not be used");
}

} // namespace
