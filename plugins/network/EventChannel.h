#pragma once

#include "Inbox.h"
#include "Outbox.h"
#include "distribution/QvSharedEventChannel.h"

#include <memory>
#include <mutex>
#include <optional>

namespace QvSim::Network {

/// Carries events while it is open; else they are dropped. Any thread may send, all else belongs to the simulation
/// thread.
class EventChannel : public QvSharedEventChannel
{
public:
    /// An open channel is closed and opened again: events that were not received yet are lost.
    void open(Entity const& topic);
    void close();

    void sendEventImplementation(QvSimEvent const& event) override;
    void sendEventsImplementation(std::vector<QvSimEvent> const& events) override;
    void receiveEventsImplementation(std::vector<QvSimEvent>& events) override;

private:
    void exchangeOutbox(std::unique_ptr<Outbox> outbox);
    void post(Bytes message);

    std::optional<Inbox> m_inbox;
    std::unique_ptr<Outbox> m_outbox;
    std::mutex m_outboxMutex;
};

} // namespace QvSim::Network
