/*
 * Fills a frame in two steps. write() puts the content version, the blocks of the producers and
 * the records of the replicated fields in the first buffer, and leaves the second one empty.
 * Vectors gathered on the way wait in mFullVectorFields until appendFullVectorFields() turns them
 * into the second buffer and clears the list, so it must follow write() for the same frame.
 * Fixed-size values are stored in the image that ReplicatedFields keeps and go out with it, while
 * the others are written between two pieces of it.
 */
#include "FrameWriter.h"

#include "FieldRecord.h"
#include "FixedRecord.h"
#include "Qv/PortableStream.h"
#include "Qv/PrefetchAhead.h"
#include "QvData/VectorBase.h"
#include "QvPlatform/Log.h"
#include "Records.h"
#include "ReplicationContext.h"
#include "distribution/SlaveData.h"
#include "extensions/CallPlugin.h"
#include "monitoring/QvProfiler.h"

#include <algorithm>
#include <limits>
#include <sstream>

namespace QvSim {

namespace {

QvProfilingSectionInfo const* const kCleanupSection =
    QvProfiler::registerSection("Field cleanup", "Network", "Time taken to cleanup fields before serialization");

/// Where the record ends in the image.
std::size_t endOf(ReplicatedFields::Record const& record)
{
    // A record that starts its value at 12 with size 4 ends at 16. Without a fixed-size value it
    // ends at 12, because the image has no room for that value.
    return record.valueStart + (record.value ? record.value->size : 0);
}

} // namespace

FrameWriter::FrameWriter(ReplicationContext& context, ReplicatedFields& fields, FrameStatistics& statistics)
    : m_context(context)
    , m_fields(fields)
    , m_statistics(statistics)
    , m_valueWriter(&context.mVectorSerializers, !context.isMaster())
{
}

void FrameWriter::write(SlaveData& frame, Producers& producers)
{
    // The frame takes the counter as it was before the increment, so each call uses up one number.
    frame.mReserved = m_context.mFrame++;
    frame.mExtensionsBuffer.rewind();
    std::ostream stream(&frame.mExtensionsBuffer);
    {
        ByteWriter bytes(stream);
        bytes.put(QvContentSerialization::kCurrentVersion);
    }
    _saveSlaveDataProducers(stream, producers);
    _saveExtensionFields(stream, frame);
    frame.mExtensionsBytes = frame.mExtensionsBuffer.psize();
    // A frame object may be used again, so what its second buffer held before must not stay in it.
    frame.mFullVectorsBuffer.rewind();
    frame.mFullVectorsBytes = 0;
}

void FrameWriter::_saveSlaveDataProducers(std::ostream& stream, Producers& producers)
{
    QvScopedProfilingSection const section(m_context.getProfiler(), FrameStatistics::kProducersSection);
    // A producer that is asked may add or remove others. The copy keeps its memory from frame to frame.
    m_askedProducers = producers.get();
    // After the count, each block has the two words of the hash map, a 64-bit length and the
    // bytes. A producer that failed still gets a block, with length 0, so the count stays right.
    ByteWriter bytes(stream);
    bytes.put(static_cast<std::uint32_t>(m_askedProducers.size()));
    for (auto const& producer : m_askedProducers) {
        publish(*producer, *producer.getExtension());
        auto const [first, second] = (*m_context.mExtensionHashMap)[producer.getExtension()];
        bytes.put(first);
        bytes.put(second);
        bytes.put<std::uint64_t>(m_published.size());
        bytes.write(m_published.data(), m_published.size());
    }
    m_askedProducers.clear();
}

// Leaves the text of the producer in m_published, or nothing when the call failed: half a text is
// not sent. The string is moved into the stream and back out, so that its memory serves the next
// producer too.
void FrameWriter::publish(ISlaveDataProducer& producer, QvExtension const& extension)
{
    static constexpr PluginFault kFault{Qv::LogWarn,
        "ISlaveDataProducer: fatal error in '%s' publishSlaveData() [%s]\n",
        "ISlaveDataProducer: unhandled exception in '%s' publishSlaveData()\n"};
    // The stream takes over the string as its first content and writes from the beginning. After a
    // text of 10 characters, a new one of 3 would otherwise keep the last 7 of the old.
    m_published.clear();
    Qv::PortableStream<std::ostringstream> text(std::move(m_published));
    bool const isComplete = callPlugin(
        kFault, [&] { producer.publishSlaveData(text); }, extension);
    m_published = std::move(text).str();
    if (!isComplete) {
        m_published.clear();
    }
}

void FrameWriter::_saveExtensionFields(std::ostream& stream, SlaveData& frame)
{
    frame.mFullVectorFields.clear();
    {
        QvScopedProfilingSection const section(m_context.getProfiler(), kCleanupSection);
        // This comes before getContent(), so that the count and the blocks below are those of the
        // updated content.
        if (m_fields.update()) {
            m_context.forgetLostVectors();
            m_statistics.forgetFields();
        }
    }
    QvScopedProfilingSection const section(m_context.getProfiler(), FrameStatistics::kExtensionsSection);
    auto const& extensions = m_fields.getContent().blocks;
    auto const count = static_cast<std::uint32_t>(extensions.size());
    {
        ByteWriter bytes(stream);
        bytes.put(count);
    }
    m_statistics.beginFrame(count);
    for (std::uint32_t i = 0; i < count; ++i) {
        ReplicatedFields::Block const& extension = extensions[i];
        FrameStatistics::ExtensionScope scope(m_statistics, i, extension.key, extension.recordCount);
        _serializeExtensionFieldsInfo(stream, extension.key, extension.recordCount);
        // Both ways write the records in the same layout. The measured one goes record by record
        // to learn the size of each, the other takes the whole extension at once.
        if (scope.countsBytes()) {
            writeMeasured(extension, stream, frame, scope);
        } else {
            writeRecords(extension, 0, extension.recordCount, stream, frame);
        }
    }
}

/// Small numbers of fields take one byte.
void FrameWriter::_serializeExtensionFieldsInfo(
    std::ostream& stream, ReplicatedFields::RawID const& key, std::size_t fieldCount)
{
    ByteWriter bytes(stream);
    bytes.put(m_context.mLocalUuid);
    bytes.put(key.first);
    bytes.put(key.second);
    // 200 fields give the single byte 200. 300 fields give a byte 0, which announces the long
    // form, and then 300 in four bytes.
    if (fieldCount <= std::numeric_limits<std::uint8_t>::max()) {
        bytes.put(static_cast<std::uint8_t>(fieldCount));
    } else {
        bytes.put<std::uint8_t>(0);
        bytes.put(static_cast<std::uint32_t>(fieldCount));
    }
}

/// Most values have a fixed size: they are brought up to date in the image of the extension, which goes out in one
/// piece.
void FrameWriter::writeRecords(ReplicatedFields::Block const& extension, std::size_t first, std::size_t last,
    std::ostream& stream, SlaveData& frame)
{
    ReplicatedFields::Content& content = m_fields.getContent();
    auto const* const records = content.records.data() + extension.firstRecord;
    char* const image = content.image.data() + extension.imageStart;
    // Marks how far the image has gone out. Take values at 10 (size 4), at 20 (no fixed size) and
    // at 26 (size 8): the second record sends bytes 0 to 20 and then its own value, and the end of
    // the method sends 20 to 34. Needs first < last, since the end is read from records[last - 1].
    std::size_t written = first == 0 ? 0 : endOf(records[first - 1]);
    ByteWriter bytes(stream);
    for (std::size_t i = first; i < last; ++i) {
        ReplicatedFields::Record const& record = records[i];
        Qv::prefetchValueAhead(content.records, extension.firstRecord + i);
        if (record.value) {
            // A field that died when an earlier one was asked for its value goes out once more with its last value.
            if (record.field) {
                record.value->store(*record.field, image + record.valueStart);
            }
            continue;
        }
        if (!record.field) {
            // The header lies in the piece that is written next, so it must be changed before
            // that.
            FieldHeader::removeValue(image + record.valueStart);
        }
        bytes.write(image + written, record.valueStart - written);
        written = record.valueStart;
        if (record.field) {
            m_valueWriter.write(*record.field, bytes, &frame.mFullVectorFields);
        }
    }
    // Sends the fixed-size values since the last piece, which the loop has only stored in the
    // image.
    bytes.write(image + written, endOf(records[last - 1]) - written);
}

void FrameWriter::writeMeasured(ReplicatedFields::Block const& extension, std::ostream& stream, SlaveData& frame,
    FrameStatistics::ExtensionScope& scope)
{
    auto const& records = m_fields.getContent().records;
    for (std::size_t i = 0; i < extension.recordCount; ++i) {
        // The size of a field is how much the buffer grows while its record is written, header
        // included.
        std::size_t const start = frame.mExtensionsBuffer.psize();
        writeRecords(extension, i, i + 1, stream, frame);
        scope.addField(i, records[extension.firstRecord + i].field, frame.mExtensionsBuffer.psize() - start);
    }
}

void FrameWriter::appendFullVectorFields(SlaveData& frame) const
{
    frame.mFullVectorsBuffer.rewind();
    // A vector may have died since it was gathered, or have no key by which a reader could find
    // it. Such entries must go before the count is written, or the count would promise too many.
    std::erase_if(frame.mFullVectorFields, [&](QvSerializationUtils::VectorReference const& vector) {
        return !vector || m_context.keyOf(*vector) == ReplicationContext::RawID();
    });
    std::ostream stream(&frame.mFullVectorsBuffer);
    {
        ByteWriter bytes(stream);
        bytes.put(static_cast<std::uint32_t>(frame.mFullVectorFields.size()));
        for (auto const& vector : frame.mFullVectorFields) {
            _serializeFullFieldInfo(*vector, m_context, bytes);
        }
    }
    frame.mFullVectorFields.clear();
    frame.mFullVectorsBytes = frame.mFullVectorsBuffer.psize();
}

} // namespace QvSim
