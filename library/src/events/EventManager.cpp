/*
 * Creates ids for user events, with a prefix that keeps them apart from internal events of the
 * same name.
 */
#include "events/EventManager.h"

#include "events/QvSimEventID.h"

namespace QvSim {

EventManager::~EventManager() = default;

EventId EventManager::createEventId(std::string const& name)
{
    return EventId(QvSimEventID::create("User Event: " + name, true));
}

void EventManager::createEventId(EventId& id, std::string const& name)
{
    id = createEventId(name);
}

} // namespace QvSim
