#include "files/QvObjectUpgrade.h"

#include <gtest/gtest.h>

namespace {

using QvSim::QvObjectUpgrade;

TEST(QvObjectUpgradeTest, SaysWhichVersionsItCannotRead)
{
    EXPECT_EQ(QvObjectUpgrade::validateVersion(2017, 0, "a"), "");
    EXPECT_EQ(QvObjectUpgrade::validateVersion(2020, 3, "a"), "");
    EXPECT_EQ(QvObjectUpgrade::validateVersion(2030, 1, "a"),
        "File 'a' was saved using Quorin version 2030.1, it cannot be used in the current version 2020.3.\n");
    EXPECT_EQ(
        QvObjectUpgrade::validateVersion(2020, 4, "a").substr(0, 46), "File 'a' was saved using Quorin version 2020.4");
    EXPECT_EQ(QvObjectUpgrade::validateVersion(2016, 5, "a"),
        "File 'a' was saved using Quorin version 2016.5, it cannot be used in the current version 2020.3. Please use a "
        "previous version of the Quorin Tavrel Editor to load and save your file before using it in the current "
        "version.\n");
}

} // namespace
