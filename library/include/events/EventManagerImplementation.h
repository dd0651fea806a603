#pragma once

#include "events/EventManager.h"

#include <cstdint>

namespace QvSim {

/// The event manager of all applications of the process, one after the other. It is never destroyed, because threads
/// may send with it until after the end of an application.
///
/// Callbacks run outside the lock: they may register, drop handles and send, and end the manager.
class EventManagerImplementation : public EventManager
{
public:
    EventManagerImplementation();
    ~EventManagerImplementation() override;

    /// At the end of an application. Those that are made later serve the next one.
    void endRegistrations();

    using EventManager::registerListener;
    [[nodiscard]] EventListener registerListener(EventId id, Callback callback) override;
    bool sendEvent(EventId id, EventData const& data) override;

    static bool sendEventLocally(EventId id, EventData const& data);
    static bool sendEventLocallyImmediately(EventId id, EventData const& data);
    static bool sendEventLocallyAndRemotelyImmediately(EventId id, EventData const& data);
    static bool sendEventRemotely(EventId id, EventData const& data);
    static bool sendEventRemotelyImmediately(EventId id, EventData const& data);

    /// The id of a framework event.
    static EventId createInternalEventId(std::string const& name);

    static EventId createInternalEventId(std::int32_t id) { return EventId(id); }

    static EventListener createListener(Qv::QvSmartPtr<Qv::QvRefCount> const& registration);

    /// The start and the end of a frame.
    void dispatchLocally();
    void dispatchRemotely();

private:
    struct EventCallback;
    class Handles;
    class Registrations;

    EventListener m_ownListener;
};

} // namespace QvSim
