#include "Inbox.h"

namespace QvSim::Network {

Inbox::Inbox(Entity const& topic, std::uint32_t depth)
    : m_reader(dds_create_reader(dds_get_participant(topic.get()), topic.get(), makeQos(depth).get(), nullptr))
{
}

Inbox::~Inbox()
{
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

} // namespace QvSim::Network
