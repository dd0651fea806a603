#include "EventChannel.h"

#include "EventMessage.h"
#include "events/QvSimEvent.h"

#include <utility>

namespace QvSim::Network {

namespace {

/// A frame reads no more than this, some ten thousand small events. After the process or the network was stopped,
/// hundreds of times as many may wait, and would hold up the frame for long.
constexpr std::size_t kMostBytesAtOnce = 4 << 20;

} // namespace

void EventChannel::open(Entity const& topic)
{
    m_inbox.emplace(topic, 0);
    exchangeOutbox(std::make_unique<Outbox>(topic, 0));
}

void EventChannel::close()
{
    exchangeOutbox(nullptr);
    m_inbox.reset();
}

void EventChannel::exchangeOutbox(std::unique_ptr<Outbox> outbox)
{
    // The former outbox ends when the lock is open: it may take long to deliver the rest, and senders must not wait for
    // that.
    std::lock_guard const lock(m_outboxMutex);
    m_outbox.swap(outbox);
}

void EventChannel::post(Bytes message)
{
    std::lock_guard const lock(m_outboxMutex);
    if (m_outbox) {
        m_outbox->post(std::move(message));
    }
}

void EventChannel::sendEventImplementation(QvSimEvent const& event)
{
    Bytes message;
    append(message, event);
    post(std::move(message));
}

void EventChannel::sendEventsImplementation(std::vector<QvSimEvent> const& events)
{
    Bytes message;
    for (QvSimEvent const& event : events) {
        append(message, event);
    }
    post(std::move(message));
}

void EventChannel::receiveEventsImplementation(std::vector<QvSimEvent>& events)
{
    std::span<std::uint8_t const> message;
    for (std::size_t bytes = 0; bytes < kMostBytesAtOnce && m_inbox && m_inbox->take(message);
         bytes += message.size()) {
        readEvents(message, events);
    }
}

} // namespace QvSim::Network
