#pragma once

#include "Dds.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <span>
#include <thread>

namespace QvSim::Network {

/// Receives the messages of the other processes. One thread at a time.
class Inbox
{
public:
    /// Keeps the last `depth` messages until they are taken; 0 keeps all.
    Inbox(Entity const& topic, std::uint32_t depth);
    ~Inbox();
    Inbox(Inbox const&) = delete;
    Inbox& operator=(Inbox const&) = delete;

    /// Takes the oldest message; its bytes are valid until the next call. False when there is none.
    bool take(std::span<std::uint8_t const>& bytes);

    /// From then on a thread of the inbox gives each message to the receiver as it comes.
    void deliverTo(std::function<void(std::span<std::uint8_t const>)> receiver);

private:
    Entity m_reader;
    /// Its memory is used for one message after the other.
    Message m_message{};
    Entity m_waitSet;
    std::atomic<bool> m_isOver = false;
    std::thread m_thread;
};

} // namespace QvSim::Network
