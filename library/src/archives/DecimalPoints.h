#pragma once

#include <string>
#include <string_view>

namespace QvPersistence {

/// The JSON library reads real numbers as the host's locale has them. Without a decimal point they mean the same
/// everywhere: 0.25 becomes 025e-2. Texts and comments of the document stay as they are, and so do its lines: messages
/// about it name the right ones.
std::string removeDecimalPoints(std::string_view document);

} // namespace QvPersistence
