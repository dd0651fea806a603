/*
 * Converts text between UTF-8 and wide strings with Boost.Locale; malformed input is dropped from
 * the result instead of raising an exception.
 */
#include "Qv/UtfConversion.h"

#include <boost/locale/encoding_utf.hpp>

namespace QvSim::StringUtils {

std::wstring UTF8toUTF16(std::string const& text)
{
    return boost::locale::conv::utf_to_utf<wchar_t>(text, boost::locale::conv::skip);
}

std::string UTF16toUTF8(std::wstring const& text)
{
    return boost::locale::conv::utf_to_utf<char>(text, boost::locale::conv::skip);
}

} // namespace QvSim::StringUtils
