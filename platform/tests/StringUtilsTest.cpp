/*
 * Tests splitting, lowering and Base64 decoding of texts, with the edge cases written as tables of
 * input and expected result.
 */
#include "QvPlatform/StringUtils.h"

#include <gtest/gtest.h>

using namespace QvSim::StringUtils;
using Texts = std::vector<std::string>;

TEST(StringUtils, SplitsAtSeparators)
{
    EXPECT_EQ(split("/root//child /", "/", false, false), (Texts{"root", "child "}));
    // The third argument keeps empty parts and the fourth trims blanks. Trimming comes first, so
    // the part holding one blank counts as empty and vanishes in the next case.
    EXPECT_EQ(split("a, ,b;", ",;", true, true), (Texts{"a", "", "b", ""}));
    EXPECT_EQ(split("a, ,b;", ",;", false, true), (Texts{"a", "b"}));
    EXPECT_EQ(split("", "/", false, false), Texts{});
}

TEST(StringUtils, LowersLatinLettersOnly)
{
    // The two bytes C3 84 are one UTF-8 letter outside ASCII and must pass unchanged.
    EXPECT_EQ(toLowerCase("Visual-3 \xC3\x84Z"), "visual-3 \xC3\x84z");
}

TEST(StringUtils, DecodesBase64AndAnswersNothingForOtherTexts)
{
    // Missing padding and blanks or line breaks are accepted. A single character left over, as in
    // "Zm9vY", holds only 6 bits and makes no byte, so the whole text gives nothing; so does
    // padding where none belongs.
    struct
    {
        char const *text, *bytes;
    } const cases[] = {
        {"", ""},
        {"Zg==", "f"},
        {"Zm8=", "fo"},
        {"Zm8", "fo"},
        {"Zm9v", "foo"},
        {" Zm9v\r\nYmFy ", "foobar"},
        {"+/+/", "\xFB\xFF\xBF"},
        {"Z", ""},
        {"Zm9vY", ""},
        {"Zm9v=", ""},
        {"Zg==Zg==", ""},
        {"Zm9v!", ""},
        {"====", ""},
    };

    for (auto const& expected : cases) {
        EXPECT_EQ(base64Decode(expected.text), expected.bytes) << expected.text;
    }
}
