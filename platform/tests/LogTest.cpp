/*
 * Checks which messages reach the log handler, what happens when it throws, and how a failed
 * assertion is reported.
 */
#include "QvPlatform/Log.h"

#include "QvPlatform/QvAssert.h"
#include "RecordedLog.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

// Each text is the number of its level, so a test can compare the two.
void logAtEachLevel()
{
    Qv::LogFatal("%d", 1);
    Qv::LogError("%d", 2);
    Qv::LogWarn("%d", 3);
    Qv::LogInfo("%d", 4);
    Qv::LogDebug("%d", 5);
    Qv::LogTrace("%d", 6);
}

} // namespace

TEST(Log, PassesTheMessagesUpToTheCurrentLevel)
{
    for (int level = Qv::eLogOff; level <= Qv::eLogAll; ++level) {
        RecordedLog const log(static_cast<Qv::eLogLevel>(level));
        logAtEachLevel();
        // At level 3 the messages 1 to 3 arrive. Only six are sent, so a higher level than 6
        // brings no more.
        ASSERT_EQ(log.messages().size(), std::min<std::size_t>(level, 6)) << "level " << level;
        for (auto const& message : log.messages()) {
            EXPECT_EQ(message.text, std::to_string(message.level));
        }
    }
}

TEST(Log, LetsTheHandlerThrowExceptWhereTheCallerMustGoOn)
{
    auto const former =
        Qv::LogSetHandler([](Qv::eLogLevel, char const*, va_list) { throw std::runtime_error("reported"); });
    EXPECT_THROW(Qv::LogError("x"), std::runtime_error);
    // The handler throws here too, and an exception that got out would fail the test.
    Qv::LogErrorNoThrow("x");
    // Otherwise later tests would log to a handler that throws.
    Qv::LogSetHandler(former);
}

TEST(Assertion, ReportsOnlyAFalseConditionAndNeverAsAnError)
{
    RecordedLog const log;
    Qv::QvAssertImplementation("file", 7, true, "fine\n", 999);
    // The percent sign must come through as text.
    Qv::QvAssertImplementation("file", 7, false, "100% wrong\n", 999);
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].level, Qv::eLogWarn);
    EXPECT_EQ(log.messages()[0].text, "Assertion failed (999) at file:7: 100% wrong\n");
}
