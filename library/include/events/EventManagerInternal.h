#pragma once

#include "events/EventManager.h"

#include <cstdint>

namespace QvSim {

class EventManagerImplementation;

/// Gives framework code ways to send events that EventManager does not offer to hosts. Does not own the manager. Any
/// thread may send.
class EventManagerInternal : public EventManager
{
public:
    explicit EventManagerInternal(EventManager* manager);

    using EventManager::registerListener;
    /// Without a manager: an empty handle, and false.
    [[nodiscard]] EventListener registerListener(EventId id, Callback callback) override;
    bool sendEvent(EventId id, EventData const& data) override;

    /// These work without a manager too. "Immediately" calls the listeners on the calling thread.
    static bool sendEventLocally(EventId id, EventData const& data);
    static bool sendEventLocallyImmediately(EventId id, EventData const& data);
    static bool sendEventLocallyAndRemotelyImmediately(EventId id, EventData const& data);
    static bool sendEventRemotely(EventId id, EventData const& data);
    static bool sendEventRemotelyImmediately(EventId id, EventData const& data);

    /// The id of a framework event.
    static EventId createInternalEventId(std::string const& name);

    static EventId createInternalEventId(std::int32_t id) { return EventId(id); }

private:
    EventManagerImplementation* m_manager = nullptr;
};

} // namespace QvSim
