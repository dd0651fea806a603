/*
 * Checks the conversion between UTF-8 and wide strings that hold one whole code point per element.
 * Valid text survives both ways, and what is no code point is left out while the text around it is
 * kept.
 */
#include "Qv/UtfConversion.h"

#include <gtest/gtest.h>

namespace {

using namespace QvSim::StringUtils;

TEST(UtfConversion, ConvertsWholeTextsBothWays)
{
    // Code points at both ends of every length of an encoding.
    std::wstring const wide{
        L'a', 0x7F, 0x80, 0x7FF, 0x800, 0xD7FF, 0xE000, 0xFFFF, 0x10000, 0x1F600, 0x10FFFF, L'\0', L'z'};
    // The length is given because the text has a zero after 30 bytes, where a constructor without
    // a length would stop.
    std::string const bytes("a\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xED\x9F\xBF\xEE\x80\x80\xEF\xBF\xBF\xF0\x90\x80\x80"
                            "\xF0\x9F\x98\x80\xF4\x8F\xBF\xBF\0z",
        32);
    EXPECT_EQ(UTF8toUTF16(bytes), wide);
    EXPECT_EQ(UTF16toUTF8(wide), bytes);
}

TEST(UtfConversion, SkipsBytesThatAreNoText)
{
    struct
    {
        char const* what;
        std::string bytes;
        std::wstring expected;
    } const cases[] = {
        {"an overlong zero", "a\xC0\x80z", L"az"},
        {"an overlong slash in three bytes", "a\xE0\x80\xAFz", L"az"},
        {"an encoded surrogate", "a\xED\xA0\x80z", L"az"},
        {"a value past the last code point", "a\xF4\x90\x80\x80z", L"az"},
        {"bytes that lead nothing", "a\x80\xBF\xF5\xFFz", L"az"},
        {"a sequence broken by another character, which goes with it", "a\xE2\x28\xA1z", L"az"},
        {"a sequence cut by the end", "az\xF0\x9F\x98", L"az"},
    };

    for (auto const& test : cases) {
        EXPECT_EQ(UTF8toUTF16(test.bytes), test.expected) << test.what;
    }
}

TEST(UtfConversion, SkipsValuesThatAreNoCodePoints)
{
    // In UTF-16 the pair 0xD83D, 0xDE00 would mean 0x1F600. Here the two are not joined, and each
    // is skipped like the values past 0x10FFFF.
    std::wstring const text{L'a', 0xD83D, 0xDE00, 0x110000, static_cast<wchar_t>(-1), L'z'};
    EXPECT_EQ(UTF16toUTF8(text), "az");
}

} // namespace
