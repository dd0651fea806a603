#pragma once

#include <cstdarg>

/// Logging with printf-style formats. Any thread may log.
///
/// A message passes when its level is at most the current one; below that nothing is formatted. The installed handler
/// decides what happens to it, and may throw: no lock of the platform is held while it runs. LogFile.h keeps the log
/// file.
namespace Qv {

enum eLogLevel
{
    eLogOff,
    eLogFatal,
    eLogError,
    eLogWarn,
    eLogInfo,
    eLogDebug,
    eLogTrace,
    eLogAll
};

using LogHandler = void (*)(eLogLevel level, char const* format, va_list arguments);

void LogTrace(char const* format, ...) __attribute__((format(printf, 1, 2)));
void LogDebug(char const* format, ...) __attribute__((format(printf, 1, 2)));
void LogInfo(char const* format, ...) __attribute__((format(printf, 1, 2)));
void LogWarn(char const* format, ...) __attribute__((format(printf, 1, 2)));
/// While an application exists, its handler (QvErrorHandler) throws QvRuntimeError here: nothing behind the call runs.
/// Without an application the message is only printed. Use LogErrorNoThrow where the code has to go on.
void LogError(char const* format, ...) __attribute__((format(printf, 1, 2)));
/// While an application exists, this ends the process.
void LogFatal(char const* format, ...) __attribute__((format(printf, 1, 2)));

/// LogError for places that must go on (destructors, clean-up): what the handler throws ends here.
void LogErrorNoThrow(char const* format, ...) noexcept __attribute__((format(printf, 1, 2)));

/// Installs a handler and returns the one that it replaces. Null installs the default: a line on the error stream. An
/// application replaces the handler by its own for as long as it lives.
LogHandler LogSetHandler(LogHandler handler);

eLogLevel LogGetLevel();
void LogSetLevel(eLogLevel level);

} // namespace Qv
