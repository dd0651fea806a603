/*
 * Tests a collection that makes names unique by adding a number, and gives names free again on
 * removal.
 */
#include "QvPlatform/UniqueNamesCollection.h"

#include <gtest/gtest.h>

TEST(UniqueNamesCollection, NumbersTakenNamesFromTheSmallestFreeNumber)
{
    QvSim::StringUtils::UniqueNamesCollection names(1);
    EXPECT_EQ(names.add("Truck"), "Truck");
    EXPECT_EQ(names.add("Truck_2"), "Truck_2");
    EXPECT_EQ(names.add("Truck"), "Truck_1");
    // Number 2 was taken by a name added directly, so the next free one is 3.
    EXPECT_EQ(names.add("Truck"), "Truck_3");
    // A taken name that already ends in a number gets a further one; its own is not raised.
    EXPECT_EQ(names.add("Truck_2"), "Truck_2_1");

    names.remove("Truck_1");
    names.remove("Truck_3");
    names.remove("Truck_0"); // never taken
    EXPECT_EQ(names.add("Truck"), "Truck_1");
    EXPECT_EQ(names.add("Truck"), "Truck_3");
    EXPECT_EQ(names.add("Truck"), "Truck_4");

    names.remove("Truck");
    EXPECT_EQ(names.add("Truck"), "Truck");
}
