#include "events/EventManagerImplementation.h"

#include "Qv/YieldingLock.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvThread.h"
#include "application/QvApplication.h"
#include "events/EventIDList.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "events/QvSimEventID.h"
#include "extensions/CallPlugin.h"

#include <boost/container/small_vector.hpp>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

namespace QvSim {

/// The callback of a registration. Its handles together count as one user, and so does each call; the last user deletes
/// it.
class EventManagerImplementation::EventCallback
{
public:
    struct Release
    {
        void operator()(EventCallback* used) const
        {
            if (used->m_userCount.fetch_sub(1, std::memory_order_acq_rel) == 1) {
                delete used;
            }
        }
    };

    using User = std::unique_ptr<EventCallback, Release>;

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

    User use()
    {
        m_userCount.fetch_add(1, std::memory_order_relaxed);
        return User(this);
    }

    void call(EventData const& data) const
    {
        static constexpr PluginFault kFault{Qv::LogWarn,
            "EventManager: Exception thrown when processing event '%s': %s.\n",
            "EventManager: Unhandled exception thrown when processing event '%s'.\n"};
        Call const thisCall(*this);
        callPlugin(
            kFault, [&] { m_callback(data); }, *this);
    }

    std::string const& getName() const { return QvSimEventID::getName(m_id.getValue()); }

    /// Called when the last handle is destroyed: returns when no other thread is in a call. The waiting thread looks
    /// each millisecond, because a signal at the end of each call would slow down every event.
    void waitForOthers() const
    {
        std::unique_lock lock(mutex());
        Wait const wait{*this, Call::innermost};
        // Two threads may each be in a call, and each end the registration that the other one is calling. The second of
        // them does not wait, or both would wait for ever.
        if (isHeldUpBy(*this, wait.calls)) {
            return;
        }
        waits().push_back(&wait);
        while (m_userCount.load(std::memory_order_acquire) > 1 + countCalls(wait.calls)) {
            lock.unlock();
            {
                Qv::YieldingLock::Pause const pause;
                Qv::QvThreadSleep(1);
            }
            lock.lock();
        }
        std::erase(waits(), &wait);
    }

private:
    /// A call in progress, on the stack of its thread.
    struct Call
    {
        explicit Call(EventCallback const& called)
            : callback(called)
            , outer(std::exchange(innermost, this))
        {
        }

        ~Call() { innermost = outer; }

        EventCallback const& callback;
        Call const* const outer;

        static constinit thread_local Call const* innermost;
    };

    /// A thread that waits for the calls to a callback, and the calls that it is in itself.
    struct Wait
    {
        EventCallback const& callback;
        Call const* calls;
    };

    /// Guarded by the mutex.
    static std::vector<Wait const*>& waits()
    {
        static auto& all = *new std::vector<Wait const*>;
        return all;
    }

    int countCalls(Call const* call) const
    {
        int count = 0;
        for (; call; call = call->outer) {
            count += &call->callback == this;
        }
        return count;
    }

    /// True when a thread that is in a call to the callback waits for one of `calls`, directly or by way of other
    /// waiting threads.
    static bool isHeldUpBy(EventCallback const& callback, Call const* calls)
    {
        return std::any_of(waits().begin(), waits().end(), [&](Wait const* wait) {
            return callback.countCalls(wait->calls) > 0 &&
                   (wait->callback.countCalls(calls) > 0 || isHeldUpBy(wait->callback, calls));
        });
    }

    EventId m_id;
    Callback m_callback;
    std::atomic<int> m_userCount = 1;
};

constinit thread_local EventManagerImplementation::EventCallback::Call const*
    EventManagerImplementation::EventCallback::Call::innermost = nullptr;

/// Shared by the handles of one registration, which ends with the last of them.
class EventManagerImplementation::Handles : public Qv::QvRefCount
{
public:
    explicit Handles(EventCallback::User callback)
        : m_callback(std::move(callback))
    {
    }

    ~Handles() override { m_callback->waitForOthers(); }

private:
    EventCallback::User m_callback;
};

/// Observes the handles as a weak pointer does, but takes no memory and can be copied while they are destroyed.
struct EventManagerImplementation::Registration
{
    bool isLive() const { return !handles->isDeleted(); }

    /// Null when the last handle has been destroyed. To be called under the mutex, for which waitForOthers() has to
    /// wait.
    EventCallback::User use() const { return isLive() ? callback->use() : nullptr; }

    std::shared_ptr<Qv::QvRefCount::RefCountData> handles;
    EventCallback* callback;
};

/// Removes ended registrations only when their number may have doubled, so that an addition takes the same time however
/// many there are.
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
    Qv::QvSmartPtr<Handles> const handles(new Handles(EventCallback::User(record)));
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
    // Most events have one callback. It is held at once, so that no list has to be copied.
    EventCallback::User first;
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
        first = entries.front().use();
        others.assign(entries.begin() + 1, entries.end());
    }
    // A callback may destroy the manager.
    QvPlatform::Mutex& mutex = m_mutex;
    LentPayload const payload(event.m_payload);
    auto const call = [&](EventCallback::User callback) {
        if (callback) {
            payload.data._rewind();
            callback->call(payload.data);
        }
    };
    call(std::move(first));
    for (Registration const& other : others) {
        std::unique_lock lock(mutex);
        EventCallback::User callback = other.use();
        lock.unlock();
        call(std::move(callback));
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
