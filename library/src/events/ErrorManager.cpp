/*
 * Keeps the log level and the switch for sending errors to the network in step between processes,
 * and passes error events on to listeners. A setter sends an event if the target may be another
 * process, and sets the value directly if this process is meant. The handlers in the other
 * processes read value and target in the order in which the setter wrote them. Level and switch
 * belong to the whole process, while each manager has its own listeners.
 */
#include "events/ErrorManager.h"

#include "Qv/ForEachRemaining.h"
#include "QvPlatform/Log.h"
#include "events/EventListenerList.h"
#include "events/EventManager.h"
#include "events/EventManagerInternal.h"
#include "events/QvErrorHandler.h"
#include "events/QvRuntimeError.h"
#include "events/QvSimEvent.h"

#include <set>

namespace QvSim {

namespace {

constexpr std::int32_t kLogMessage = 1;
constexpr std::int32_t kNoLevel = -1;

EventId const kSetLogLevelEvent = EventManagerInternal::createInternalEventId("Error Manager: Set Log Level");
EventId const kEnableNetworkDispatchEvent =
    EventManagerInternal::createInternalEventId("Error Manager: Enable  Network Dispatch");

// An empty target stands for all processes: "" and the name of this process give true, another
// name gives false.
bool isForThisProcess(std::string const& target)
{
    return target.empty() || target == QvSimEvent::me();
}

/// A request without a target is meant for every process.
std::string readTarget(EventData const& data)
{
    std::string target;
    try {
        data >> target;
    } catch (QvRuntimeError const&) {
        // The read sizes the text before filling it, so a throw may leave zeros behind, which
        // would match no process.
        target.clear();
    }
    return target;
}

/// Other processes send levels as numbers, which may be out of range.
void applyLogLevel(std::int32_t level)
{
    // Must come before the cast. A number outside the range leaves the present level as it is.
    if (level >= Qv::eLogOff && level <= Qv::eLogAll) {
        Qv::LogSetLevel(static_cast<Qv::eLogLevel>(level));
    }
}

} // namespace

class ErrorManager::Implementation
{
public:
    explicit Implementation(EventManager* eventManager)
    {
        // Without an event manager the level and the switch still work for this process, but
        // listeners get no messages.
        if (!eventManager) {
            return;
        }
        m_registrations << eventManager->registerListener(
                               kEnableNetworkDispatchEvent, this, &Implementation::onEnableNetworkDispatch)
                        << eventManager->registerListener(kSetLogLevelEvent, this, &Implementation::onSetLogLevel)
                        << eventManager->registerListener(kErrorMessageEvent, this, &Implementation::onErrorMessage);
    }

    void registerListener(Listener* listener)
    {
        if (listener) {
            // The set does not own its listeners. Adding one twice has the effect of adding it
            // once, so a single removal is enough.
            m_listeners.insert(listener);
        }
    }

    void unregisterListener(Listener* listener) { m_listeners.erase(listener); }

private:
    void onEnableNetworkDispatch(EventData const& data)
    {
        // Starts from the present value, so that a payload without the flag changes nothing.
        bool enable = QvErrorHandler::sDispatchToNetwork;
        data >> enable;
        if (isForThisProcess(readTarget(data))) {
            QvErrorHandler::sDispatchToNetwork = enable;
        }
    }

    void onSetLogLevel(EventData const& data)
    {
        std::int32_t level = kNoLevel;
        data >> level;
        if (isForThisProcess(readTarget(data))) {
            applyLogLevel(level);
        }
    }

    void onErrorMessage(EventData const& data)
    {
        std::string source;
        std::string message;
        std::int32_t level = 0;
        std::int64_t time = 0;
        // The payload has the source before the message; onMessage() takes them the other way
        // round.
        data >> source >> message >> level >> time;

        Qv::forEachRemaining(
            m_listeners, [&](Listener* listener) { listener->onMessage(kLogMessage, level, message, source, time); });
    }

    std::set<Listener*> m_listeners;
    // Declared last and so destroyed first: the callbacks end while the set of listeners still
    // exists.
    EventListenerList m_registrations;
};

ErrorManager::ErrorManager(EventManager* eventManager)
    : m_implementation(std::make_unique<Implementation>(eventManager))
    , m_eventManager(eventManager)
{
}

ErrorManager::~ErrorManager() = default;

std::int32_t ErrorManager::getLogLevel() const
{
    return Qv::LogGetLevel();
}

bool ErrorManager::isNetworkDispatchEnabled() const
{
    return QvErrorHandler::sDispatchToNetwork;
}

void ErrorManager::setLogLevel(std::int32_t level, std::string const& target)
{
    // With "" both branches run, with the name of another process only this one, and with the own
    // name only the second.
    if (m_eventManager && target != QvSimEvent::me()) {
        EventData data;
        data << level << target;
        m_eventManager->sendEvent(kSetLogLevelEvent, data);
    }
    // Set here without waiting for the event, so getLogLevel() gives a valid new level right after
    // the call.
    if (isForThisProcess(target)) {
        applyLogLevel(level);
    }
}

void ErrorManager::enableNetworkDispatch(bool enable, std::string const& target)
{
    if (m_eventManager && target != QvSimEvent::me()) {
        EventData data;
        data << enable << target;
        m_eventManager->sendEvent(kEnableNetworkDispatchEvent, data);
    }
    if (isForThisProcess(target)) {
        QvErrorHandler::sDispatchToNetwork = enable;
    }
}

void ErrorManager::registerListener(Listener* listener)
{
    m_implementation->registerListener(listener);
}

void ErrorManager::unregisterListener(Listener* listener)
{
    m_implementation->unregisterListener(listener);
}

} // namespace QvSim
