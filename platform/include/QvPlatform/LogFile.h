#pragma once

#include <string>

/// The log file of this process. Any thread may call. Nothing is written until a file is set.
namespace Qv {

/// Takes the path and the beginning of the name: "/var/log/node" logs to "/var/log/node.log". What is there already is
/// kept, new lines follow it. An empty text ends the logging to a file.
void setLogFile(std::string const& prefix);

/// The path of the file that is written, or an empty text when there is none.
std::string getLogFile();

/// Appends the text as it stands and hands it to the system at once, so that it outlives a crash of this process.
void printToLogFile(std::string const& text);

} // namespace Qv
