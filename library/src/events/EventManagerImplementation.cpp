#include "events/EventManagerImplementation.h"

#include "Qv/CallsUnderWay.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "events/EventIDList.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "events/QvSimEventID.h"
#include "events/QvSimEventListener.h"
#include "extensions/CallPlugin.h"

#include <boost/container/small_vector.hpp>

#include <algorithm>
#include <iterator>
#include <map>
#include <mutex>
#include <utility>

namespace QvSim {

/// The callback of a registration. Its handles together count as one user, and so does each call; the last user deletes
/// it.
struct EventManagerImplementation::EventCallback
{
    std::string const& getName() const { return QvSimEventID::getName(id.getValue()); }

    EventId id;
    Callback callback;
    /// Guarded by the mutex of the registrations.
    int userCount = 1;
};

/// The registrations of all managers. There is one object of this class for the process, which is never destroyed:
/// another thread may be delivering an event when a manager ends, and handles may outlive their manager.
class EventManagerImplementation::Registrations : public QvSimEventListener
{
public:
    static Registrations& instance()
    {
        static auto& theRegistrations = *new Registrations;
        return theRegistrations;
    }

    EventListener add(EventManagerImplementation const* manager, EventId id, Callback callback);
    void removeAll(EventManagerImplementation const* manager);
    /// Called when the last handle is destroyed: returns when no other thread is in a call to the callback.
    void end(EventCallback& callback);
    void listenEvent(QvSimEvent const& event) override;

private:
    using Lock = std::unique_lock<QvPlatform::Mutex>;

    struct Entry;

    /// The callbacks of one event, in the order of their registration. Ended ones stay until cleanUp().
    struct Entries
    {
        void cleanUp();

        std::vector<Entry> all;
        std::size_t nextCleanUp = 0;
    };

    void call(Lock& lock, EventCallback& callback, EventData const& data);
    static void release(Lock& lock, EventCallback& callback);

    /// Guards all of this. It is unlocked while a callback runs.
    QvPlatform::Mutex m_mutex;
    std::map<EventId, Entries> m_entries;
    Qv::CallsUnderWay<EventCallback> m_calls;
};

/// Shared by the handles of one registration, which ends with the last of them.
class EventManagerImplementation::Handles : public Qv::QvRefCount
{
public:
    explicit Handles(EventCallback& callback)
        : m_callback(callback)
    {
    }

    ~Handles() override { Registrations::instance().end(m_callback); }

private:
    EventCallback& m_callback;
};

struct EventManagerImplementation::Registrations::Entry
{
    bool isLive() const { return !handles->isDeleted(); }

    EventManagerImplementation const* manager;
    /// Observes the handles as a weak pointer does, but takes no memory and can be copied while they are destroyed.
    std::shared_ptr<Qv::QvRefCount::RefCountData> handles;
    /// To be used only while the mutex is locked and isLive() is true: the last handle lets the callback go under this
    /// mutex.
    EventCallback* callback;
};

inline void EventManagerImplementation::Registrations::Entries::cleanUp()
{
    std::erase_if(all, [](Entry const& entry) { return !entry.isLive(); });
    nextCleanUp = std::max<std::size_t>(16, 2 * all.size());
}

EventListener EventManagerImplementation::Registrations::add(
    EventManagerImplementation const* manager, EventId id, Callback callback)
{
    auto* const record = new EventCallback{id, std::move(callback)};
    Qv::QvSmartPtr<Handles> const handles(new Handles(*record));
    std::lock_guard const lock(m_mutex);
    Entries& entries = m_entries[id];
    if (entries.all.empty()) {
        QvEventDispatcher::registerListener(id.getValue(), this);
    }
    // Ended entries are removed only when their number may have doubled, so that an addition takes the same time
    // however many there are.
    if (entries.all.size() >= entries.nextCleanUp) {
        entries.cleanUp();
    }
    entries.all.push_back({manager, handles->_getRefCountData(), record});
    return createListener(handles);
}

void EventManagerImplementation::Registrations::removeAll(EventManagerImplementation const* manager)
{
    std::lock_guard const lock(m_mutex);
    for (auto event = m_entries.begin(); event != m_entries.end();) {
        auto const next = std::next(event);
        std::erase_if(event->second.all, [&](Entry const& entry) { return entry.manager == manager; });
        if (event->second.all.empty()) {
            QvEventDispatcher::unregisterListener(event->first.getValue(), this);
            m_entries.erase(event);
        }
        event = next;
    }
}

void EventManagerImplementation::Registrations::end(EventCallback& callback)
{
    Lock lock(m_mutex);
    m_calls.waitForOthers(lock, &callback);
    release(lock, callback);
}

void EventManagerImplementation::Registrations::release(Lock& lock, EventCallback& callback)
{
    if (--callback.userCount == 0) {
        lock.unlock();
        delete &callback;
        lock.lock();
    }
}

/// Inline, because all events of a frame come through here.
[[gnu::always_inline]] inline void EventManagerImplementation::Registrations::call(
    Lock& lock, EventCallback& callback, EventData const& data)
{
    static constexpr PluginFault kFault{Qv::LogWarn, "EventManager: Exception thrown when processing event '%s': %s.\n",
        "EventManager: Unhandled exception thrown when processing event '%s'.\n"};
    ++callback.userCount;
    auto const hear = [&] { callback.callback(data); };
    m_calls.call(lock, &callback, [&] { callPlugin(kFault, hear, callback); });
    release(lock, callback);
}

namespace {

/// Moves the bytes of the event into the data for the callbacks, without a copy, and back for the next listeners.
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

void EventManagerImplementation::Registrations::listenEvent(QvSimEvent const& event)
{
    Lock lock(m_mutex);
    auto const found = m_entries.find(EventId(event.ID()));
    if (found == m_entries.end()) {
        return;
    }
    found->second.cleanUp();
    std::vector<Entry> const& entries = found->second.all;
    if (entries.empty()) {
        m_entries.erase(found);
        QvEventDispatcher::unregisterListener(event.ID(), this);
        return;
    }
    // Most events have one callback, for which no list has to be copied.
    EventCallback& first = *entries.front().callback;
    boost::container::small_vector<Entry, 8> others;
    others.assign(entries.begin() + 1, entries.end());
    LentPayload const payload(event.m_payload);
    call(lock, first, payload.data);
    for (Entry const& other : others) {
        if (other.isLive()) {
            payload.data._rewind();
            call(lock, *other.callback, payload.data);
        }
    }
}

EventManagerImplementation::EventManagerImplementation()
{
    endRegistrations();
}

EventManagerImplementation::~EventManagerImplementation()
{
    Registrations::instance().removeAll(this);
}

void EventManagerImplementation::endRegistrations()
{
    Registrations::instance().removeAll(this);
    m_ownListener = registerListener(QvApplication::kNewNetworkApplicationAddedEvent,
        Callback([](EventData const&) { EventIDList::instance()._publishLocalEventIDs(); }));
}

EventListener EventManagerImplementation::registerListener(EventId id, Callback callback)
{
    return Registrations::instance().add(this, id, std::move(callback));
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
