#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace QvSim::StringUtils {

/// The pieces of the text between separators, in order; each character of the second text separates. Empty pieces are
/// left out unless asked for; trimming takes the white space off both ends of each piece first.
std::vector<std::string> split(
    std::string_view text, std::string_view separators, bool keepEmptyPieces = false, bool trimPieces = false);

/// Changes the letters A to Z only, so that the result does not depend on the language settings.
std::string toLowerCase(std::string_view text);

/// The bytes that the text stands for. White space is skipped and the padding may be missing; a text that is no Base64
/// gives an empty result.
std::string base64Decode(std::string_view text);

} // namespace QvSim::StringUtils
