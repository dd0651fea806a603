/*
 * Replaces the log handler and turns messages into lines in the log file, optional console output
 * and events. Errors and fatal messages also reach registered listeners; after that an error is
 * thrown as QvRuntimeError, and a fatal message ends the process. Register() has to come before
 * registerListener(), which stores a listener only while the handler is installed. One mutex
 * guards the shared state, and it is released before events are sent.
 */
#include "events/QvErrorHandler.h"

#include "Qv/CallsUnderWay.h"
#include "Qv/DepthGuard.h"
#include "QvPlatform/LogFile.h"
#include "QvPlatform/Mutex.h"
#include "QvPlatform/QvThread.h"
#include "events/EventManagerInternal.h"
#include "events/QvEventDispatcher.h"
#include "events/QvRuntimeError.h"
#include "events/QvSimEvent.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace QvSim {

EventId const kErrorMessageEvent = EventManagerInternal::createInternalEventId("Error Manager: Error Message");

std::atomic<bool> QvErrorHandler::sLogToConsole = true;
// Matters only for messages less severe than an error: _dispatchError() sends errors and fatal
// messages to the network even when this is false.
std::atomic<bool> QvErrorHandler::sDispatchToNetwork = true;

namespace {

/// One registration. The handler holds the only lasting reference.
class ErrorListener : public QvData::implementation::NoTypeDelegateCB
{
public:
    explicit ErrorListener(std::function<void(std::string const&)> callback)
        : m_callback(std::move(callback))
    {
    }

    void hear(std::string const& message) const
    {
        // Checked at the time of the call, because callErrorListeners() works on a copy of the
        // list that may be older than a disconnection.
        if (m_connected) {
            m_callback(message);
        }
    }

private:
    std::function<void(std::string const&)> m_callback;
};

using ErrorListeners = std::vector<Qv::QvSmartPtr<ErrorListener>>;

constexpr std::size_t kBufferSize = 4096;
constexpr std::uint32_t kMillisecondsBeforeExit = 3000;
/// How deep published messages may be nested. A message that is logged deeper is only written: a listener that logs
/// would otherwise cause messages without end.
constexpr int kDeepestPublished = 2;

/// Never destroyed, because a listener may be removed while an application ends on another thread.
struct State
{
    QvPlatform::Mutex mutex;
    std::shared_ptr<EventManagerInternal> eventManager;
    ErrorListeners listeners;
    Qv::CallsUnderWay<ErrorListener> calls;
    bool installed = false;
    Qv::LogHandler replacedHandler = nullptr;
    std::string lastMessage;
};

State& state()
{
    static State& instance = *new State;
    return instance;
}

char const* prefixOf(Qv::eLogLevel level)
{
    switch (level) {
    case Qv::eLogFatal:
        return "FATAL - ";
    case Qv::eLogError:
        return "ERROR - ";
    case Qv::eLogWarn:
        return "WARN - ";
    case Qv::eLogInfo:
        return "INFO - ";
    case Qv::eLogDebug:
        return "DEBUG - ";
    case Qv::eLogTrace:
        return "TRACE - ";
    default:
        return "";
    }
}

std::string formatMessage(Qv::eLogLevel level, char const* format, va_list arguments)
{
    char buffer[kBufferSize];
    int const prefixLength = std::snprintf(buffer, sizeof buffer, "%s", prefixOf(level));
    // The size includes the terminating null. After "ERROR - ", which has 8 characters, 4096 - 1 -
    // 8 = 4087 bytes are left, so at most 4086 characters of the text are kept and the rest is
    // cut.
    std::vsnprintf(
        buffer + prefixLength, sizeof buffer - 1 - static_cast<std::size_t>(prefixLength), format, arguments);
    std::string message(buffer);
    if (!message.ends_with('\n')) {
        message += '\n';
    }
    return message;
}

void writeLine(std::string const& message, std::time_t time)
{
    char text[32];
    std::string line(ctime_r(&time, text));
    line.pop_back(); // The newline that ctime_r() adds.
    line += " - " + message;
    Qv::printToLogFile(line);
    if (QvErrorHandler::sLogToConsole) {
        std::fputs(line.c_str(), stderr);
    }
}

// The caller has to hold the mutex.
bool isRegistered(Qv::QvSmartPtr<ErrorListener> const& listener)
{
    ErrorListeners const& listeners = state().listeners;
    return std::find(listeners.begin(), listeners.end(), listener) != listeners.end();
}

void callErrorListeners(std::string const& message)
{
    State& self = state();
    ErrorListeners listeners; // Destroyed after the unlock: a callback may hold objects that lock.
    std::unique_lock lock(self.mutex);
    listeners = self.listeners;
    for (auto const& listener : listeners) {
        // The list may change between two calls, so each entry of the copy is looked up again.
        // With A and B in the copy, B is skipped if it has been removed by the time A's call
        // returns.
        if (isRegistered(listener)) {
            self.calls.call(lock, listener.get(), [&] { listener->hear(message); });
        }
    }
}

/// Returns when no other thread is in a call to the listener. The caller has to hold a reference to it.
void removeErrorListener(ErrorListener* listener)
{
    State& self = state();
    std::unique_lock lock(self.mutex);
    // Erased before the wait, so that callErrorListeners() starts no new call to the listener
    // while this thread waits for the present ones.
    std::erase(self.listeners, listener);
    self.calls.waitForOthers(lock, listener);
}

/// Must not throw: callers of LogWarn() do not expect it, and LogError() throws its own message later. A QvRuntimeError
/// is in the log already; any other exception is written there now.
void publish(Qv::eLogLevel level, std::string const& message, std::time_t time)
{
    try {
        QvErrorHandler::_dispatchError(level, message, time);
    } catch (QvRuntimeError const&) {
    } catch (std::exception const& error) {
        writeLine("WARN - The next message could not be published: " + std::string(error.what()) + "\n", time);
    }
}

/// Ends the process without destructors, because other threads still run and use the objects.
[[noreturn]] void endProcess()
{
    try {
        QvEventDispatcher::_dispatchLastRemoteEvents();
    } catch (std::exception const&) { // The process ends all the same.
    }
    // _Exit() stops all other threads at once, so whatever they still have to send must go out
    // during this pause.
    Qv::QvThreadSleep(kMillisecondsBeforeExit);
    // _Exit() need not flush the C streams, so buffered output could be lost without this.
    std::fflush(stdout);
    std::_Exit(1);
}

} // namespace

