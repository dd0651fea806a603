#pragma once

#include "Dds.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <thread>

namespace QvSim::Network {

/// Sends messages to the other processes on a thread of its own, so that callers never wait for the network. Any thread
/// may post.
class Outbox
{
public:
    /// Only the last `depth` messages wait for a slow network; 0 lets all wait.
    Outbox(Entity const& topic, std::uint32_t depth);
    /// Delivers what was posted, but gives up on readers that stay silent, within two seconds.
    ~Outbox();
    Outbox(Outbox const&) = delete;
    Outbox& operator=(Outbox const&) = delete;

    void post(Bytes message);
    /// An empty message. With a limited depth it has the memory of one that was sent.
    Bytes takeMemory();

private:
    void sendMessages();

    Entity m_writer;
    std::uint32_t const m_depth;
    std::deque<Bytes> m_messages;
    Bytes m_memory;
    std::atomic<bool> m_isOver = false;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::thread m_thread;
};

} // namespace QvSim::Network
