#include "QvData/FieldObserverFactory.h"

#include "QvData/Container.h"
#include "QvData/Field.h"

#include <gtest/gtest.h>

using namespace QvData;

namespace {

TEST(FieldObserverFactoryTest, FollowsTheValueOfFieldsThatHoldOne)
{
    int heard = 0;
    auto const observer = [&](FieldBase const&) { ++heard; };
    Field<std::string> field("field", nullptr);
    DelegateConnection const connection = FieldObserverFactory::create(field, observer);
    field = "text";
    EXPECT_EQ(heard, 1);
    connection.destroy();
    field = "other";
    EXPECT_EQ(heard, 1);

    Container container("container", nullptr);
    EXPECT_FALSE(FieldObserverFactory::create(container, observer).isRegistered());
    EXPECT_FALSE(container.hasWatchers());
}

} // namespace
