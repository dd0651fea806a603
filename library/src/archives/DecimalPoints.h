#pragma once

#include <string>
#include <string_view>

namespace QvPersistence {

/// JsonCpp reads decimal points as the host's locale has them. So numbers are rewritten without: 0.25 becomes 025e-2.
/// Texts, comments and line breaks of the document stay, so that messages name the right lines.
std::string removeDecimalPoints(std::string_view document);

} // namespace QvPersistence
