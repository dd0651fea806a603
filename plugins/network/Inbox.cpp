#include "Inbox.h"

#include <memory>
#include <utility>

namespace QvSim::Network {

Inbox::Inbox(Entity const& topic, std::uint32_t depth)
    : m_reader(dds_create_reader(dds_get_participant(topic.get()), topic.get(), makeQos(depth).get(), nullptr))
{
}

Inbox::~Inbox()
{
    dds_set_listener(m_reader.get(), nullptr); // Waits for a delivery that is going on.
    dds_free(m_message.bytes._buffer);
}

bool Inbox::take(std::span<std::uint8_t const>& bytes)
{
    void* message = &m_message;
    dds_sample_info_t info;
    while (dds_take(m_reader.get(), &message, &info, 1, 1) > 0) {
        // Some only tell that a writer has come or gone.
        if (info.valid_data) {
            bytes = {m_message.bytes._buffer, m_message.bytes._length};
            return true;
        }
    }
    return false;
}

void Inbox::deliverTo(std::function<void(std::span<std::uint8_t const>)> receiver)
{
    m_receiver = std::move(receiver);
    std::unique_ptr<dds_listener_t, decltype(&dds_delete_listener)> const listener(
        dds_create_listener(this), &dds_delete_listener);
    dds_lset_data_available(listener.get(), [](dds_entity_t, void* inbox) {
        auto& self = *static_cast<Inbox*>(inbox);
        std::span<std::uint8_t const> message;
        while (self.take(message)) {
            self.m_receiver(message);
        }
    });
    dds_set_listener(m_reader.get(), listener.get());
}

} // namespace QvSim::Network
