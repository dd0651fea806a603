#pragma once

#include "QvData/DelegateConnection.h"
#include "QvPlatform/Log.h"
#include "events/EventId.h"

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <functional>
#include <string>

namespace QvSim {

class EventManager;

/// The event that carries a log message: source, message, level (32 bits) and time (64 bits, seconds since the epoch).
extern EventId const kErrorMessageEvent;

/// The log handler while an application exists. Writes each message to the log file and the console and publishes it as
/// an event. An error then throws QvRuntimeError at the code that logged it; a fatal message ends the process.
///
/// Any thread may log. The application installs and removes the handler and sets the event manager.
class QvErrorHandler
{
public:
    static void Register();
    static void Unregister();

    /// Where messages are published; null ends that.
    static void setEventManager(EventManager* manager);

    /// Calls back for error and fatal messages, on the thread that logs, until the handler is removed. Destroying the
    /// connection waits until no other thread is in such a call.
    static QvData::DelegateConnection registerListener(std::function<void(std::string const&)> callback);

    static void setLogFile(std::string const& prefix);
    static std::string getLogFile();

    static void LogHandler(Qv::eLogLevel level, char const* format, va_list arguments);
    static void _dispatchError(int level, std::string const& message, std::int64_t time);

    static std::atomic<bool> sLogToConsole;
    /// While false, only errors and fatal messages are sent to the other processes.
    static std::atomic<bool> sDispatchToNetwork;
};

} // namespace QvSim
