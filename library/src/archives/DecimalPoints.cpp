/*
 * Copies a JSON document in one pass while rewriting its numbers that have a decimal point. The
 * character at the current position selects a helper that finds where a text, comment or number
 * ends, and the next step starts there. Texts and comments are skipped as a whole, so digits
 * inside them are never taken for numbers.
 */
#include "DecimalPoints.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <string_view>
#include <system_error>

namespace QvPersistence {
namespace {

std::size_t endOfText(std::string_view document, std::size_t quote)
{
    std::size_t next = quote + 1;
    while (next < document.size() && document[next] != '"') {
        // A backslash takes the next character with it, so an escaped quote does not end the text.
        next += document[next] == '\\' ? 2 : 1;
    }
    // Without a closing quote, or after a final backslash, the result is capped at the document's
    // end.
    return std::min(next + 1, document.size());
}

std::size_t endOfComment(std::string_view document, std::size_t slash)
{
    std::string_view const opening = document.substr(slash, 2);
    if (opening != "//" && opening != "/*") {
        return slash + 1;
    }
    std::string_view const closing = opening == "//" ? "\n" : "*/";
    std::size_t const end = document.find(closing, slash + opening.size());
    return end == document.npos ? document.size() : end + closing.size();
}

std::size_t endOfDigits(std::string_view document, std::size_t next)
{
    return std::min(document.find_first_not_of("0123456789", next), document.size());
}

/// 0 when there is no exponent; null when it is no number or too great.
std::optional<int> readExponent(std::string_view document, std::size_t& next)
{
    if (next == document.size() || (document[next] != 'e' && document[next] != 'E')) {
        return 0;
    }
    // from_chars accepts a minus sign but no plus, so a plus is stepped over here.
    next += document.substr(next + 1).starts_with('+') ? 2 : 1;
    int exponent = 0;
    auto const [end, error] = std::from_chars(document.data() + next, document.data() + document.size(), exponent);
    next = static_cast<std::size_t>(end - document.data());
    return error == std::errc() ? std::optional(exponent) : std::nullopt;
}

/// Answers where the number ends. A faulty number is copied as it is, so that the reader refuses it.
std::size_t copyNumber(std::string_view document, std::size_t first, std::string& copy)
{
    std::size_t const point = endOfDigits(document, first);
    std::size_t next = point;
    if (point < document.size() && document[point] == '.') {
        next = endOfDigits(document, point + 1);
        std::string_view const fraction = document.substr(point + 1, next - point - 1);
        if (std::optional<int> const exponent = readExponent(document, next)) {
            copy.append(document, first, point - first).append(fraction);
            // The fraction's length is made signed first, as an unsigned subtraction would wrap
            // below zero. 1.5e3 has one fraction digit and gives 15e2.
            copy += 'e' + std::to_string(*exponent - static_cast<long>(fraction.size()));
            return next;
        }
    }
    copy.append(document, first, next - first);
    return next;
}

} // namespace

std::string removeDecimalPoints(std::string_view document)
{
    std::string copy;
    // Copies can grow: 0.5 becomes 05e-1, two characters more.
    copy.reserve(document.size() + document.size() / 4);
    for (std::size_t next = 0; next < document.size();) {
        std::size_t const start = next;
        if (document[start] >= '0' && document[start] <= '9') {
            next = copyNumber(document, start, copy);
            continue;
        }
        switch (document[start]) {
        case '"':
            next = endOfText(document, start);
            break;
        case '/':
            next = endOfComment(document, start);
            break;
        default:
            // A minus sign is copied here, and its digits follow in the next round.
            ++next;
            break;
        }
        copy.append(document, start, next - start);
    }
    return copy;
}

} // namespace QvPersistence
