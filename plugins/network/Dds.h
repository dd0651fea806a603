#pragma once

#include <dds/dds.h>

#include <cstdint>
#include <memory>
#include <vector>

/// What channels need of Cyclone DDS: topics whose messages are plain bytes.
namespace QvSim::Network {

using Bytes = std::vector<std::uint8_t>;

/// Owns an entity of Cyclone DDS, with all entities that were made from it.
class Entity
{
public:
    Entity() = default;
    /// Takes what a function of Cyclone DDS has made; throws when that is an error.
    explicit Entity(dds_entity_t handle);
    Entity(Entity&& other) noexcept;
    Entity& operator=(Entity&& other) noexcept;
    ~Entity();

    dds_entity_t get() const { return m_handle; }

private:
    dds_entity_t m_handle = 0;
};

struct Message
{
    dds_sequence_t bytes;
};

Entity makeTopic(Entity const& participant, char const* name);

using Qos = std::unique_ptr<dds_qos_t, decltype(&dds_delete_qos)>;

/// For writers and readers that lose nothing, but may keep only the last `depth` messages; 0 keeps all. Readers do not
/// receive what their own process writes.
Qos makeQos(std::uint32_t depth);

} // namespace QvSim::Network
