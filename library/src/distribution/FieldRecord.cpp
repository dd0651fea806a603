/*
 * Writes, reads and blanks the header that stands before a field's value, and builds on it the
 * self-contained record of one field. Such a record holds the local process, the two words of the
 * extension's key, the header and then the value. Vectors go out in one piece through
 * VectorSerializer unless their items are strings; all other values go through FieldTreeWriter.
 * FieldOwnership::sendChange() puts its stamp behind the record.
 */
#include "FieldRecord.h"

#include "FieldTreeWriter.h"
#include "FieldWarning.h"
#include "Qv/ByteReader.h"
#include "QvData/VectorBase.h"
#include "QvData/VectorItemBase.h"
#include "ReplicationContext.h"
#include "distribution/VectorSerializer.h"

#include <cstring>

namespace QvSim {

void FieldHeader::write(QvData::FieldBase const& field, ExtensionFieldPath const& path, ByteWriter& bytes)
{
    path.serialize(bytes);
    bytes.put<std::uint16_t>(field.getType());
    bytes.put<std::uint32_t>(field.getID().getValue());
}

void FieldHeader::removeValue(char* headerEnd)
{
    // The zeros read back as "no type" only while kUnknownType is 0. write() has to keep type and
    // id last, as the final 2 + 4 bytes of the header.
    static_assert(QvData::Types::kUnknownType == 0);
    constexpr std::size_t kSize = sizeof type + sizeof id;
    std::memset(headerEnd - kSize, 0, kSize);
}

void FieldHeader::read(ByteReader& bytes)
{
    path.deserialize(bytes);
    type = bytes.get<std::uint16_t>();
    id = bytes.get<std::uint32_t>();
}

QvData::FieldBase const& replicatedFieldOf(QvData::FieldBase const& field)
{
    if (field.getType() == QvData::Types::kVectorItemType) {
        if (auto const* const vector = static_cast<QvData::VectorItemBase const&>(field).getVector()) {
            return *vector;
        }
    }
    return field;
}

bool _serializeFullFieldInfo(QvData::FieldBase const& field, ReplicationContext const& context, ByteWriter& bytes)
{
    QvData::FieldBase const& sent = replicatedFieldOf(field);
    ReplicationContext::RawID const key = context.keyOf(sent);
    // Checked before the first put, so that an extension without a key leaves the bytes as they
    // were.
    if (key == ReplicationContext::RawID()) {
        static QvSerializationUtils::FieldWarning unknownExtension("QvContentSerialization: Field ",
            " can't be serialized, it's extension is unknown.\n",
            "QvContentSerialization::_serializeFullFieldInfo: suppressing further field type warnings.\n");
        unknownExtension.log(field);
        return false;
    }
    bytes.put(context.mLocalUuid);
    bytes.put(key.first);
    bytes.put(key.second);
    FieldHeader::write(sent, ExtensionFieldPath(sent), bytes);

    if (sent.getType() == QvData::Types::kVectorType) {
        // Reading its memory changes no element.
        auto& vector = const_cast<QvData::VectorBase&>(static_cast<QvData::VectorBase const&>(sent));
        if (vector.getDataType() != QvData::Types::kStringType) {
            bytes.put<std::uint32_t>(vector.getDataType());
            QvSerializationUtils::VectorSerializer::serializeWhole(vector, bytes);
            return true;
        }
    }
    return QvSerializationUtils::FieldTreeWriter(nullptr, true).write(sent, bytes, nullptr);
}

} // namespace QvSim
