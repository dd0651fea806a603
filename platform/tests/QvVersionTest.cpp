/*
 * Tests the order of versions and the limit on their names.
 */
#include "QvPlatform/QvVersion.h"

#include <gtest/gtest.h>

using Qv::QvVersion;

TEST(QvVersion, ComparesNumbersFromTheFirst)
{
    EXPECT_LT(QvVersion::compare({2017, 9, 0, 0, ""}, {2020, 3, 0, 0, ""}), 0);
    // 10 comes after 9 as a number; compared as text it would come before.
    EXPECT_GT(QvVersion::compare({2020, 10, 0, 0, ""}, {2020, 9, 0, 0, ""}), 0);
    // The name takes no part in the comparison.
    EXPECT_EQ(QvVersion::compare(QvVersion::QuorinVersion, {2020, 3, 0, 0, "another name"}), 0);
    EXPECT_LT(QvVersion::compare(QvVersion(), {0, 0, 0, 1, ""}), 0);
}

TEST(QvVersion, CutsNamesToWhatTheirLengthByteCanTell)
{
    // One byte tells at most 255, so 45 of the 300 characters are dropped.
    EXPECT_EQ(QvVersion(1, 2, 3, 4, std::string(300, 'x')).getMarketingName(), std::string(255, 'x'));
    EXPECT_STREQ(QvVersion().getMarketingName(), "");
    EXPECT_EQ(Qv::QvGetVersion(), "2020.3.0");
}
