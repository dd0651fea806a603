#include "FrameReader.h"

#include "FixedRecord.h"
#include "Qv/FlagGuard.h"
#include "QvData/ExtensionField.h"
#include "QvData/VectorBase.h"
#include "QvPlatform/Log.h"
#include "ReplicationContext.h"
#include "application/ISlaveDataProducer.h"
#include "distribution/SlaveData.h"
#include "distribution/VectorSerializer.h"
#include "events/QvSimEvent.h"
#include "extensions/CallPlugin.h"
#include "extensions/QvExtension.h"
#include "monitoring/QvProfiler.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <sstream>
#include <utility>

namespace QvSim {

namespace {

using QvData::FieldBase;
using QvData::Types::DataTypeEnum;
using QvSerializationUtils::FixedRecord;

QvProfilingSectionInfo const* const kVectorsSection =
    QvProfiler::registerSection("CompleteVectors", "Network", "Content Serialization vectors");

// The least that an extension and a field take in a frame: a count that the rest of it cannot hold is no count.
constexpr std::size_t kSmallestExtension = sizeof(QvUuid) + 2 * sizeof(std::uint64_t) + 1;
constexpr std::size_t kSmallestField = 18;

template <class T>
T valueAt(std::string_view bytes, std::size_t position)
{
    T value{};
    if (position <= bytes.size() && bytes.size() - position >= sizeof value) {
        std::memcpy(&value, bytes.data() + position, sizeof value);
    }
    return value;
}

bool holdsItemsOf(FieldBase const& vector, std::string_view record)
{
    return static_cast<QvData::VectorBase const&>(vector).getDataType() ==
           static_cast<DataTypeEnum>(valueAt<std::uint32_t>(record, 0));
}

/// Spares most frames the search for the extension.
bool pointsAlreadyAt(FieldBase const& field, std::string_view record)
{
    auto const& pointer = static_cast<QvData::Field<QvExtension*> const&>(field);
    std::uint64_t const length = std::min<std::uint64_t>(valueAt<std::uint64_t>(record, 0), record.size());
    auto const [first, second] = valueAt<std::array<std::uint64_t, 2>>(record, sizeof length + length);
    bool const isNull = first == 0 && second == 0;
    return pointer.getContentId().getRawIDAsWords() == std::pair(first, second) && (pointer.getValue() || isNull);
}

} // namespace

/// The bytes that are being read, with a view of those that follow.
class FrameReader::Payload : public ByteReader
{
public:
    Payload(FrameReader& reader, void const* bytes, std::size_t count)
        : ByteReader(bytes, count)
        , filter([this, &reader](
                     FieldBase& field, DataTypeEnum type) { return reader.shouldWriteValue(field, type, getRest()); })
        , m_end(static_cast<char const*>(bytes) + count)
    {
    }

    /// The same as far as a buffer goes: its holder may say that it has more.
    Payload(FrameReader& reader, StringStreamBuffer const& buffer, std::uint64_t count)
        : Payload(reader, buffer.c_str(), std::min<std::uint64_t>(count, buffer.capacity()))
    {
    }

    std::string_view getRest()
    {
        std::size_t const count = countRemaining();
        return {m_end - count, count};
    }

