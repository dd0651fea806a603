#pragma once

#include "QvData/FieldBase.h"
#include "distribution/ExtensionFieldPath.h"

#include <cstddef>
#include <cstdint>

namespace QvSim {

class ByteReader;
class ByteWriter;
struct ReplicationContext;

/// What stands before the value of a field in frames and events.
struct FieldHeader
{
    static void write(QvData::FieldBase const& field, ExtensionFieldPath const& path, ByteWriter& bytes);
    /// Marks the header that ends there as one without a value.
    static void removeValue(char* headerEnd);
    void read(ByteReader& bytes);
    static std::size_t sizeOf(ExtensionFieldPath const& path) { return sizeFor(path.m_ids.size()); }

    /// The size of a header whose path has so many ids.
    static std::size_t sizeFor(std::uint64_t idCount)
    {
        return sizeof idCount + (idCount + 1) * sizeof(int) + sizeof type + sizeof id;
    }

    ExtensionFieldPath path;
    std::uint16_t type = 0;
    std::uint32_t id = 0;
};

/// An element of a vector travels with all of the vector.
QvData::FieldBase const& replicatedFieldOf(QvData::FieldBase const& field);

/// Writes a record that stands on its own: this process, the extension, the field and its whole value. False, and
/// nothing is written, when no other process could know the extension.
bool _serializeFullFieldInfo(QvData::FieldBase const& field, ReplicationContext const& context, ByteWriter& bytes);

} // namespace QvSim
