#include "events/EventManagerImplementation.h"

#include "Qv/CallsUnderWay.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "events/EventIDList.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "events/QvSimEventID.h"
#include "extensions/CallPlugin.h"

#include <boost/container/small_vector.hpp>

#include <algorithm>
#include <mutex>
#include <utility>

namespace QvSim {

/// The callback of a registration. Its handles together count as one user, and so does each call; the last user deletes
/// it.
class EventManagerImplementation::EventCallback
{
public:
    using Lock = std::unique_lock<QvPlatform::Mutex>;

    EventCallback(EventId id, Callback callback)
        : m_id(id)
        , m_callback(std::move(callback))
    {
    }

    static QvPlatform::Mutex& mutex()
    {
        static auto& mutexOfAll = *new QvPlatform::Mutex;
        return mutexOfAll;
    }

    /// The lock is open during the call. Inline, because all events of a frame come through here.
    [[gnu::always_inline]] void call(Lock& lock, EventData const& data)
    {
        static constexpr PluginFault kFault{Qv::LogWarn,
            "EventManager: Exception thrown when processing event '%s': %s.\n",
            "EventManager: Unhandled exception thrown when processing event '%s'.\n"};
        ++m_userCount;
        auto const hear = [&] { m_callback(data); };
        calls().call(lock, this, [&] { callPlugin(kFault, hear, *this); });
        release(lock);
    }

    std::string const& getName() const { return QvSimEventID::getName(m_id.getValue()); }

    /// Called when the last handle is destroyed: returns when no other thread is in a call.
    void end()
    {
        Lock lock(mutex());
        calls().waitForOthers(lock, this);
        release(lock);
    }

private:
    /// Guarded by the mutex.
    static Qv::CallsUnderWay<EventCallback>& calls()
    {
        static auto& callsOfAll = *new Qv::CallsUnderWay<EventCallback>;
        return callsOfAll;
    }

    void release(Lock& lock)
    {
        if (--m_userCount == 0) {
            lock.unlock();
            delete this;
            lock.lock();
        }
    }

    EventId m_id;
    Callback m_callback;
    /// Guarded by the mutex.
    int m_userCount = 1;
};

/// Shared by the handles of one registration, which ends with the last of them.
class EventManagerImplementation::Handles : public Qv::QvRefCount
{
public:
    explicit Handles(EventCallback* callback)
        : m_callback(callback)
    {
    }

    ~Handles() override { m_callback->end(); }

private:
    EventCallback* const m_callback;
};

/// Observes the handles as a weak pointer does, but takes no memory and can be copied while they are destroyed.
struct EventManagerImplementation::Registration
{
    bool isLive() const { return !handles->isDeleted(); }

    std::shared_ptr<Qv::QvRefCount::RefCountData> handles;
    /// To be used only while the mutex is locked and isLive() is true: the last handle lets the callback go under this
    /// mutex.
    EventCallback* callback;
};

inline void EventManagerImplementation::Registrations::cleanUp()
{
    std::erase_if(entries, [](Registration const& entry) { return !entry.isLive(); });
    nextCleanUp = std::max<std::size_t>(16, 2 * entries.size());
}

/// Removes ended registrations only when their number may have doubled, so that an addition takes the same time however
/// many there are.
void EventManagerImplementation::Registrations::add(Registration registration)
{
    if (entries.size() >= nextCleanUp) {
        cleanUp();
    }
    entries.push_back(std::move(registration));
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

EventManagerImplementation::EventManagerImplementation()
    : m_mutex(EventCallback::mutex())
    , m_ownListener(registerListener(QvApplication::kNewNetworkApplicationAddedEvent,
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
    auto* const record = new EventCallback(id, std::move(callback));
    Qv::QvSmartPtr<Handles> const handles(new Handles(record));
    std::lock_guard const lock(m_mutex);
    Registrations& registrations = m_registrations[id];
    bool const isFirst = registrations.entries.empty();
    registrations.add({handles->_getRefCountData(), record});
    if (isFirst) {
        QvEventDispatcher::registerListener(id.getValue(), this);
    }
    return createListener(handles);
}

void EventManagerImplementation::listenEvent(QvSimEvent const& event)
{
    // A callback may destroy the manager, but not this mutex.
    EventCallback::Lock lock(m_mutex);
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
    // Most events have one callback, for which no list has to be copied.
    EventCallback& first = *entries.front().callback;
    boost::container::small_vector<Registration, 8> others;
    others.assign(entries.begin() + 1, entries.end());
    LentPayload const payload(event.m_payload);
    first.call(lock, payload.data);
    for (Registration const& other : others) {
        if (other.isLive()) {
            payload.data._rewind();
            other.callback->call(lock, payload.data);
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
