/*
 * Calls the static functions of QvRoleSeat without an application: each must return false, null or
 * an empty list and log an error instead of crashing.
 */
#include "stations/QvRoleSeat.h"

#include "RecordedLog.h"
#include "stations/QvRole.h"
#include "stations/QvSeat.h"

#include <gtest/gtest.h>

using QvSim::QvRoleSeat;

TEST(QvRoleSeatTest, WithoutAnApplicationNobodyPlaysAnything)
{
    RecordedLog const log(Qv::eLogError);
    EXPECT_FALSE(QvRoleSeat::applyRole(Qv::QvID("Driver"), Qv::QvID("Left")));
    EXPECT_FALSE(QvRoleSeat::clearSeat(static_cast<QvSim::QvSeat const*>(nullptr)));
    EXPECT_FALSE(QvRoleSeat::isEnabled());
    EXPECT_EQ(QvRoleSeat::getRole(Qv::QvID("Left")), nullptr);
    EXPECT_TRUE(QvRoleSeat::getSeats().empty());
    // One error for each of the five calls above.
    ASSERT_EQ(log.messages().size(), 5u);
    EXPECT_EQ(log.messages()[0].text, "QvRoleSeat: QvApplication needs to be created before using QvRoleSeat.\n");
}
