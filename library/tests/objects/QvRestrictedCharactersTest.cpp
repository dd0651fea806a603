/*
 * Checks both outcomes of cleaning a name: forbidden characters are swapped one for one and
 * reported together in a single trace message, while a name without them comes back unchanged and
 * unlogged.
 */
#include "objects/QvRestrictedCharacters.h"

#include "RecordedLog.h"

#include <gtest/gtest.h>

using namespace QvSim;

TEST(QvRestrictedCharacters, ReplacesAndReportsEachOne)
{
    RecordedLog const log;
    EXPECT_EQ(replaceRestrictedCharacters("a:b*c%s", '_'), "a_b_c%s");
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].level, Qv::eLogTrace);
    EXPECT_EQ(log.messages()[0].text,
        "Replaced invalid character ':' with '_'. Replaced invalid character '*' with '_'. "
        "Complete name was: a:b*c%s New name is: a_b_c%s.\n");
    // The restricted set itself serves as input: its nine characters give nine underscores, so a
    // character added to the set changes this length too.
    EXPECT_EQ(replaceRestrictedCharacters(getRestrictedCharacters(), '_'), "_________");
}

TEST(QvRestrictedCharacters, LeavesOtherNamesAlone)
{
    RecordedLog const log;
    for (std::string const name : {"", "Seat 1_(a)", "Stra\xC3\x9F!"}) {
        EXPECT_FALSE(hasRestrictedCharacters(name));
        EXPECT_EQ(replaceRestrictedCharacters(name, '_'), name);
    }
    EXPECT_TRUE(log.messages().empty());
    EXPECT_EQ(getRestrictedCharacters(), "\\:*?\"/<>|");
    EXPECT_TRUE(hasRestrictedCharacters("a|"));
}