void QvErrorHandler::Register()
{
    State& self = state();
    {
        std::lock_guard const lock(self.mutex);
        // Without this check a second call would save LogHandler() as the replaced handler, and
        // Unregister() would put that back instead of the original one.
        if (!self.installed) {
            self.replacedHandler = Qv::LogSetHandler(&LogHandler);
            self.installed = true;
        }
    }
    // A static initializer runs once, so repeated calls add a single exit handler. Unregister()
    // returns early if it has already been called by then.
    static bool const unregistersAtExit = std::atexit(&Unregister) == 0;
    static_cast<void>(unregistersAtExit);
}

void QvErrorHandler::Unregister()
{
    State& self = state();
    ErrorListeners listeners; // As in callErrorListeners().
    std::lock_guard const lock(self.mutex);
    if (!self.installed) {
        return;
    }
    listeners.swap(self.listeners);
    Qv::LogSetHandler(std::exchange(self.replacedHandler, nullptr));
    self.installed = false;
    // Otherwise the first message after a new Register() would not be sent as an event if it
    // equalled the last one before.
    self.lastMessage.clear();
}

void QvErrorHandler::setEventManager(EventManager* manager)
{
    // Built before the lock is taken, because the constructor may log an error and LogHandler()
    // needs the same mutex. After the swap this variable holds the old wrapper, which is released
    // only after the unlock. A null manager turns the events off.
    auto wrapper = manager ? std::make_shared<EventManagerInternal>(manager) : nullptr;
    std::lock_guard const lock(state().mutex);
    state().eventManager.swap(wrapper);
}

QvData::DelegateConnection QvErrorHandler::registerListener(std::function<void(std::string const&)> callback)
{
    Qv::QvSmartPtr<ErrorListener> const listener(new ErrorListener(std::move(callback)));
    // Captures a plain pointer, because a counted reference stored inside the listener would keep
    // it alive forever.
    listener->m_remove = [identity = listener.get()] { removeErrorListener(identity); };
    std::lock_guard const lock(state().mutex);
    // If the handler is not installed, the callback is dropped and hears nothing, even after a
    // later Register().
    if (state().installed) {
        state().listeners.push_back(listener);
    }
    return QvData::DelegateConnection(listener.get());
}

void QvErrorHandler::setLogFile(std::string const& prefix)
{
    Qv::setLogFile(prefix);
}

std::string QvErrorHandler::getLogFile()
{
    return Qv::getLogFile();
}

void QvErrorHandler::LogHandler(Qv::eLogLevel level, char const* format, va_list arguments)
{
    // Higher levels are less severe. An error that is filtered out here neither throws nor ends
    // the process.
    if (level > Qv::LogGetLevel()) {
        return;
    }
    thread_local int depth = 0;
    Qv::DepthGuard const deeper(depth);
    // Counted per thread: an ordinary message has depth 1, one logged by a listener during it has
    // depth 2, and both are published. At depth 3 a message is only written, though an error still
    // throws.
    bool const isPublished = depth <= kDeepestPublished;

    std::string const message = formatMessage(level, format, arguments);
    std::time_t const now = std::time(nullptr);
    if (isPublished) {
        // Comes before writeLine(), so whatever is logged on this thread while publishing stands
        // above the message in the log.
        publish(level, message, now);
    }
    writeLine(message, now);

    if (level == Qv::eLogError || level == Qv::eLogFatal) {
        if (isPublished) {
            callErrorListeners(message);
        }
        if (level == Qv::eLogFatal) {
            endProcess();
        }
        throw QvRuntimeError(message);
    }
}

void QvErrorHandler::_dispatchError(int level, std::string const& message, std::int64_t time)
{
    State& self = state();
    std::shared_ptr<EventManagerInternal> manager;
    {
        std::lock_guard const lock(self.mutex);
        manager = self.eventManager;
        // Drops only direct repeats: A, A, B, A is sent as A, B, A. The text includes the level
        // prefix, so the same words at another level count as new.
        if (!manager || message == self.lastMessage) {
            return;
        }
        self.lastMessage = message;
    }
    EventData data;
    data << QvSimEvent::me() << message << level << time;
    // Sent without the lock, because a listener that logs comes back to this function. The local
    // copy of the pointer keeps the manager alive if setEventManager() replaces it meanwhile.
    manager->sendEventLocally(kErrorMessageEvent, data);
    if (sDispatchToNetwork || level <= Qv::eLogError) {
        manager->sendEventRemotelyImmediately(kErrorMessageEvent, data);
    }
}

} // namespace QvSim
