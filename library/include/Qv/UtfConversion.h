#pragma once

#include <string>

/// Conversions between UTF-8 and wide strings of one code point an element. Pure functions for any thread; what is no
/// valid text is left out of the result, nothing is thrown.
namespace QvSim::StringUtils {

std::wstring UTF8toUTF16(std::string const& text);

/// Surrogates are no code points: a pair of them is left out, not joined.
std::string UTF16toUTF8(std::wstring const& text);

} // namespace QvSim::StringUtils
