#include "events/QvEventDispatcher.h"

#include "Qv/AllSteps.h"
#include "Qv/ThreadWait.h"
#include "Qv/YieldingLock.h"
#include "QvPlatform/QvThread.h"
#include "distribution/NetworkConfiguration.h"
#include "distribution/QvSharedEventChannel.h"
#include "events/QvSimEventListener.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/QvScopedProfilingSection.h"

#include <boost/container/small_vector.hpp>

#include <algorithm>
#include <iterator>
#include <mutex>
#include <optional>
#include <utility>

namespace QvSim {

namespace {

QvProfilingSectionInfo const* const kLocalEventsSection =
    QvProfiler::registerSection("LocalEvents", "", "Time taken to notify listeners for local events");
QvProfilingSectionInfo const* const kRemoteEventsSection =
    QvProfiler::registerSection("RemoteEvents", "", "Time taken to dispatch remote events");
QvProfilingSectionInfo const* const kDelayedEventsSection =
    QvProfiler::registerSection("DelayedEvents", "", "Time taken to process delayed events");

/// The limits of m_sparePayloads. Memory beyond them is freed.
constexpr std::size_t kMostSparePayloads = 256;
constexpr std::size_t kLargestSparePayload = 1024;
/// At the end of an application, for listeners that answer an event with another.
constexpr std::size_t kLastDeliveries = 100;

/// Frees a sender that waits for the event, whether it was delivered, failed or is dropped.
void signalIfAutomatic(QvSimEvent const& event)
{
    if (event.isDoneSignalAutomatic()) {
        event.signalDone();
    }
}

} // namespace

/// Events that one thread delivers one after the other. Keeps the listeners of the last one, for others of the same id.
struct QvEventDispatcher::Delivery
{
    std::vector<QvSimEvent> events;
    /// The one that the listeners hear at the moment.
    QvSimEvent const* event = nullptr;
    std::int32_t id = 0;
    /// m_listenersVersion when the listeners were looked up.
    std::uint64_t version = 0;
    /// Null in place of a listener that was destroyed during the delivery, see _forgetInDelivery().
    boost::container::small_vector<QvSimEventListener*, 16> listeners;

    /// Set under the lock of the queues, cleared without it.
    std::atomic<bool> isRunning = false;
    /// The delivery on the same thread during which this one has begun.
    Delivery* outer = nullptr;

    static constinit thread_local Delivery* innermost;
};

constinit thread_local QvEventDispatcher::Delivery* QvEventDispatcher::Delivery::innermost = nullptr;

/// Makes a delivery the innermost one of its thread, and then ends it.
struct QvEventDispatcher::RunningDelivery
{
    explicit RunningDelivery(Delivery& delivery)
        : m_delivery(delivery)
    {
        delivery.outer = std::exchange(Delivery::innermost, &delivery);
    }

    ~RunningDelivery()
    {
        Delivery::innermost = m_delivery.outer;
        m_delivery.events.clear();
        m_delivery.isRunning.store(false, std::memory_order_release);
    }

