/*
 * Collects from serialized payloads the records of large vectors, as whole fields with their
 * headers. The walk has to pass over each value in order, since a payload has no index: add goes
 * through the producers and extensions, addExtension through the fields. Each record kept gets the
 * origin of its extension in front, so that it can be told apart without the rest of the payload.
 * moveTo hands the collected records to a frame and empties the collection.
 */
#include "distribution/VectorRecords.h"

#include "FieldRecord.h"
#include "FieldTreeReader.h"
#include "FixedRecord.h"
#include "QvPlatform/QvUuid.h"
#include "VectorItems.h"
#include "distribution/QvContentSerialization.h"
#include "distribution/SlaveData.h"
#include "distribution/VectorSerializer.h"

#include <array>

namespace QvSim {

using QvData::Types::DataTypeEnum;

namespace {

/// The uuid of the writer and the raw id of the extension.
constexpr std::size_t kOriginSize = sizeof(QvUuid) + 2 * sizeof(std::uint64_t);

/// Passes over the value. False when nobody can tell where it ends.
bool skipValue(DataTypeEnum type, ByteReader& bytes)
{
    // Types of fixed size are passed over by their size; others have to be parsed to find their
    // end.
    if (auto const* const fixed = QvSerializationUtils::FixedRecord::of(type)) {
        bytes.skip(fixed->size);
        return true;
    }
    QvSerializationUtils::SerializerMap none;
    return QvSerializationUtils::FieldTreeReader(&none, true)
        .read(QvData::FieldBase::getInvalidField(), type, bytes, {});
}

/// Smaller vectors are whole in every frame.
bool isLarge(std::string_view vector)
{
    ByteReader bytes(vector.data(), vector.size());
    auto const [itemType, count] = bytes.get<std::array<std::uint32_t, 2>>();
    std::size_t const itemSize = QvSerializationUtils::itemSizeOf(static_cast<DataTypeEnum>(itemType));
    // An item type without a known size gives 0 and so counts as small.
    return count * itemSize > QvSerializationUtils::VectorSerializer::kAlwaysCompleteSize;
}

} // namespace

void VectorRecords::add(std::string_view payload)
{
    ByteReader bytes(payload.data(), payload.size());
    if (bytes.get<std::uint32_t>() != QvContentSerialization::kCurrentVersion) {
        return;
    }
    for (auto producers = bytes.get<std::uint32_t>(); producers > 0 && !bytes.hasFailed(); --producers) {
        auto const [first, second, length] = bytes.get<std::array<std::uint64_t, 3>>();
        bytes.skip(length);
    }
    FieldHeader header; // Keeps its memory from field to field.
    for (auto extensions = bytes.get<std::uint32_t>(); extensions > 0 && !bytes.hasFailed(); --extensions) {
        addExtension(bytes, header);
    }
}

void VectorRecords::addExtension(ByteReader& bytes, FieldHeader& header)
{
    std::string_view const origin = bytes.getBlock().substr(0, kOriginSize);
    bytes.skip(kOriginSize);
    std::uint32_t fields = bytes.get<std::uint8_t>();
    // Up to 255 fields are counted in one byte; 300 fields come as a 0 and then 300 in four bytes.
    if (fields == 0) {
        fields = bytes.get<std::uint32_t>();
    }
    for (; fields > 0 && !bytes.hasFailed(); --fields) {
        std::string_view const record = bytes.getBlock();
        header.read(bytes);
        std::string_view const value = bytes.getBlock();
        auto const type = static_cast<DataTypeEnum>(header.type);
        if (header.type > QvData::Types::kMatrix44FloatType || !skipValue(type, bytes)) {
            // Without the end of this value, nothing after it can be found.
            bytes.fail();
        } else if (type == QvData::Types::kVectorType && !bytes.hasFailed() && isLarge(value)) {
            ++m_count;
            m_records += origin;
            // With 500 bytes left before the field and 380 after it, the record is the first 120.
            m_records += record.substr(0, record.size() - bytes.getBlock().size());
        }
    }
}

void VectorRecords::add(VectorRecords const& others)
{
    m_count += others.m_count;
    m_records += others.m_records;
}

void VectorRecords::moveTo(SlaveData& frame)
{
    frame.mFullVectorsBuffer.rewind();
    // Without records the buffer stays empty and holds not even a count.
    if (m_count != 0) {
        frame.mFullVectorsBuffer.sputn(reinterpret_cast<char const*>(&m_count), sizeof m_count);
        frame.mFullVectorsBuffer.sputn(m_records.data(), static_cast<std::streamsize>(m_records.size()));
    }
    frame.mFullVectorsBytes = frame.mFullVectorsBuffer.psize();
    m_count = 0;
    m_records.clear();
}

} // namespace QvSim