    QvSerializationUtils::FieldFilter const filter;

private:
    char const* const m_end;
};

FrameReader::FrameReader(ReplicationContext& context, FieldOwnership& ownership, FrameStatistics& statistics)
    : m_context(context)
    , m_ownership(ownership)
    , m_statistics(statistics)
    , m_values(&context.mVectorSerializers, true)
{
}

FrameReader::~FrameReader() = default;

void FrameReader::read(SlaveData const& frame)
{
    // Whoever hears of a value has no frame to apply.
    if (m_isReading) {
        return;
    }
    Qv::FlagGuard const reading(m_isReading);
    FieldOwnership::Reading const rule(m_ownership);
    Payload bytes(*this, frame.mExtensionsBuffer, frame.mExtensionsBytes);
    // A master that has just started may send empty frames.
    if (bytes.countRemaining() != 0) {
        if (!isVersionKnown(bytes.get<std::uint32_t>())) {
            return;
        }
        // What changes from here on counts for the next frame.
        if (std::exchange(mCacheDirty, false)) {
            refreshCaches();
        }
        _readSlaveDataProducers(bytes);
        readExtensions(bytes);
    }
    readFullVectors(frame);
}

bool FrameReader::isVersionKnown(std::uint32_t version)
{
    if (version == QvContentSerialization::kCurrentVersion) {
        return true;
    }
    // Its frames go on to come.
    if (std::exchange(m_refusedVersion, version) != version) {
        Qv::LogWarn("QvContentSerialization::restoreContentState: Serialized content version %d is not supported, make "
                    "sure that you are using the same Quorin software on all nodes.\n",
            static_cast<int>(version));
    }
    return false;
}

// Producers

void FrameReader::_readSlaveDataProducers(Payload& bytes)
{
    QvScopedProfilingSection const section(m_context.getProfiler(), FrameStatistics::kProducersSection);
    auto const count = bytes.get<std::uint32_t>();
    for (std::uint32_t i = 0; i < count && !bytes.hasFailed(); ++i) {
        auto const [first, second, length] = bytes.get<std::array<std::uint64_t, 3>>();
        if (bytes.read(m_published, length) && !bytes.hasFailed()) {
            readProducer({first, second});
        }
    }
}

void FrameReader::readProducer(RawID const& key)
{
    static constexpr PluginFault kFault{Qv::LogWarn,
        "ISlaveDataProducer: fatal error in '%s' receiveSlaveData() [%s]\n",
        "ISlaveDataProducer: unhandled exception in '%s' receiveSlaveData()\n"};
    QvSmartInterface<ISlaveDataProducer> const producer((*m_context.mExtensionHashMap)[key]);
    if (!producer) {
        if (m_unknownProducers.insert(key).second) {
            Qv::LogWarn("QvContentSerialization: received data for an unkown ISlaveDataProducer.");
        }
        return;
    }
    std::istringstream text(std::move(m_published));
    callPlugin(
        kFault, [&] { producer->receiveSlaveData(text); }, *producer.getExtension());
    m_published = std::move(text).str();
}

// Extensions

void FrameReader::readExtensions(Payload& bytes)
{
    QvScopedProfilingSection const section(m_context.getProfiler(), FrameStatistics::kExtensionsSection);
    auto const count = bytes.get<std::uint32_t>();
    if (count > bytes.countRemaining() / kSmallestExtension) {
        return;
    }
    ++m_frame;
    m_statistics.beginFrame(count);
    Caches::iterator next = mDeserializationCaches.begin();
    for (std::uint32_t i = 0; i < count && !bytes.hasFailed(); ++i) {
        readExtension(bytes, i, next);
    }
    if (!bytes.hasFailed()) {
        m_hasFailed = false;
        dropUnusedCaches(count);
    }
}

/// Extensions that came or left have their fields looked for again, and so have fields that were missing.
void FrameReader::refreshCaches()
{
    m_unknownProducers.clear();
    m_context.forgetLostVectors();
    for (auto& [key, cache] : mDeserializationCaches) {
        if (cache.hasMissingFields || cache.extension != (*m_context.mExtensionHashMap)[key]) {
            cache.headers.clear();
        }
    }
}

void FrameReader::dropUnusedCaches(std::uint32_t extensionCount)
{
    if (mDeserializationCaches.size() != extensionCount) {
        std::erase_if(mDeserializationCaches, [&](auto const& entry) { return entry.second.lastFrame != m_frame; });
    }
}

void FrameReader::readExtension(Payload& bytes, std::uint32_t index, Caches::iterator& next)
{
    RawID key;
    std::size_t fieldCount = 0;
    _deserializeExtensionFieldsInfo(bytes, key, fieldCount);
    if (fieldCount > bytes.countRemaining() / kSmallestField) {
        bytes.fail();
        return;
    }
    DeserializationCache& cache = findCache(key, fieldCount, next);
    FrameStatistics::ExtensionScope scope(m_statistics, index, key, fieldCount);
    std::size_t headerStart = 0;
    for (std::size_t i = 0; i < fieldCount; ++i) {
        std::size_t const remaining = scope.countsBytes() ? bytes.countRemaining() : 0;
        if (!_deserializeBasicFieldInfoFast(cache, key, i, headerStart, bytes)) {
            bytes.fail();
            return;
        }
        headerStart += cache.fields[i].headerSize;
        if (scope.countsBytes()) {
            scope.addField(i, cache.fields[i].field.get(), remaining - bytes.countRemaining());
        }
    }
    scope.reportRestoredBytes();
}

void FrameReader::_deserializeExtensionFieldsInfo(Payload& bytes, RawID& key, std::size_t& fieldCount)
{
    // The frame is the master's, whoever owns the fields.
    bytes.skip(sizeof(QvUuid));
    key.first = bytes.get<std::uint64_t>();
    key.second = bytes.get<std::uint64_t>();
    fieldCount = bytes.get<std::uint8_t>();
    if (fieldCount == 0) {
        fieldCount = bytes.get<std::uint32_t>();
    }
}

/// The extensions of a frame stand in the order of the caches: as a rule it is the next one.
FrameReader::DeserializationCache& FrameReader::findCache(
    RawID const& key, std::size_t fieldCount, Caches::iterator& next)
{
    if (next == mDeserializationCaches.end() || next->first != key) {
        next = mDeserializationCaches.try_emplace(key).first;
    }
    DeserializationCache& cache = next->second;
    ++next;
    cache.lastFrame = m_frame;
    if (cache.fields.size() != fieldCount) {
        std::vector<FieldCache>(fieldCount).swap(cache.fields);
        cache.headers.clear();
    }
    if (cache.headers.empty()) {
        cache.extension = (*m_context.mExtensionHashMap)[key];
        cache.hasMissingFields = false;
    }
    return cache;
}

// Fields

bool FrameReader::_deserializeBasicFieldInfoFast(
    DeserializationCache& extension, RawID const& key, std::size_t index, std::size_t headerStart, Payload& bytes)
{
    FieldCache& cache = extension.fields[index];
    std::string_view const rest = bytes.getRest();
    bool const isKnown = cache.headerSize != 0 && headerStart + cache.headerSize <= extension.headers.size() &&
                         cache.headerSize <= rest.size() &&
                         std::memcmp(rest.data(), extension.headers.data() + headerStart, cache.headerSize) == 0 &&
                         (cache.field.get() || cache.isMissing);
    if (isKnown) {
        bytes.skip(cache.headerSize);
    } else if (!learnField(extension, key, index, headerStart, bytes)) {
        return false;
    }

    FieldBase* const field = cache.field.get();
    if (cache.value) {
        bool const apply = field && m_ownership.shouldWriteValue(*field, cache.type, bytes.getRest());
        cache.value->read(apply ? field : nullptr, bytes);
        return !bytes.hasFailed();
    }
    FieldBase& target = field ? *field : FieldBase::getInvalidField();
    if (!m_values.read(target, cache.type, bytes, bytes.filter)) {
        reportFailure(cache.field.get() ? *cache.field.get() : FieldBase::getInvalidField());
        return false;
    }
    return !bytes.hasFailed();
}

/// Reads the header and looks for the field. The headers behind it are no longer known.
bool FrameReader::learnField(
    DeserializationCache& extension, RawID const& key, std::size_t index, std::size_t headerStart, Payload& bytes)
{
    m_statistics.forgetFields();
    std::string_view const header = bytes.getRest();
    m_header.read(bytes);
    FieldCache& cache = extension.fields[index];
    cache.headerSize = 0;
    if (bytes.hasFailed()) {
        return false;
    }
    FieldBase& field = findField(key, m_header.path);
    if (m_header.type > QvData::Types::kMatrix44FloatType) {
        reportFailure(field);
        return false;
    }
    cache.type = static_cast<DataTypeEnum>(m_header.type);
    cache.value = FixedRecord::of(cache.type);
    cache.isMissing = !field.isValid() || (cache.value && field.getType() != cache.type);
    cache.field.watch(cache.isMissing ? nullptr : &field);
    cache.headerSize = header.size() - bytes.countRemaining();
    extension.headers.resize(headerStart);
    extension.headers.append(header.substr(0, cache.headerSize));
    extension.hasMissingFields = extension.hasMissingFields || cache.isMissing;
    return true;
}

FieldBase& FrameReader::findField(RawID const& key, ExtensionFieldPath const& path) const
{
    QvExtension* const extension = (*m_context.mExtensionHashMap)[key];
    return extension ? path.findFieldFromExtension(*extension) : FieldBase::getInvalidField();
}

bool FrameReader::shouldWriteValue(FieldBase& field, DataTypeEnum type, std::string_view bytes)
{
    if (!m_ownership.shouldWriteValue(field, type, bytes)) {
        return false;
    }
    if (field.getType() == QvData::Types::kVectorType && type == QvData::Types::kVectorType) {
        return holdsItemsOf(field, bytes);
    }
    bool const isPointer =
        QvData::Types::isExtensionPointer(type) && QvData::Types::isExtensionPointer(field.getType());
    return !isPointer || !pointsAlreadyAt(field, bytes);
}

/// Once for frames that go on to come.
void FrameReader::reportFailure(FieldBase const& field)
{
    if (std::exchange(m_hasFailed, true)) {
        return;
    }
    if (QvExtension const* const extension = field.getOwnerExtension()) {
        Qv::LogErrorNoThrow("QvContentSerialization::_deserializeBasicFieldInfoFast: Deserialization failed on field "
                            "<%s> on extension <%s>\n.",
            field.getPath().c_str(), extension->getName().c_str());
    } else {
        Qv::LogErrorNoThrow("QvContentSerialization::_deserializeBasicFieldInfoFast: Deserialization failed on field "
                            "<%s> on a nullptr extension\n.",
            field.getPath().c_str());
    }
}

// Records that stand on their own

bool FrameReader::_deserializeFullFieldInfo(
    Payload& bytes, QvSerializationUtils::FieldTreeReader& values, bool isChange)
{
    QvUuid sender = QvUuid::NullUuid();
    bytes.read(static_cast<void*>(&sender), sizeof sender);
    auto const [first, second] = bytes.get<std::array<std::uint64_t, 2>>();
    FieldHeader header;
    header.read(bytes);
    if (bytes.hasFailed() || header.type > QvData::Types::kMatrix44FloatType) {
        return false;
    }
    FieldBase& field = findField({first, second}, header.path);
    std::optional<FieldOwnership::Reading> change;
    if (isChange) {
        change.emplace(m_ownership, field, sender);
    }
    return values.read(field, static_cast<DataTypeEnum>(header.type), bytes, bytes.filter) && !bytes.hasFailed();
}

void FrameReader::readFullVectors(SlaveData const& frame)
{
    QvScopedProfilingSection const section(m_context.getProfiler(), kVectorsSection);
    Payload bytes(*this, frame.mFullVectorsBuffer, frame.mFullVectorsBytes);
    std::uint32_t const count = frame.mFullVectorsBytes != 0 ? bytes.get<std::uint32_t>() : 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        if (!_deserializeFullFieldInfo(bytes, m_values, false)) {
            Qv::LogDebug(
                "QvContentSerialization::restoreContentState: Complete vector fields deserialization failed.\n");
            return;
        }
    }
}

void FrameReader::readChange(QvSimEvent const& event)
{
    Payload bytes(*this, event.constData().data(), event.constData().size());
    // What the frames still have to bring of a vector stays as it is.
    QvSerializationUtils::SerializerMap serializers;
    QvSerializationUtils::FieldTreeReader values(&serializers, true);
    _deserializeFullFieldInfo(bytes, values, true);
    for (auto const& [vector, serializer] : serializers) {
        delete serializer;
    }
}

std::vector<FieldBase const*> FrameReader::getRestoredFields() const
{
    std::vector<FieldBase const*> fields;
    for (auto const& [key, extension] : mDeserializationCaches) {
        for (FieldCache const& cache : extension.fields) {
            if (cache.field.get()) {
                fields.push_back(cache.field.get());
            }
        }
    }
    return fields;
}

} // namespace QvSim