    Delivery& m_delivery;
};

QvEventDispatcher::QvEventDispatcher()
    : m_frameDelivery(std::make_unique<Delivery>())
{
}

QvEventDispatcher::~QvEventDispatcher() = default;

QvEventDispatcher& QvEventDispatcher::instance()
{
    static QvEventDispatcher& dispatcher = *new QvEventDispatcher;
    return dispatcher;
}

/// Does nothing without a network. Keeps the network alive during the call.
template <class Call>
void QvEventDispatcher::withEventChannel(Call const& call)
{
    if (!m_hasNetwork) {
        return;
    }
    QvSmartInterface<NetworkConfiguration> network;
    {
        std::lock_guard const lock(m_networkMutex);
        network = m_networkConfiguration;
    }
    QvSharedEventChannel* const channel = network ? network->getEventChannel() : nullptr;
    if (channel) {
        call(*channel);
    }
}

void QvEventDispatcher::registerListener(std::int32_t id, QvSimEventListener* listener)
{
    if (!listener) {
        return;
    }
    QvEventDispatcher& self = instance();
    std::lock_guard const lock(self.m_listenersMutex);
    auto const [first, last] = self.m_listeners.equal_range(id);
    if (std::none_of(first, last, [&](auto const& entry) { return entry.second == listener; })) {
        self.m_listeners.emplace(id, listener);
        ++self.m_listenersVersion;
    }
}

void QvEventDispatcher::unregisterListener(std::int32_t id, QvSimEventListener* listener)
{
    QvEventDispatcher& self = instance();
    std::lock_guard const lock(self.m_listenersMutex);
    auto const [first, last] = self.m_listeners.equal_range(id);
    auto const entry = std::find_if(first, last, [&](auto const& candidate) { return candidate.second == listener; });
    if (entry != last) {
        self.m_listeners.erase(entry);
        ++self.m_listenersVersion;
    }
}

void QvEventDispatcher::sendEventLocally(QvSimEvent event)
{
    sendEventImplementation(std::move(event), false, true, false);
}

void QvEventDispatcher::sendEventLocallyImmediately(QvSimEvent event)
{
    sendEventImplementation(std::move(event), true, true, false);
}

void QvEventDispatcher::sendEventLocallyAndRemotely(QvSimEvent event)
{
    sendEventImplementation(std::move(event), false, true, true);
}

void QvEventDispatcher::sendEventLocallyAndRemotelyImmediately(QvSimEvent event)
{
    sendEventImplementation(std::move(event), true, true, true);
}

void QvEventDispatcher::sendEventRemotely(QvSimEvent event)
{
    sendEventImplementation(std::move(event), false, false, true);
}

void QvEventDispatcher::sendEventRemotelyImmediately(QvSimEvent event)
{
    sendEventImplementation(std::move(event), true, false, true);
}

void QvEventDispatcher::sendEventLocallyImmediatelyBlocking(QvSimEvent const& event)
{
    if (instance().queueWithDoneSignal(event)) {
        Qv::YieldingLock::Pause const pause;
        event.waitForDoneSignal();
    } else {
        QvSimEvent undelayed(event);
        if (!isExternalControlEnabled()) {
            // Nobody would send the event after its delay.
            undelayed.setDelay(0);
        }
        sendEventLocallyImmediately(std::move(undelayed));
    }
}

/// False when the dispatch thread would never deliver the event.
bool QvEventDispatcher::queueWithDoneSignal(QvSimEvent const& event)
{
    // With both locks no event enters a queue behind the last delivery.
    std::lock_guard const queuesLock(m_queuesMutex);
    std::lock_guard const delayedLock(m_delayedMutex);
    if (m_deliveredBy != DeliveredBy::kFrames || m_dispatchThread == Qv::QvThreadGetID()) {
        return false;
    }
    auto const wait = std::make_shared<Qv::ThreadWait>(Qv::ThreadWait::Threads{m_dispatchThread});
    if (wait->isOver()) {
        // The dispatch thread waits for the end of a call that this thread is in.
        return false;
    }
    event.prepareDoneSignal(wait);
    if (event.getDelay() != 0) {
        _addDelayedEvent(QvSimEvent(event), true, false);
    } else {
        addLocalEvent(QvSimEvent(event));
    }
    return true;
}

void QvEventDispatcher::sendEventImplementation(QvSimEvent&& event, bool immediate, bool local, bool remote)
{
    QvEventDispatcher& self = instance();
    if (event.getDelay() != 0) {
        self._addDelayedEvent(std::move(event), local, remote);
    } else if (immediate) {
        // The event is sent to the other processes even when a listener here throws.
        Qv::AllSteps steps;
        if (local) {
            steps.run([&] { self.notifyListeners(event); });
        }
        if (remote) {
            self.notifySharedEventChannel(event);
        }
        steps.finish();
    } else {
        std::lock_guard const lock(self.m_queuesMutex);
        if (remote) {
            self.addRemoteEvent(event);
        }
        if (local) {
            self.addLocalEvent(std::move(event));
        }
    }

    if (self.m_deliveredBy == DeliveredBy::kSenders) {
        std::uint64_t const dispatchThread = self.m_dispatchThread;
        if (dispatchThread == 0 || dispatchThread == Qv::QvThreadGetID()) {
            dispatchLocalEvents();
        }
    }
}

void QvEventDispatcher::addLocalEvent(QvSimEvent&& event)
{
    m_localEvents.push_back(std::move(event));
}

void QvEventDispatcher::addRemoteEvent(QvSimEvent const& event)
{
    if (m_sparePayloads.empty()) {
        m_sparePayloads.emplace_back();
    }
    m_remoteEvents.emplace_back(event, std::move(m_sparePayloads.back()));
    m_sparePayloads.pop_back();
}

void QvEventDispatcher::_addDelayedEvent(QvSimEvent&& event, bool local, bool remote)
{
    std::lock_guard const lock(m_delayedMutex);
    m_delayedEvents.push_back({Qv::QvTimer(), std::move(event), local, remote});
    m_hasDelayedEvents = true;
}

void QvEventDispatcher::preUpdate()
{
    QvEventDispatcher& self = instance();
    Profiler* const profiler = self.m_applicationContext.getProfiler();
    {
        QvScopedProfilingSection const section(profiler, kDelayedEventsSection, nullptr, nullptr);
        self.sendDueEvents();
    }
    QvScopedProfilingSection const section(profiler, kLocalEventsSection, nullptr, nullptr);
    dispatchLocalEvents();
}

void QvEventDispatcher::postUpdate()
{
    QvScopedProfilingSection const section(
        instance().m_applicationContext.getProfiler(), kRemoteEventsSection, nullptr, nullptr);
    dispatchRemoteEvents();
}

void QvEventDispatcher::sendDueEvents()
{
    if (!m_hasDelayedEvents) {
        return;
    }
    std::list<DelayedEvent> due;
    {
        std::lock_guard const lock(m_delayedMutex);
        for (auto entry = m_delayedEvents.begin(); entry != m_delayedEvents.end();) {
            auto const next = std::next(entry);
            if (entry->timer.getTime() >= entry->event.getDelay()) {
                due.splice(due.end(), m_delayedEvents, entry);
            }
            entry = next;
        }
        m_hasDelayedEvents = !m_delayedEvents.empty();
    }
    try {
        while (!due.empty()) {
            DelayedEvent record = std::move(due.front());
            due.pop_front();
            record.event.setDelay(0);
            sendEventImplementation(std::move(record.event), true, record.local, record.remote);
        }
    } catch (...) {
        // The events behind the failed one are sent in the next frame.
        std::lock_guard const lock(m_delayedMutex);
        m_delayedEvents.splice(m_delayedEvents.begin(), due);
        m_hasDelayedEvents = true;
        throw;
    }
}

/// The next application would get what is still waiting at the end of this one.
void QvEventDispatcher::discardEvents()
{
    std::vector<QvSimEvent> discarded;
    {
        std::lock_guard const queuesLock(m_queuesMutex);
        std::lock_guard const delayedLock(m_delayedMutex);
        discarded.swap(m_localEvents);
        for (DelayedEvent& record : m_delayedEvents) {
            discarded.push_back(std::move(record.event));
        }
        m_delayedEvents.clear();
        m_hasDelayedEvents = false;
    }
    std::ranges::for_each(discarded, signalIfAutomatic);
}

void QvEventDispatcher::dispatchLocalEvents()
{
    QvEventDispatcher& self = instance();
    std::uint64_t noThread = 0;
    if (self.m_dispatchThread == noThread) {
        self.m_dispatchThread.compare_exchange_strong(noThread, Qv::QvThreadGetID());
    }

    // m_frameDelivery is in use if a listener calls this function, or if another thread delivers at the same time.
    std::optional<Delivery> other;
    Delivery* delivery = self.m_frameDelivery.get();
    {
        std::lock_guard const lock(self.m_queuesMutex);
        if (delivery->isRunning.load(std::memory_order_acquire)) {
            delivery = &other.emplace();
        }
        delivery->isRunning.store(true, std::memory_order_relaxed);
        delivery->events.swap(self.m_localEvents);
    }
    RunningDelivery const running(*delivery);
    self.receiveRemoteEvents(delivery->events);
    self.notifyListenersImplementation(*delivery);
}

void QvEventDispatcher::receiveRemoteEvents(std::vector<QvSimEvent>& batch)
{
    try {
        withEventChannel([&](QvSharedEventChannel& channel) { channel.receiveEvents(batch); });
    } catch (...) {
        putBack(batch, 0);
        throw;
    }
}

void QvEventDispatcher::dispatchRemoteEvents()
{
    instance().sendRemoteEvents(instance().m_outgoingEvents);
}

void QvEventDispatcher::_dispatchLastRemoteEvents()
{
    // Never freed: the channel may use the batch until the process ends.
    instance().sendRemoteEvents(*new std::vector<QvSimEvent>);
}

/// `batch` still holds the events of the last call, which the channel could use until now. Keeps their memory for new
/// events, then sends the waiting ones.
void QvEventDispatcher::sendRemoteEvents(std::vector<QvSimEvent>& batch)
{
    {
        std::lock_guard const lock(m_queuesMutex);
        for (QvSimEvent& sent : batch) {
            if (m_sparePayloads.size() < kMostSparePayloads && sent.data().capacity() <= kLargestSparePayload) {
                m_sparePayloads.push_back(std::move(sent.data()));
            }
        }
        batch.clear();
        batch.swap(m_remoteEvents);
    }
    if (!batch.empty()) {
        withEventChannel([&](QvSharedEventChannel& channel) { channel.sendEvents(batch); });
    }
}

void QvEventDispatcher::notifySharedEventChannel(QvSimEvent const& event)
{
    withEventChannel([&](QvSharedEventChannel& channel) { channel.sendEvent(event); });
}

void QvEventDispatcher::notifyListeners(QvSimEvent const& event)
{
    Delivery delivery;
    RunningDelivery const running(delivery);
    notifyListeners(event, delivery);
}

void QvEventDispatcher::notifyListeners(QvSimEvent const& event, Delivery& delivery)
{
    if (delivery.id != event.ID() || delivery.version != m_listenersVersion) {
        findListeners(event.ID(), delivery);
    }
    delivery.event = &event;
    Qv::AllSteps steps;
    for (QvSimEventListener* const listener : delivery.listeners) {
        if (listener) {
            steps.run([&] { listener->listenEvent(event); });
        }
    }
    signalIfAutomatic(event);
    steps.finish();
}

bool QvEventDispatcher::isCurrentEventRemote()
{
    Delivery const* const delivery = Delivery::innermost;
    return delivery && delivery->event && !delivery->event->isFromMe();
}

void QvEventDispatcher::findListeners(std::int32_t id, Delivery& delivery)
{
    std::lock_guard const lock(m_listenersMutex);
    delivery.id = id;
    delivery.version = m_listenersVersion;
    delivery.listeners.clear();
    auto const [first, last] = m_listeners.equal_range(id);
    for (auto entry = first; entry != last; ++entry) {
        delivery.listeners.push_back(entry->second);
    }
}

void QvEventDispatcher::_forgetInDelivery(QvSimEventListener const* listener)
{
    for (Delivery* delivery = Delivery::innermost; delivery; delivery = delivery->outer) {
        std::replace(delivery->listeners.begin(), delivery->listeners.end(), const_cast<QvSimEventListener*>(listener),
            static_cast<QvSimEventListener*>(nullptr));
    }
}

void QvEventDispatcher::notifyListenersImplementation(Delivery& delivery)
{
    std::size_t next = 0;
    try {
        while (next < delivery.events.size()) {
            notifyListeners(delivery.events[next++], delivery);
        }
    } catch (...) {
        putBack(delivery.events, next);
        throw;
    }
}

void QvEventDispatcher::putBack(std::vector<QvSimEvent>& events, std::size_t firstUndelivered)
{
    // A new queue, because inserting into the present one assigns events, which loses their done signals.
    std::vector<QvSimEvent> queue(
        std::make_move_iterator(events.begin() + static_cast<std::ptrdiff_t>(firstUndelivered)),
        std::make_move_iterator(events.end()));
    std::lock_guard const lock(m_queuesMutex);
    for (QvSimEvent& later : m_localEvents) {
        queue.push_back(std::move(later));
    }
    m_localEvents.swap(queue);
}

void QvEventDispatcher::_enableExternalControl(bool enable)
{
    QvEventDispatcher& self = instance();
    if (enable) {
        self.m_dispatchThread = Qv::QvThreadGetID();
        self.m_deliveredBy = DeliveredBy::kFrames;
        return;
    }
    std::size_t attempts = kLastDeliveries;
    {
        std::lock_guard const queuesLock(self.m_queuesMutex);
        std::lock_guard const delayedLock(self.m_delayedMutex);
        self.m_deliveredBy = DeliveredBy::kEnd;
        // Each event may have a listener that throws, which ends a delivery.
        attempts += self.m_localEvents.size();
    }
    Qv::AllSteps steps;
    steps.run(&dispatchRemoteEvents);
    for (std::size_t deliveries = 0; deliveries < kLastDeliveries && attempts > 0; --attempts) {
        steps.run([&] {
            dispatchLocalEvents();
            ++deliveries;
        });
    }
    steps.run(&dispatchRemoteEvents); // What the listeners have answered.
    self.discardEvents();
    self.m_deliveredBy = DeliveredBy::kSenders;
    steps.finish();
}

bool QvEventDispatcher::isExternalControlEnabled()
{
    return instance().m_deliveredBy == DeliveredBy::kFrames;
}

void QvEventDispatcher::_setNetworkConfiguration(QvSmartInterface<NetworkConfiguration> const& configuration)
{
    QvEventDispatcher& self = instance();
    QvSmartInterface<NetworkConfiguration> previous = configuration;
    std::lock_guard const lock(self.m_networkMutex);
    std::swap(previous, self.m_networkConfiguration);
    self.m_hasNetwork = self.m_networkConfiguration.get() != nullptr;
}

void QvEventDispatcher::_leaveNetwork(NetworkConfiguration const& network)
{
    QvEventDispatcher& self = instance();
    {
        std::lock_guard const lock(self.m_networkMutex);
        if (self.m_networkConfiguration.get() != &network) {
            return;
        }
    }
    Qv::AllSteps steps;
    steps.run(&dispatchRemoteEvents);
    _setNetworkConfiguration({});
    steps.finish();
}

void QvEventDispatcher::_setApplicationContext(ApplicationContext const& context)
{
    instance().m_applicationContext = context;
}

} // namespace QvSim
