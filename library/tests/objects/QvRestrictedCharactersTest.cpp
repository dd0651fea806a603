#include "objects/QvRestrictedCharacters.h"

#include "QvPlatform/Log.h"

#include <cstdio>
#include <gtest/gtest.h>

using namespace QvSim;

namespace {

std::string g_trace;

void recordTrace(Qv::eLogLevel level, const char* format, va_list arguments)
{
    char text[1024];
    std::vsnprintf(text, sizeof text, format, arguments);
    g_trace += (level == Qv::eLogTrace ? "" : "not a trace: ") + std::string(text);
}

class QvRestrictedCharactersTest : public testing::Test
{
protected:
    void SetUp() override
    {
        g_trace.clear();
        m_level = Qv::LogGetLevel();
        m_handler = Qv::LogSetHandler(recordTrace);
        Qv::LogSetLevel(Qv::eLogAll);
    }

    void TearDown() override
    {
        Qv::LogSetHandler(m_handler);
        Qv::LogSetLevel(m_level);
    }

private:
    Qv::eLogLevel m_level;
    Qv::LogHandler m_handler;
};

TEST_F(QvRestrictedCharactersTest, ReplacesAndReportsEachOne)
{
    EXPECT_EQ(replaceRestrictedCharacters("a:b*c%s", '_'), "a_b_c%s");
    EXPECT_EQ(g_trace, "Replaced invalid character ':' with '_'. Replaced invalid character '*' with '_'. "
                       "Complete name was: a:b*c%s New name is: a_b_c%s.\n");
    EXPECT_EQ(replaceRestrictedCharacters(getRestrictedCharacters(), '_'), "_________");
}

TEST_F(QvRestrictedCharactersTest, LeavesOtherNamesAlone)
{
    for (const std::string name : {"", "Seat 1_(a)", "Stra\xC3\x9F!"}) {
        EXPECT_FALSE(hasRestrictedCharacters(name));
        EXPECT_EQ(replaceRestrictedCharacters(name, '_'), name);
    }
    EXPECT_EQ(g_trace, "");
    EXPECT_EQ(getRestrictedCharacters(), "\\:*?\"/<>|");
    EXPECT_TRUE(hasRestrictedCharacters("a|"));
}

} // namespace
