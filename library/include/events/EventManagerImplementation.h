#pragma once

#include "QvPlatform/Mutex.h"
#include "events/EventManager.h"
#include "events/QvSimEventListener.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace QvSim {

/// The application's event manager. The application owns it.
///
/// Callbacks run outside the lock: they may register, drop handles and send. The manager's mutex is taken before the
/// dispatcher's.
class EventManagerImplementation : public EventManager, private QvSimEventListener
{
public:
    EventManagerImplementation();
    ~EventManagerImplementation() override;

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
    class EventCallback;
    class Handles;
    struct Registration;

    /// The callbacks of one event, in the order of their registration. Removed ones stay until cleanUp().
    struct Registrations
    {
        void add(Registration registration);
        void cleanUp();

        std::vector<Registration> entries;
        std::size_t nextCleanUp = 0;
    };

    void listenEvent(QvSimEvent const& event) override;

    std::map<EventId, Registrations> m_registrations;
    /// The same for all managers, because a handle may outlive its manager.
    QvPlatform::Mutex& m_mutex;
    EventListener m_ownListener;
};

} // namespace QvSim
