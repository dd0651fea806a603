#pragma once

#include <string>

/// The nine characters that may not stand in the names of named objects and extensions: \ : * ? " / < > |
/// Any thread may call.
namespace QvSim {

bool hasRestrictedCharacters(std::string const& name);

std::string getRestrictedCharacters();

/// The name with every restricted character replaced. What was replaced goes to the trace log.
std::string replaceRestrictedCharacters(std::string const& name, char replacement);

} // namespace QvSim
