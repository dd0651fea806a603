/*
 * Queues messages and writes them to a DDS topic on a thread of its own. post() only appends to
 * the queue under the lock; sendMessages() takes from its front and writes with the lock open, so
 * a slow network does not hold up callers.
 */
#include "Outbox.h"

#include <utility>

namespace QvSim::Network {

Outbox::Outbox(Entity const& topic, std::uint32_t depth)
    : m_writer(dds_create_writer(dds_get_participant(topic.get()), topic.get(), makeQos(depth).get(), nullptr))
    , m_depth(depth)
    , m_thread([this] { sendMessages(); })
{
}

Outbox::~Outbox()
{
    {
        std::lock_guard const lock(m_mutex);
        // Set under the lock: otherwise the thread could miss the notification between its check
        // and its sleep.
        m_isOver = true;
    }
    m_changed.notify_one();
    m_thread.join();
}

void Outbox::post(Bytes message)
{
    std::lock_guard const lock(m_mutex);
    if (m_depth > 0 && m_messages.size() == m_depth) {
        m_messages.pop_front();
    }
    m_messages.push_back(std::move(message));
    m_changed.notify_one();
}

Bytes Outbox::takeMemory()
{
    std::lock_guard const lock(m_mutex);
    m_memory.clear();
    return std::exchange(m_memory, {});
}

void Outbox::sendMessages()
{
    std::unique_lock lock(m_mutex);
    while (true) {
        m_changed.wait(lock, [this] { return m_isOver || !m_messages.empty(); });
        // Nothing is left and the outbox is over. While messages wait, the loop goes on, so the
        // rest is still sent.
        if (m_messages.empty()) {
            return;
        }
        Bytes bytes = std::move(m_messages.front());
        m_messages.pop_front();
        lock.unlock();
        auto const size = static_cast<std::uint32_t>(bytes.size());
        Message const message{{._maximum = size, ._length = size, ._buffer = bytes.data(), ._release = false}};
        while (dds_write(m_writer.get(), &message) == DDS_RETCODE_TIMEOUT) {
            // At the end one timeout is enough to give up this message and those behind it.
            if (m_isOver) {
                return;
            }
        }
        lock.lock();
        if (m_depth > 0) { // Without a limit a single large message would keep its memory.
            m_memory = std::move(bytes);
        }
    }
}

} // namespace QvSim::Network
