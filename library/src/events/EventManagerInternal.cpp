/*
 * Forwards event calls to the implementation behind an EventManager pointer. Registration and
 * sendEvent() need the instance that the constructor finds by a cast. The other sends and the
 * creation of ids call static functions, so they work whatever manager the object was built with.
 */
#include "events/EventManagerInternal.h"

#include "QvPlatform/Log.h"
#include "events/EventManagerImplementation.h"

#include <utility>

namespace QvSim {

EventManagerInternal::EventManagerInternal(EventManager* manager)
    : m_manager(dynamic_cast<EventManagerImplementation*>(manager))
{
    // The cast gives null for a null manager and for one of another class. While QvErrorHandler is
    // installed, LogError() can throw, and then no object is created.
    if (!m_manager) {
        Qv::LogError("EventManagerInternal: created with an invalid EventManager object\n");
    }
}

EventListener EventManagerInternal::registerListener(EventId id, Callback callback)
{
    // Without a manager the caller gets an empty listener and no error.
    return m_manager ? m_manager->registerListener(id, std::move(callback)) : EventListener();
}

bool EventManagerInternal::sendEvent(EventId id, EventData const& data)
{
    return m_manager && m_manager->sendEvent(id, data);
}

bool EventManagerInternal::sendEventLocally(EventId id, EventData const& data)
{
    return EventManagerImplementation::sendEventLocally(id, data);
}

bool EventManagerInternal::sendEventLocallyImmediately(EventId id, EventData const& data)
{
    return EventManagerImplementation::sendEventLocallyImmediately(id, data);
}

bool EventManagerInternal::sendEventLocallyAndRemotelyImmediately(EventId id, EventData const& data)
{
    return EventManagerImplementation::sendEventLocallyAndRemotelyImmediately(id, data);
}

bool EventManagerInternal::sendEventRemotely(EventId id, EventData const& data)
{
    return EventManagerImplementation::sendEventRemotely(id, data);
}

bool EventManagerInternal::sendEventRemotelyImmediately(EventId id, EventData const& data)
{
    return EventManagerImplementation::sendEventRemotelyImmediately(id, data);
}

EventId EventManagerInternal::createInternalEventId(std::string const& name)
{
    return EventManagerImplementation::createInternalEventId(name);
}

} // namespace QvSim
