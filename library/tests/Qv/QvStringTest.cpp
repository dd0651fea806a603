/*
 * Checks that a string of fixed size cuts long texts, takes null as empty and clears the bytes
 * behind a shorter text.
 */
#include "Qv/QvString.h"

#include <gtest/gtest.h>
#include <string>

namespace {

TEST(QvString, HoldsWhatFits)
{
    std::string const text = std::string(511, 'a') + std::string(89, 'b');
    // Of the 600 characters 511 fit, since one of the 512 bytes ends the text.
    Qv::QvString<512> string(text);
    EXPECT_EQ(string.c_str(), std::string(511, 'a'));
    string = static_cast<char const*>(nullptr);
    EXPECT_STREQ(string.c_str(), "");
}

TEST(QvString, ComparesTextsAndLeavesNothingOfFormerOnes)
{
    Qv::QvString<8> string("abcdefg");
    // The new text lies inside the string's own buffer.
    string = string.c_str() + 5;
    EXPECT_EQ(string, "fg");
    EXPECT_EQ(std::string(string.c_str(), 8), std::string("fg\0\0\0\0\0\0", 8)) << "files store all bytes";
}

} // namespace
