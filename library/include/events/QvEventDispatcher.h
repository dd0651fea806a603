#pragma once

#include "QvPlatform/Mutex.h"
#include "QvPlatform/QvTimer.h"
#include "application/ApplicationContext.h"
#include "events/QvSimEvent.h"
#include "extensions/QvSmartInterface.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <vector>

namespace QvSim {

class NetworkConfiguration;
class QvSimEventListener;

/// The event hub of the process. It delivers events to the listeners of their id, at once or from a queue, and hands
/// events for the other processes to the network's event channel.
///
/// Without an application queued events are delivered as soon as something is sent on the dispatch thread, the first
/// thread that delivered. While an application exists its frame loop delivers them: local ones at the start of a frame,
/// remote ones at its end.
///
/// Any thread may send, register and unregister. No listener is called and nothing is sent under a lock that senders
/// take. What a listener throws reaches whoever triggered the delivery, once the other listeners have heard the event;
/// the events behind it stay queued.
class QvEventDispatcher
{
public:
    static QvEventDispatcher& instance();

    /// Listeners of one id are called in the order of their registration. A second registration changes nothing.
    static void registerListener(std::int32_t id, QvSimEventListener* listener);
    static void unregisterListener(std::int32_t id, QvSimEventListener* listener);

    /// "Immediately" delivers on the calling thread. An event with a delay is sent at the first frame start after it.
    static void sendEventLocally(QvSimEvent event);
    static void sendEventLocallyImmediately(QvSimEvent event);
    static void sendEventLocallyAndRemotely(QvSimEvent event);
    static void sendEventLocallyAndRemotelyImmediately(QvSimEvent event);
    static void sendEventRemotely(QvSimEvent event);
    static void sendEventRemotelyImmediately(QvSimEvent event);
    /// Delivers on the dispatch thread and returns when that is done.
    static void sendEventLocallyImmediatelyBlocking(QvSimEvent const& event);
    static void sendEventImplementation(QvSimEvent&& event, bool immediate, bool local, bool remote);

    /// The start and the end of a frame.
    static void preUpdate();
    static void postUpdate();

    static void dispatchLocalEvents();
    static void dispatchRemoteEvents();
    /// The same for a process that is about to end, on any thread, whatever the frame loop does meanwhile.
    static void _dispatchLastRemoteEvents();

    /// An application takes over the delivery, or gives it back: then the queues are emptied and events that still wait
    /// for their delay are dropped.
    static void _enableExternalControl(bool enable);
    static bool isExternalControlEnabled();

    /// The network that carries events to the other processes; an empty one ends that.
    static void _setNetworkConfiguration(QvSmartInterface<NetworkConfiguration> const& configuration);
    /// Sends what waits for the other processes and asks the network for nothing from then on. Does nothing when
    /// another one carries the events.
    static void _leaveNetwork(NetworkConfiguration const& network);
    /// For listeners that die while this thread delivers an event to them.
    static void _forgetInDelivery(QvSimEventListener const* listener);
    /// Whose profiler measures the dispatcher.
    static void _setApplicationContext(ApplicationContext const& context);

private:
    struct DelayedEvent
    {
        Qv::QvTimer timer;
        QvSimEvent event;
        bool local;
        bool remote;
    };

    struct Delivery;
    struct RunningDelivery;

    QvEventDispatcher();
    ~QvEventDispatcher();

    // Under the mutex of the queues.
    void addLocalEvent(QvSimEvent&& event);
    void addRemoteEvent(QvSimEvent const& event);

    void _addDelayedEvent(QvSimEvent&& event, bool local, bool remote);
    void sendDueEvents();
    void discardDelayedEvents();
    void notifyListeners(QvSimEvent const& event);
    void notifyListeners(QvSimEvent const& event, Delivery& delivery);
    void findListeners(std::int32_t id, Delivery& delivery);
    void notifyListenersImplementation(Delivery& delivery);
    void receiveRemoteEvents(std::vector<QvSimEvent>& batch);
    void sendRemoteEvents(std::vector<QvSimEvent>& batch);
    void notifySharedEventChannel(QvSimEvent const& event);
    void putBack(std::vector<QvSimEvent>& events, std::size_t firstUndelivered);
    /// Does nothing without a network.
    template <class Call>
    void withEventChannel(Call const& call);

    std::multimap<std::int32_t, QvSimEventListener*> m_listeners;
    /// Grows with every change of the listeners, under their mutex.
    std::atomic<std::uint64_t> m_listenersVersion = 1;
    QvPlatform::Mutex m_listenersMutex;
    std::vector<QvSimEvent> m_localEvents;
    std::vector<QvSimEvent> m_remoteEvents;
    QvPlatform::Mutex m_queuesMutex;
    std::atomic<std::uint64_t> m_dispatchThread = 0;
    std::list<DelayedEvent> m_delayedEvents;
    /// Spares each frame the lock. Changes under it.
    std::atomic<bool> m_hasDelayedEvents = false;
    QvPlatform::Mutex m_delayedMutex;
    std::atomic<bool> m_externalControl = false;
    QvSmartInterface<NetworkConfiguration> m_networkConfiguration;
    /// Spares the lock where there is none. Changes under it.
    std::atomic<bool> m_hasNetwork = false;
    ApplicationContext m_applicationContext;
    /// Guards the network configuration only.
    QvPlatform::Mutex m_networkMutex;
    /// The frame loop's. The event channel may work with a batch until the next one.
    std::vector<QvSimEvent> m_outgoingEvents;
    /// The frame loop's, whose memory later events use again. Taken under the lock of the queues.
    std::unique_ptr<Delivery> const m_frameDelivery;
    /// Memory of sent events, used again so that a frame's events need none: guarded like the queues.
    std::vector<std::vector<std::uint8_t>> m_sparePayloads;
};

} // namespace QvSim
