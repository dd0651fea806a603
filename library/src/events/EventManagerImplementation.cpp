#include "events/EventManagerImplementation.h"

#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "events/EventIDList.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "events/QvSimEventID.h"

#include <boost/container/small_vector.hpp>

#include <mutex>
#include <utility>

namespace QvSim {

/// One registration. The handles own it; the manager only observes it.
class EventManagerImplementation::EventCallback : public Qv::QvRefCount
{
public:
    EventCallback(EventId id, Callback callback)
        : m_id(id)
        , m_callback(std::move(callback))
    {
    }

    void call(EventData const& data) const
    {
        try {
            m_callback(data);
        } catch (std::exception const& error) {
            Qv::LogWarn("EventManager: Exception thrown when processing event '%s': %s.\n", getName(), error.what());
        } catch (...) {
            Qv::LogWarn("EventManager: Unhandled exception thrown when processing event '%s'.\n", getName());
        }
    }

private:
    char const* getName() const { return QvSimEventID::getName(m_id.getValue()).c_str(); }

    EventId m_id;
    Callback m_callback;
};

/// The callbacks that are registered when a delivery begins.
struct EventManagerImplementation::Snapshot
{
    /// Observes a callback as a weak pointer does, but costs no memory.
    struct Entry
    {
        std::shared_ptr<Qv::QvRefCount::RefCountData> block;
        EventCallback* callback;

        /// Null when the last handle has gone meanwhile.
        Qv::QvSmartPtr<EventCallback> lock() const
        {
            Qv::QvSmartPtr<EventCallback> held;
            if (block->ref()) {
                held = callback;
                block->unref();
            }
            return held;
        }
    };

    boost::container::small_vector<Entry, 8> entries;
};

namespace {

/// The callbacks read the event's own bytes, which go back to it for the listeners behind this one.
struct LentPayload
{
    explicit LentPayload(std::vector<std::uint8_t>& owner)
        : m_owner(owner)
        , data(std::move(owner))
    {
    }

    ~LentPayload() { m_owner = data._takeData(); }

    std::vector<std::uint8_t>& m_owner;
    EventData data;
};

QvSimEvent makeEvent(EventId id, EventData const& data)
{
    return QvSimEvent(id.getValue(), data.data());
}

} // namespace

EventManagerImplementation::EventManagerImplementation()
    : m_ownListener(registerListener(QvApplication::kNewNetworkApplicationAddedEvent,
          Callback([](EventData const&) { EventIDList::instance()._publishLocalEventIDs(); })))
{
}

EventManagerImplementation::~EventManagerImplementation()
{
    m_ownListener.unregister();
    std::lock_guard const lock(m_mutex);
    for (auto const& [id, callbacks] : m_callbacks) {
        QvEventDispatcher::unregisterListener(id.getValue(), this);
    }
}

EventListener EventManagerImplementation::registerListener(EventId id, Callback callback)
{
    Qv::QvSmartPtr<EventCallback> const record(new EventCallback(id, std::move(callback)));
    std::lock_guard const lock(m_mutex);
    Callbacks& callbacks = m_callbacks[id];
    bool const isFirst = callbacks.empty();
    std::erase_if(callbacks, [](auto const& entry) { return !entry.valid(); });
    callbacks.emplace_back(record);
    if (isFirst) {
        QvEventDispatcher::registerListener(id.getValue(), this);
    }
    return createListener(record);
}

void EventManagerImplementation::listenEvent(QvSimEvent const& event)
{
    Snapshot snapshot;
    takeSnapshot(EventId(event.ID()), snapshot);
    LentPayload const payload(event.m_payload);
    for (Snapshot::Entry const& entry : snapshot.entries) {
        if (auto const callback = entry.lock()) {
            payload.data._rewind();
            callback->call(payload.data);
        }
    }
}

void EventManagerImplementation::takeSnapshot(EventId id, Snapshot& snapshot)
{
    // A callback whose last handle goes just now dies behind the lock: what it holds may need locks of its own.
    boost::container::small_vector<Qv::QvSmartPtr<EventCallback>, 8> held;
    std::lock_guard const lock(m_mutex);
    auto const found = m_callbacks.find(id);
    if (found == m_callbacks.end()) {
        return;
    }
    std::erase_if(found->second, [](auto const& entry) { return !entry.valid(); });
    if (found->second.empty()) {
        m_callbacks.erase(found);
        QvEventDispatcher::unregisterListener(id.getValue(), this);
        return;
    }
    for (auto const& entry : found->second) {
        if (auto callback = entry.lock()) {
            snapshot.entries.push_back({callback->_getRefCountData(), callback.get()});
            held.push_back(std::move(callback));
        }
    }
}

bool EventManagerImplementation::sendEvent(EventId id, EventData const& data)
{
    QvEventDispatcher::sendEventLocallyAndRemotely(makeEvent(id, data));
    return true;
}

bool EventManagerImplementation::sendEventLocally(EventId id, EventData const& data)
{
    QvEventDispatcher::sendEventLocally(makeEvent(id, data));
    return true;
}

bool EventManagerImplementation::sendEventLocallyImmediately(EventId id, EventData const& data)
{
    QvEventDispatcher::sendEventLocallyImmediately(makeEvent(id, data));
    return true;
}

bool EventManagerImplementation::sendEventLocallyAndRemotelyImmediately(EventId id, EventData const& data)
{
    QvEventDispatcher::sendEventLocallyAndRemotelyImmediately(makeEvent(id, data));
    return true;
}

bool EventManagerImplementation::sendEventRemotely(EventId id, EventData const& data)
{
    QvEventDispatcher::sendEventRemotely(makeEvent(id, data));
    return true;
}

bool EventManagerImplementation::sendEventRemotelyImmediately(EventId id, EventData const& data)
{
    QvEventDispatcher::sendEventRemotelyImmediately(makeEvent(id, data));
    return true;
}

EventId EventManagerImplementation::createInternalEventId(std::string const& name)
{
    return EventId(QvSimEventID::create(name, true));
}

EventListener EventManagerImplementation::createListener(Qv::QvSmartPtr<Qv::QvRefCount> const& registration)
{
    return EventListener(registration);
}

void EventManagerImplementation::dispatchLocally()
{
    QvEventDispatcher::preUpdate();
}

void EventManagerImplementation::dispatchRemotely()
{
    EventIDList::instance()._publishLocalEventIDs();
    QvEventDispatcher::postUpdate();
}

} // namespace QvSim
