#include "Qv/SharedValues.h"

#include <gtest/gtest.h>

#include <string>

TEST(SharedValues, EqualValuesAreOneUntilNobodyHasThem)
{
    Qv::SharedValues<std::string> names;
    auto const first = names.share("wheel");
    EXPECT_EQ(*first, "wheel");
    EXPECT_EQ(names.share("wheel"), first);
    EXPECT_NE(names.share("engine"), first);

    // Names that are used once only do not stay, and those in use survive the cleaning up.
    std::weak_ptr<std::string const> const unused = names.share("brake");
    for (int i = 0; i < 100; ++i) {
        names.share(std::to_string(i));
    }
    EXPECT_TRUE(unused.expired());
    EXPECT_EQ(names.share("wheel"), first);
    EXPECT_EQ(*names.share("brake"), "brake");
}
