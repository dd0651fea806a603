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
/// take. What a listener throws reaches the caller of the delivery after the other listeners have been called; the
/// events behind it stay queued.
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
    /// Delivers on the dispatch thread and returns when that is done. Without an application, or while the dispatch
    /// thread itself waits for a call that this thread is in, the event is delivered here.
    static void sendEventLocallyImmediatelyBlocking(QvSimEvent const& event);
    static void sendEventImplementation(QvSimEvent&& event, bool immediate, bool local, bool remote);

    /// For listeners: whether another process has sent the event that this thread is delivering.
    static bool isCurrentEventRemote();

    /// The start and the end of a frame.
    static void preUpdate();
    static void postUpdate();

    /// Calls the listeners for queued events of this process, and for events that the network has brought.
    static void dispatchLocalEvents();
    /// Sends the queued events for the other processes.
    static void dispatchRemoteEvents();
    /// As dispatchRemoteEvents(), for a process that is about to end. Works on any thread, also while the frame loop
    /// sends.
    static void _dispatchLastRemoteEvents();

    /// With true, an application takes over the delivery. With false it gives it back: the queues are emptied, and
    /// events that still wait for their delay are dropped.
    static void _enableExternalControl(bool enable);
    static bool isExternalControlEnabled();

    /// The network that carries events to the other processes; with an empty handle none is sent any more.
    static void _setNetworkConfiguration(QvSmartInterface<NetworkConfiguration> const& configuration);
    /// Sends the queued events for the other processes, and uses the network no more. Does nothing when another network
    /// carries the events.
    static void _leaveNetwork(NetworkConfiguration const& network);
    /// Called by listeners that are destroyed while this thread delivers an event: they are not called any more.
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

    /// Whose calls deliver the queued events.
    enum class DeliveredBy
    {
        kSenders,
        kFrames,
        /// The end of an application, which delivers what the listeners send meanwhile as the frames do.
        kEnd
    };

    struct Delivery;
    struct RunningDelivery;

    QvEventDispatcher();
    ~QvEventDispatcher();

    // To be called under m_queuesMutex.
    void addLocalEvent(QvSimEvent&& event);
    void addRemoteEvent(QvSimEvent const& event);

    bool queueWithDoneSignal(QvSimEvent const& event);
    void _addDelayedEvent(QvSimEvent&& event, bool local, bool remote);
    void sendDueEvents();
    void discardEvents();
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
    /// True while m_delayedEvents is not empty. Written under m_delayedMutex and read without it, so that most frames
    /// need no lock.
    std::atomic<bool> m_hasDelayedEvents = false;
    QvPlatform::Mutex m_delayedMutex;
    std::atomic<DeliveredBy> m_deliveredBy = DeliveredBy::kSenders;
    QvSmartInterface<NetworkConfiguration> m_networkConfiguration;
    /// True while there is a network. Written under m_networkMutex and read without it, so that processes without a
    /// network need no lock.
    std::atomic<bool> m_hasNetwork = false;
    ApplicationContext m_applicationContext;
    /// Guards the network configuration only.
    QvPlatform::Mutex m_networkMutex;
    /// The batch that the frame loop has sent last. The event channel may use it until the next one is sent.
    std::vector<QvSimEvent> m_outgoingEvents;
    /// The delivery of the frame loop, whose memory is used again in each frame. Marked as running under m_queuesMutex.
    std::unique_ptr<Delivery> const m_frameDelivery;
    /// Memory of sent events, for later ones, so that a frame allocates none. Guarded by m_queuesMutex.
    std::vector<std::vector<std::uint8_t>> m_sparePayloads;
};

} // namespace QvSim
