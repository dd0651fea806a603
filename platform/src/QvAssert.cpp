/*
 * Reports a failed condition as a warning and returns, so the caller carries on.
 */
#include "QvPlatform/QvAssert.h"

#include "QvPlatform/Log.h"

namespace Qv {

void QvAssertImplementation(char const* file, int line, bool condition, char const* message, int code)
{
    if (!condition) {
        LogWarn("Assertion failed (%d) at %s:%d: %s", code, file, line, message);
    }
}

} // namespace Qv
