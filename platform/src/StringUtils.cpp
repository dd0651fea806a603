/*
 * Cuts, lowers and decodes text by fixed ASCII rules, so the locale has no influence. The
 * functions share no state except one constant list of white space, which both the trimming of
 * pieces and the decoder consult.
 */
#include "QvPlatform/StringUtils.h"

#include <algorithm>
#include <cstdint>

namespace QvSim::StringUtils {
namespace {

constexpr std::string_view kWhiteSpace = " \t\r\n\v\f";

std::string_view trim(std::string_view text)
{
    std::size_t const first = text.find_first_not_of(kWhiteSpace);
    if (first == std::string_view::npos) {
        return {};
    }
    return text.substr(first, text.find_last_not_of(kWhiteSpace) - first + 1);
}

} // namespace

std::vector<std::string> split(
    std::string_view text, std::string_view separators, bool keepEmptyPieces, bool trimPieces)
{
    std::vector<std::string> pieces;
    std::size_t begin = 0;
    while (begin <= text.size()) {
        // Without a further separator the search gives npos, and min() turns it into the end of
        // the text. The last piece then sets begin to size() + 1, which ends the loop. So "a,"
        // gives "a" and an empty piece, and an empty text gives one empty piece, if these are
        // kept.
        std::size_t const end = std::min(text.find_first_of(separators, begin), text.size());
        std::string_view piece = text.substr(begin, end - begin);
        if (trimPieces) {
            piece = trim(piece);
        }
        if (keepEmptyPieces || !piece.empty()) {
            pieces.emplace_back(piece);
        }
        begin = end + 1;
    }
    return pieces;
}

std::string toLowerCase(std::string_view text)
{
    std::string lower(text);
    for (char& character : lower) {
        if (character >= 'A' && character <= 'Z') {
            character = static_cast<char>(character - 'A' + 'a');
        }
    }
    return lower;
}

std::string base64Decode(std::string_view text)
{
    constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3);
    std::uint32_t pending = 0;
    std::size_t digits = 0;
    std::size_t padding = 0;
    for (char const character : text) {
        if (kWhiteSpace.find(character) != std::string_view::npos) {
            continue;
        }
        if (character == '=') {
            ++padding;
            continue;
        }
        std::size_t const value = kDigits.find(character);
        if (value == std::string_view::npos || padding > 0) {
            return {};
        }
        pending = pending << 6 | static_cast<std::uint32_t>(value);
        if (++digits % 4 != 1) { // The first digit of four fills no byte yet.
            // After the second, third and fourth digit 4, 2 and 0 bits belong to the next byte.
            // "TWE=" begins with 19 and 22: 19 * 64 + 22 = 1238, and 1238 >> 4 = 77 is "M".
            std::size_t const spareBits = (4 - digits % 4) % 4 * 2;
            bytes += static_cast<char>(pending >> spareBits & 0xFF);
        }
    }
    // Padding may be missing, but where it stands it must fill up the last four: "TQ" and "TQ=="
    // give "M", "TQ=" gives nothing. A single digit left over has six bits, too few for a byte.
    bool const paddingFits = padding == 0 || (padding <= 2 && (digits + padding) % 4 == 0);
    return digits % 4 != 1 && paddingFits ? bytes : std::string();
}

} // namespace QvSim::StringUtils
