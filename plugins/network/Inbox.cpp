/*
 * Reads messages from a DDS topic, either on request with take() or on a thread that deliverTo()
 * starts. That thread sleeps on a wait set and empties the reader each time it wakes.
 */
#include "Inbox.h"

#include <utility>

namespace QvSim::Network {

Inbox::Inbox(Entity const& topic, std::uint32_t depth)
    : m_reader(dds_create_reader(dds_get_participant(topic.get()), topic.get(), makeQos(depth).get(), nullptr))
{
}

Inbox::~Inbox()
{
    if (m_thread.joinable()) {
        // The flag comes before the trigger, so that the woken thread sees it. The trigger stays
        // on: a wait that begins later returns at once.
        m_isOver = true;
        dds_waitset_set_trigger(m_waitSet.get(), true);
        m_thread.join();
    }
    dds_free(m_message.bytes._buffer);
}

bool Inbox::take(std::span<std::uint8_t const>& bytes)
{
    void* message = &m_message;
    dds_sample_info_t info;
    while (dds_take(m_reader.get(), &message, &info, 1, 1) > 0) {
        // A sample without data only tells that a writer has come or gone.
        if (info.valid_data) {
            bytes = {m_message.bytes._buffer, m_message.bytes._length};
            return true;
        }
    }
    return false;
}

void Inbox::deliverTo(std::function<void(std::span<std::uint8_t const>)> receiver)
{
    m_waitSet = Entity(dds_create_waitset(dds_get_participant(m_reader.get())));
    // Attached to itself, the wait set also wakes by its own trigger, which the destructor uses.
    dds_waitset_attach(m_waitSet.get(), m_waitSet.get(), 0);
    dds_waitset_attach(m_waitSet.get(), dds_create_readcondition(m_reader.get(), DDS_ANY_STATE), 0);
    m_thread = std::thread([this, receiver = std::move(receiver)] {
        std::span<std::uint8_t const> message;
        while (!m_isOver) {
            dds_waitset_wait(m_waitSet.get(), nullptr, 0, DDS_INFINITY);
            while (!m_isOver && take(message)) {
                receiver(message);
            }
        }
    });
}

} // namespace QvSim::Network
