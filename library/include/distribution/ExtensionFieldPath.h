#pragma once

#include <iosfwd>
#include <vector>

namespace QvData {

class FieldBase;

} // namespace QvData

namespace QvSim {

class ByteReader;
class ByteWriter;
class QvExtension;

/// Names a field within its extension, the same in every process: by the ids of the fields on the way down to it, from
/// the container of all the extension's fields to the field itself, and by a hash of these. A plain value.
class ExtensionFieldPath
{
public:
    ExtensionFieldPath() = default;
    /// An element of a vector has the path of the vector.
    explicit ExtensionFieldPath(QvData::FieldBase const& field);

    /// The invalid field when the path leads to no field of the extension.
    QvData::FieldBase& findFieldFromExtension(QvExtension& extension) const;
    /// The other path is this one or leads further down.
    bool includes(ExtensionFieldPath const& other) const;

    void serialize(std::ostream& stream) const;
    void serialize(ByteWriter& bytes) const;
    /// The hash is taken as it comes. Throws SuspiciousData, and changes nothing, when the path is implausibly long.
    void deserialize(std::istream& stream);
    /// Fails the bytes when the path is longer than they are.
    void deserialize(ByteReader& bytes);

    std::vector<int> m_ids;
    int m_hash = 0;

private:
    void _computePath(QvData::FieldBase const& field);
};

} // namespace QvSim
