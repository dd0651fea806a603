#pragma once

namespace Qv {

/// Reports a condition that does not hold, as a warning, and returns: the caller goes on either way.
/// The code tells kinds of assertions apart in the log.
void QvAssertImplementation(char const* file, int line, bool condition, char const* message, int code);

} // namespace Qv
