/*
 * Checks the integer and text properties that are stored for factory keys, and the queries that
 * pick keys by a bit mask. The uuid comes from the type name alone, so calling keyOf twice with
 * one name gives the same key.
 */
#include "extensions/QvExtensionProperty.h"

#include <gtest/gtest.h>
#include <vector>

using namespace QvSim;

namespace {

QvFactoryKey keyOf(std::string const& type)
{
    return {QvUuid::createFromName(type), "Test", type, ""};
}

std::vector<std::string> typesOf(Qv::QvArray<QvFactoryKey> const& keys)
{
    std::vector<std::string> types;
    for (QvFactoryKey const& key : keys) {
        types.push_back(key.type);
    }
    return types;
}

using Types = std::vector<std::string>;
using Property = QvExtensionProperty;

TEST(QvExtensionPropertyTest, KeepsOneValueOfEitherKind)
{
    QvFactoryKey const seat = keyOf("PropertySeat");
    EXPECT_EQ(Property::getFactoryProperty(seat, "flags", 7), 7);
    // The first value of a name returns false, the text that replaces it below returns true.
    EXPECT_FALSE(Property::setFactoryProperty(seat, "flags", 3));
    EXPECT_EQ(Property::getFactoryProperty(seat, "flags", 7), 3);
    EXPECT_EQ(Property::getFactoryProperty(seat, "flags", "none"), "none");

    EXPECT_TRUE(Property::setFactoryProperty(seat, "flags", "text"));
    // The text has displaced the 3, so an integer read falls back to its default.
    EXPECT_EQ(Property::getFactoryProperty(seat, "flags", 7), 7);
    EXPECT_EQ(Property::getFactoryProperty(seat, "flags", "none"), "text");

    // The uuid alone is the type.
    EXPECT_EQ(Property::getFactoryProperty(QvFactoryKey(seat.uuid, "Other", "Name", "x"), "flags", "none"), "text");
    EXPECT_EQ(Property::getFactoryProperty(seat, "Flags", "none"), "none");
}

TEST(QvExtensionPropertyTest, ListsAndFiltersByMask)
{
    for (auto const& [type, flags] : {std::pair("One", 1), std::pair("Two", 2), std::pair("Three", 3)}) {
        Property::setFactoryProperty(keyOf(type), "mask", flags);
    }
    Property::setFactoryProperty(keyOf("Text"), "mask", "1");
    Property::setFactoryProperty(keyOf("Other"), "another", 1);

    // Mask 1 shares a bit with 1 and 3 but not with 2, and the text "1" does not count as a
    // number.
    EXPECT_EQ(typesOf(Property::getFactories("mask", 1)), (Types{"One", "Three"}));
    EXPECT_EQ(typesOf(Property::getFactories("mask", 0)), Types{});

    Qv::QvArray<QvFactoryKey> keys;
    for (char const* type : {"Two", "Unknown", "Three", "Two"}) {
        keys.insert(keys.end(), keyOf(type));
    }
    // Of a key that is listed twice only the first copy goes.
    EXPECT_EQ(typesOf(Property::filterFactories(keys, "mask", 1)), (Types{"Unknown", "Three", "Two"}));
    // Mask 0 matches neither 2 nor 3, so both are dropped, while Unknown has no such property and
    // stays.
    EXPECT_EQ(typesOf(Property::filterFactories(keys, "mask", 0)), (Types{"Unknown", "Two"}));
    EXPECT_EQ(keys.end() - keys.begin(), 4);
}

} // namespace
