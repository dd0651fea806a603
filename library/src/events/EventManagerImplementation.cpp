#include "events/EventManagerImplementation.h"

#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "events/EventIDList.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "events/QvSimEventID.h"
#include "extensions/CallPlugin.h"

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
        static constexpr PluginFault kFault{Qv::LogWarn,
            "EventManager: Exception thrown when processing event '%s': %s.\n",
            "EventManager: Unhandled exception thrown when processing event '%s'.\n"};
        callPlugin(
            kFault, [&] { m_callback(data); }, *this);
    }

    std::string const& getName() const { return QvSimEventID::getName(m_id.getValue()); }

private:
    EventId m_id;
    Callback m_callback;
};

/// Observes a callback as a weak pointer does, but costs no memory and can be copied while the callback dies.
struct EventManagerImplementation::Registration
{
    struct Release
    {
        void operator()(EventCallback const* held) const { held->_getRefCountData()->unref(); }
    };

    /// A handle that goes during the call leaves the callback whole.
    using Held = std::unique_ptr<EventCallback const, Release>;

    bool isLive() const { return !block->isDeleted(); }

    /// Null once the last handle has gone.
    Held hold() const { return Held(block->ref() ? callback : nullptr); }

    std::shared_ptr<Qv::QvRefCount::RefCountData> block;
    EventCallback* callback;
};

/// Drops the dead ones now and then, so that each costs the same however many there are.
void EventManagerImplementation::Registrations::add(Registration registration)
{
    if (entries.size() >= nextCleanUp) {
        cleanUp();
    }
    entries.push_back(std::move(registration));
}

void EventManagerImplementation::Registrations::cleanUp()
{
    std::erase_if(entries, [](Registration const& entry) { return !entry.isLive(); });
    nextCleanUp = std::max<std::size_t>(16, 2 * entries.size());
}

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
    return QvSimEvent(id.getValue(), data.data().size(), data.data().data());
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
    for (auto const& [id, registrations] : m_registrations) {
        QvEventDispatcher::unregisterListener(id.getValue(), this);
    }
}

EventListener EventManagerImplementation::registerListener(EventId id, Callback callback)
{
    Qv::QvSmartPtr<EventCallback> const record(new EventCallback(id, std::move(callback)));
    std::lock_guard const lock(m_mutex);
    Registrations& registrations = m_registrations[id];
    bool const isFirst = registrations.entries.empty();
    registrations.add({record->_getRefCountData(), record.get()});
    if (isFirst) {
        QvEventDispatcher::registerListener(id.getValue(), this);
    }
    return createListener(record);
}

void EventManagerImplementation::listenEvent(QvSimEvent const& event)
{
    // Most events have one callback: it is held at once, and only those behind it are copied.
    Registration::Held first;
    boost::container::small_vector<Registration, 8> others;
    {
        std::lock_guard const lock(m_mutex);
        auto const found = m_registrations.find(EventId(event.ID()));
        if (found == m_registrations.end()) {
            return;
        }
        found->second.cleanUp();
        std::vector<Registration> const& entries = found->second.entries;
        if (entries.empty()) {
            m_registrations.erase(found);
            QvEventDispatcher::unregisterListener(event.ID(), this);
            return;
        }
        first = entries.front().hold();
        others.assign(entries.begin() + 1, entries.end());
    }
    LentPayload const payload(event.m_payload);
    auto const call = [&](Registration::Held callback) {
        if (callback) {
            payload.data._rewind();
            callback->call(payload.data);
        }
    };
    call(std::move(first));
    for (Registration const& other : others) {
        call(other.hold());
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
