/*
 * Pins down how extension factory keys are printed, ordered, compared and completed. Two fixed
 * UUIDs, one smaller than the other, let the tests play the UUID off against the names. Ordering
 * and equality use different parts of a key, so two keys can be equal and still sort apart.
 */
#include "extensions/QvFactoryKey.h"

#include <gtest/gtest.h>

using namespace QvSim;

namespace {

QvUuid const low("00000000-0000-0000-0000-000000000001");
QvUuid const high("f0000000-0000-0000-0000-000000000001");

TEST(QvFactoryKeyTest, TextNamesTypeAndUuid)
{
    EXPECT_EQ(QvFactoryKey(low, "Simulation", "Seat", "QvFoundationPlugin").toString(),
        "Simulation.Seat {" + low.toString() + "}");
    EXPECT_EQ(QvFactoryKey().toString(), ". {" + QvUuid::NullUuid().toString() + "}");
}

TEST(QvFactoryKeyTest, SortsByCategoryTypeAndUuid)
{
    // Category decides first, then type, then UUID: "a" leads although its UUID is the high one.
    // The last type starts with byte 0xC3, which is 195 unsigned but negative as a signed char, so
    // a signed comparison would move it before "b".
    QvFactoryKey const sorted[] = {{high, "a", "z", ""}, {high, "ab", "b", ""}, {low, "ab", "c", ""},
        {high, "ab", "c", ""}, {low, "ab", "\xC3\xA4", ""}};
    for (std::size_t i = 0; i < std::size(sorted); ++i) {
        for (std::size_t j = 0; j < std::size(sorted); ++j) {
            EXPECT_EQ(sorted[i] < sorted[j], i < j) << i << " " << j;
        }
    }
    EXPECT_FALSE(QvFactoryKey(low, "a", "b", "p") < QvFactoryKey(low, "a", "b", "q"));
}

TEST(QvFactoryKeyTest, EqualMeansSameUuid)
{
    EXPECT_TRUE(QvFactoryKey(low, "a", "b", "p") == QvFactoryKey(low, "c", "d", "q"));
    EXPECT_FALSE(QvFactoryKey(low, "a", "b", "p") == QvFactoryKey(high, "a", "b", "p"));
}

TEST(QvFactoryKeyTest, CompletionNeedsBothNamesAndNoUuid)
{
    QvFactoryKey seat(QvUuid::NullUuid(), "Simulation", "Seat", "");
    EXPECT_FALSE(seat.isComplete());
    completeKeyUuid(seat);
    EXPECT_TRUE(seat.isComplete());
    EXPECT_TRUE(seat.uuid == QvUuid::createFromName("Simulation_QvExtensionFactory_Seat"));

    // Each key fails one condition: no category, no type, or a UUID that is already set and must
    // not be overwritten.
    for (QvFactoryKey key : {QvFactoryKey(QvUuid::NullUuid(), "", "Seat", ""),
             QvFactoryKey(QvUuid::NullUuid(), "Simulation", "", ""), QvFactoryKey(low, "Simulation", "Seat", "")}) {
        QvUuid const before = key.uuid;
        completeKeyUuid(key);
        EXPECT_TRUE(key.uuid == before) << key.toString();
    }
}

} // namespace
