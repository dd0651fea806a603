/*
 * Wraps the handles of Cyclone DDS in owners and describes a single message type, a sequence of
 * bytes, which all topics share. The content is thus opaque to DDS, and the channels have to
 * serialize it themselves.
 */
#include "Dds.h"

#include <cstddef>
#include <stdexcept>
#include <string>
#include <utility>

namespace QvSim::Network {

namespace {

// The serializer's program for Message: one member, a sequence of single bytes at the given
// offset, then the end. It must change together with the struct.
constexpr std::uint32_t kOperations[] = {static_cast<std::uint32_t>(DDS_OP_ADR) |
                                             static_cast<std::uint32_t>(DDS_OP_TYPE_SEQ) |
                                             static_cast<std::uint32_t>(DDS_OP_SUBTYPE_1BY),
    offsetof(Message, bytes), static_cast<std::uint32_t>(DDS_OP_RTS)};

// Without keys all messages of a topic form one instance, so a history depth counts over the whole
// topic. The two operations take three words, because the offset belongs to the first.
constexpr dds_topic_descriptor_t kDescriptor{.m_size = sizeof(Message),
    .m_align = alignof(Message),
    .m_flagset = 0,
    .m_nkeys = 0,
    .m_typename = "Message",
    .m_keys = nullptr,
    .m_nops = 2,
    .m_ops = kOperations,
    .m_meta = "",
    .type_information = {},
    .type_mapping = {},
    .restrict_data_representation = 0};

} // namespace

Entity::Entity(dds_entity_t handle)
    : m_handle(handle)
{
    // Cyclone DDS returns either a handle or a negative error code in the same integer.
    if (handle < 0) {
        throw std::runtime_error(std::string("Cyclone DDS: ") + dds_strretcode(handle));
    }
}

// Leaves 0 behind, which the destructor passes over, so that the entity is deleted once.
Entity::Entity(Entity&& other) noexcept
    : m_handle(std::exchange(other.m_handle, 0))
{
}

Entity& Entity::operator=(Entity&& other) noexcept
{
    // The former entity goes to the other object and is deleted with it. Assigning a temporary
    // Entity() therefore deletes at the end of that statement, which lets an owner fix the order.
    std::swap(m_handle, other.m_handle);
    return *this;
}

Entity::~Entity()
{
    if (m_handle > 0) {
        dds_delete(m_handle);
    }
}

Entity makeTopic(Entity const& participant, char const* name)
{
    return Entity(dds_create_topic(participant.get(), &kDescriptor, name, nullptr, nullptr));
}

Qos makeQos(std::uint32_t depth)
{
    Qos qos(dds_create_qos(), &dds_delete_qos);
    // A write that finds no room waits at most one second before it fails.
    dds_qset_reliability(qos.get(), DDS_RELIABILITY_RELIABLE, DDS_SECS(1));
    // With KEEP_ALL the depth has no meaning, so passing 0 does no harm.
    dds_qset_history(
        qos.get(), depth == 0 ? DDS_HISTORY_KEEP_ALL : DDS_HISTORY_KEEP_LAST, static_cast<std::int32_t>(depth));
    dds_qset_ignorelocal(qos.get(), DDS_IGNORELOCAL_PARTICIPANT);
    return qos;
}

} // namespace QvSim::Network
