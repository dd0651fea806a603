/*
 * Sends printf-style messages to one replaceable handler, provided that their level does not lie
 * above a shared threshold. The handler receives the format and the arguments unformatted, so it
 * decides on the text as well as on the destination. Both settings are atomics, so threads can log
 * while another thread changes them.
 */
#include "QvPlatform/Log.h"

#include <atomic>
#include <cstdio>

namespace Qv {
namespace {

void writeToErrorStream(eLogLevel, char const* format, va_list arguments)
{
    std::vfprintf(stderr, format, arguments);
}

std::atomic<LogHandler> sHandler{&writeToErrorStream};
std::atomic<eLogLevel> sLevel{eLogInfo};

} // namespace

LogHandler LogSetHandler(LogHandler handler)
{
    // Null stands for the default handler, so the stored pointer is never null and the log
    // functions call it without a check. The caller gets the former handler and can put it back
    // later.
    return sHandler.exchange(handler ? handler : &writeToErrorStream);
}

eLogLevel LogGetLevel()
{
    // Relaxed order is enough, because the level guards no other data: a message sent during a
    // change may still be judged by the old threshold.
    return sLevel.load(std::memory_order_relaxed);
}

void LogSetLevel(eLogLevel level)
{
    sLevel.store(level, std::memory_order_relaxed);
}

// One body for the six levels. va_end on the way out of a throwing handler does nothing on this platform.
#define QV_LOG_FUNCTION(name, level)                                                                                   \
    void name(char const* format, ...)                                                                                 \
    {                                                                                                                  \
        if (LogGetLevel() < level) {                                                                                   \
            return;                                                                                                    \
        }                                                                                                              \
        va_list arguments;                                                                                             \
        va_start(arguments, format);                                                                                   \
        sHandler.load(std::memory_order_acquire)(level, format, arguments);                                            \
        va_end(arguments);                                                                                             \
    }

QV_LOG_FUNCTION(LogTrace, eLogTrace)
QV_LOG_FUNCTION(LogDebug, eLogDebug)
QV_LOG_FUNCTION(LogInfo, eLogInfo)
QV_LOG_FUNCTION(LogWarn, eLogWarn)
QV_LOG_FUNCTION(LogError, eLogError)
QV_LOG_FUNCTION(LogFatal, eLogFatal)

#undef QV_LOG_FUNCTION

void LogErrorNoThrow(char const* format, ...) noexcept
{
    // The same test as in the macro above, before the argument list is started.
    if (LogGetLevel() < eLogError) {
        return;
    }
    va_list arguments;
    va_start(arguments, format);
    try {
        // An exception that left this noexcept function would end the program, so it stops here.
        sHandler.load(std::memory_order_acquire)(eLogError, format, arguments);
    } catch (...) { // The handler has written the message, and throws only to end the caller.
    }
    // Placed behind the handlers, so that it runs whether or not the log handler has thrown.
    va_end(arguments);
}

} // namespace Qv
