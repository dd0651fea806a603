#pragma once

#include <string>

/// The nine characters that may not stand in the names of named objects and extensions: \ : * ? " / < > |
/// Any thread may call.
namespace QvSim {

bool hasRestrictedCharacters(const std::string& name);

std::string getRestrictedCharacters();

/// The name with every restricted character replaced. What was replaced goes to the trace log.
std::string replaceRestrictedCharacters(const std::string& name, char replacement);

} // namespace QvSim
