#include "FrameReader.h"

#include "FixedRecord.h"
#include "Qv/FlagGuard.h"
#include "Qv/PortableStream.h"
#include "Qv/PrefetchAhead.h"
#include "Qv/QvConnectionBase.h"
#include "QvData/Container.h"
#include "QvData/ExtensionField.h"
#include "QvData/VectorBase.h"
#include "QvPlatform/Log.h"
#include "Records.h"
#include "ReplicationContext.h"
#include "application/ISlaveDataProducer.h"
#include "distribution/SlaveData.h"
#include "distribution/VectorSerializer.h"
#include "events/QvSimEvent.h"
#include "extensions/CallPlugin.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "monitoring/QvProfiler.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <sstream>
#include <unordered_map>
#include <utility>

namespace QvSim {

namespace {

using QvData::FieldBase;
using QvData::Types::DataTypeEnum;
using QvSerializationUtils::FixedRecord;

QvProfilingSectionInfo const* const kVectorsSection =
    QvProfiler::registerSection("CompleteVectors", "Network", "Content Serialization vectors");

// The least bytes that an extension and a field take in a frame. A frame that announces more of them than its rest can
// hold makes no sense.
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

/// The end of a header: the hash of the path, the data type, and the start of the field's id.
std::uint64_t signatureBefore(std::string_view bytes, std::size_t valueStart)
{
    return valueAt<std::uint64_t>(bytes, valueStart - sizeof(int) - sizeof(std::uint16_t) - sizeof(std::uint32_t));
}

bool holdsItemsOf(FieldBase const& vector, std::string_view record)
{
    return static_cast<QvData::VectorBase const&>(vector).getDataType() ==
           static_cast<DataTypeEnum>(valueAt<std::uint32_t>(record, 0));
}

/// True when the field already has the extension of the record. That spares most frames the search for the extension.
bool pointsAlreadyAt(FieldBase const& field, std::string_view record)
{
    auto const& pointer = static_cast<QvData::Field<QvExtension*> const&>(field);
    std::uint64_t const length = std::min<std::uint64_t>(valueAt<std::uint64_t>(record, 0), record.size());
    auto const [first, second] = valueAt<std::array<std::uint64_t, 2>>(record, sizeof length + length);
    bool const isNull = first == 0 && second == 0;
    return pointer.getContentId().getRawIDAsWords() == std::pair(first, second) && (pointer.getValue() || isNull);
}

/// Numbers the fields in the order of the tree.
void numberFields(FieldBase const& field, std::unordered_map<FieldBase const*, std::size_t>& places)
{
    places.emplace(&field, places.size());
    if (field.getType() == QvData::Types::kContainerType) {
        for (FieldBase const* const child : static_cast<QvData::Container const&>(field)) {
            numberFields(*child, places);
        }
    }
}

} // namespace

/// The bytes that are being read, and the filter that decides for each field whether it takes the value.
class FrameReader::Payload : public ByteReader
{
public:
    Payload(FrameReader& reader, void const* bytes, std::size_t count)
        : ByteReader(bytes, count)
        , filter([this, &reader](
                     FieldBase& field, DataTypeEnum type) { return reader.shouldWriteValue(field, type, getBlock()); })
    {
    }

    /// The count is what the frame says: no more is read than the buffer has.
    Payload(FrameReader& reader, StringStreamBuffer const& buffer, std::uint64_t count)
        : Payload(reader, buffer.c_str(), std::min<std::uint64_t>(count, buffer.capacity()))
    {
    }

    QvSerializationUtils::FieldFilter const filter;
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
    // An observer of a value must not apply another frame while this one is half read.
    if (m_isReading) {
        return;
    }
    Qv::FlagGuard const reading(m_isReading);
    FieldOwnership::Reading const rule(m_ownership, frame.mReserved);
    Payload bytes(*this, frame.mExtensionsBuffer, frame.mExtensionsBytes);
    // A master that has just started may send frames without a payload.
    if (bytes.countRemaining() != 0) {
        if (!isVersionKnown(bytes.get<std::uint32_t>())) {
            return;
        }
        // The flag is reset first: content that changes while this frame is applied is looked for in the next one.
        if (std::exchange(mCacheDirty, false)) {
            refreshCaches();
        }
        _readSlaveDataProducers(bytes);
    }
    // The full vectors first: the payload may only have the changes since then.
    readFullVectors(frame);
    if (bytes.countRemaining() != 0) {
        readExtensions(bytes);
    }
    std::exchange(m_arrivals, {}).finish();
}

bool FrameReader::isVersionKnown(std::uint32_t version)
{
    if (version == QvContentSerialization::kCurrentVersion) {
        return true;
    }
    // Warn once for each version: the master sends many such frames a second.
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
    Qv::PortableStream<std::istringstream> text(std::move(m_published));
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
    std::size_t next = 0;
    for (std::uint32_t i = 0; i < count && !bytes.hasFailed(); ++i) {
        readExtension(bytes, i, next);
    }
    applyLateValues();
    sortCaches();
    gatherValues();
    if (!bytes.hasFailed()) {
        m_hasFailed = false;
        dropUnusedCaches(count);
    }
}

void FrameReader::onConnectionChanged(Qv::QvConnectionBase const& connection)
{
    onContentChanged();
    FieldBase const* const sink = connection.getSink();
    // A master reads no frames and would collect these keys for ever.
    if (sink && !mDeserializationCaches.empty()) {
        m_reconnected.push_back(m_context.keyOf(*sink));
    }
}

/// Has the fields of extensions that came or left looked for again, and all fields that were missing.
void FrameReader::refreshCaches()
{
    m_unknownProducers.clear();
    m_context.forgetLostVectors();
    for (DeserializationCache& cache : mDeserializationCaches) {
        QvExtension const* const extension = (*m_context.mExtensionHashMap)[cache.key];
        bool const isOther = std::exchange(cache.extension, extension) != extension;
        // Another extension may have the address of the former one.
        cache.waiter = nullptr;
        for (FieldCache& field : cache.fields) {
            if (isOther || !field.get()) {
                field.forget();
            }
        }
    }
    for (RawID const& key : std::exchange(m_reconnected, {})) {
        if (DeserializationCache* const cache = findSortedCache(key)) {
            cache->hasValues = false;
        }
    }
}

void FrameReader::dropUnusedCaches(std::uint32_t extensionCount)
{
    if (mDeserializationCaches.size() != extensionCount) {
        std::erase_if(mDeserializationCaches, [&](auto const& cache) { return cache.lastFrame != m_frame; });
        m_sortedCaches = mDeserializationCaches.size();
    }
}

/// When all fields stand where the last frame had them, their values are taken without reading the headers. Otherwise
/// readFields() reads all headers, notes the places and takes all values, also those that were taken already.
void FrameReader::readExtension(Payload& bytes, std::uint32_t index, std::size_t& next)
{
    RawID key;
    std::size_t fieldCount = 0;
    _deserializeExtensionFieldsInfo(bytes, key, fieldCount);
    if (fieldCount > bytes.countRemaining() / kSmallestField) {
        bytes.fail();
        return;
    }
    fetchFirstValues(next);
    DeserializationCache& cache = findCache(key, next);
    cache.lastFrame = m_frame;
    if (cache.fields.size() != fieldCount) {
        std::vector<FieldCache>(fieldCount).swap(cache.fields);
        cache.hasValues = false;
        cache.extension = (*m_context.mExtensionHashMap)[key];
    }
    m_ownership.startExtension(cache.extension);
    FrameStatistics::ExtensionScope scope(m_statistics, index, key, fieldCount);
    std::string_view const fields = bytes.getBlock();
    bool const isAsBefore = cache.hasValues && cache.fixedSize != 0 && cache.fixedSize <= fields.size();
    std::size_t const lateCount = m_lateValues.size();
    if (isAsBefore && !scope.countsBytes() && applyValues(cache.values, fields)) {
        bytes.skip(cache.fixedSize);
    } else {
        m_lateValues.resize(lateCount);
        readFields(cache, scope, bytes);
    }
}

void FrameReader::readFields(DeserializationCache& extension, FrameStatistics::ExtensionScope& scope, Payload& bytes)
{
    std::string_view const fields = bytes.getBlock();
    for (std::size_t i = 0; i < extension.fields.size(); ++i) {
        FieldCache& cache = extension.fields[i];
        std::size_t const start = fields.size() - bytes.getBlock().size();
        if (bytes.hasFailed() || !_deserializeBasicFieldInfoFast(extension, cache, bytes)) {
            bytes.fail();
            cache.valueStart = 0;
            continue;
        }
        cache.valueStart = static_cast<std::uint32_t>(start + cache.headerSize);
        if (scope.countsBytes()) {
            scope.addField(i, cache.get(), fields.size() - bytes.getBlock().size() - start);
        }
    }
    if (!extension.hasValues) {
        collectValues(extension);
    }
    for (FieldCache const& cache : extension.fields) {
        if (cache.value) {
            cache.value->start = cache.valueStart;
        }
    }
    applyValues(extension.values, fields);
    scope.reportRestoredBytes();
}

void FrameReader::_deserializeExtensionFieldsInfo(Payload& bytes, RawID& key, std::size_t& fieldCount)
{
    // The uuid of the writer, which is always the master.
    bytes.skip(sizeof(QvUuid));
    key.first = bytes.get<std::uint64_t>();
    key.second = bytes.get<std::uint64_t>();
    fieldCount = bytes.get<std::uint8_t>();
    if (fieldCount == 0) {
        fieldCount = bytes.get<std::uint32_t>();
    }
}

/// Null for an extension that no former frame had.
FrameReader::DeserializationCache* FrameReader::findSortedCache(RawID const& key)
{
    std::span const caches(mDeserializationCaches.data(), m_sortedCaches);
    auto const found = std::ranges::lower_bound(caches, key, {}, &DeserializationCache::key);
    return found != caches.end() && found->key == key ? &*found : nullptr;
}

/// The extensions of a frame stand in the order of the caches: normally the wanted one is the next.
FrameReader::DeserializationCache& FrameReader::findCache(RawID const& key, std::size_t& next)
{
    if (next >= m_sortedCaches || mDeserializationCaches[next].key != key) {
        DeserializationCache const* const cache = findSortedCache(key);
        if (!cache) {
            DeserializationCache& added = mDeserializationCaches.emplace_back();
            added.key = key;
            return added;
        }
        next = static_cast<std::size_t>(cache - mDeserializationCaches.data());
    }
    return mDeserializationCaches[next++];
}

/// Most extensions have few values, so it is enough to fetch the first one of each of the next extensions. Groups of 32
/// took half the time of single requests in a scene of 72,000 extensions.
[[gnu::always_inline]] inline void FrameReader::fetchFirstValues(std::size_t next) const
{
    constexpr std::size_t kGroup = 32;
    if (next % kGroup != 0) {
        return;
    }
    for (std::size_t i = next + kGroup; i < std::min(next + 2 * kGroup, m_sortedCaches); ++i) {
        DeserializationCache const& cache = mDeserializationCaches[i];
        if (!cache.values.empty()) {
            Qv::prefetchValue(cache.values.front().field);
        }
    }
}

void FrameReader::sortCaches()
{
    if (m_sortedCaches != mDeserializationCaches.size()) {
        std::ranges::sort(mDeserializationCaches, {}, &DeserializationCache::key);
        m_sortedCaches = mDeserializationCaches.size();
    }
}

/// Puts the values of all extensions into one piece of memory again.
void FrameReader::gatherValues()
{
    if (m_newValues.empty()) {
        return;
    }
    std::size_t count = 0;
    for (DeserializationCache const& cache : mDeserializationCaches) {
        count += cache.values.size();
    }
    std::vector<FixedValue> values(count);
    FixedValue* next = values.data();
    for (DeserializationCache& cache : mDeserializationCaches) {
        std::span const former = std::exchange(cache.values, {next, cache.values.size()});
        next = std::copy(former.begin(), former.end(), next);
        for (FieldCache& field : cache.fields) {
            if (field.value) {
                field.value = cache.values.data() + (field.value - former.data());
            }
        }
    }
    m_fixedValues = std::move(values);
    m_newValues.clear();
}

// Fields

void FrameReader::FieldCache::notifyDeleted()
{
    WatchedField::notifyDeleted();
    forget();
}

void FrameReader::FieldCache::forget()
{
    signature = kUnknownHeader;
    if (value) {
        value->field = nullptr;
        value->signature = kUnknownHeader;
    }
}

/// Reads the header of one field and passes over its value. A value of variable size is set here, one of a fixed size
/// later by applyValues().
bool FrameReader::_deserializeBasicFieldInfoFast(DeserializationCache& extension, FieldCache& cache, Payload& bytes)
{
    std::string_view const rest = bytes.getBlock();
    bool const isKnown = cache.signature != kUnknownHeader && cache.headerSize <= rest.size() &&
                         FieldHeader::sizeFor(valueAt<std::uint64_t>(rest, 0)) == cache.headerSize &&
                         signatureBefore(rest, cache.headerSize) == cache.signature;
    if (isKnown) {
        bytes.skip(cache.headerSize);
    } else if (!learnField(extension, cache, bytes)) {
        return false;
    }
    if (FixedRecord const* const value = FixedRecord::of(cache.type)) {
        bytes.skip(value->size);
        return !bytes.hasFailed();
    }
    FieldBase* const field = cache.get();
    bool isRead = true;
    m_arrivals.run([&] {
        isRead = m_values.read(field ? *field : FieldBase::getInvalidField(), cache.type, bytes, bytes.filter);
    });
    if (!isRead) {
        reportFailure(cache.get() ? *cache.get() : FieldBase::getInvalidField());
        return false;
    }
    return !bytes.hasFailed();
}

/// Reads the header and looks for the field.
bool FrameReader::learnField(DeserializationCache& extension, FieldCache& cache, Payload& bytes)
{
    m_statistics.forgetFields();
    extension.hasValues = false;
    cache.signature = kUnknownHeader;
    std::string_view const header = bytes.getBlock();
    m_header.read(bytes);
    if (bytes.hasFailed()) {
        return false;
    }
    FieldBase& field = findField(extension.key, m_header.path);
    if (m_header.type > QvData::Types::kMatrix44FloatType) {
        reportFailure(field);
        return false;
    }
    cache.type = static_cast<DataTypeEnum>(m_header.type);
    bool const isMissing = !field.isValid() || (FixedRecord::of(cache.type) && field.getType() != cache.type);
    cache.watch(isMissing ? nullptr : &field);
    if (isMissing) {
        waitForFields(extension);
    } else {
        m_ownership.onFieldInFrames(field);
    }
    cache.headerSize = static_cast<std::uint32_t>(header.size() - bytes.getBlock().size());
    cache.signature = signatureBefore(header, cache.headerSize);
    return true;
}

/// The extension may get the missing fields later.
void FrameReader::waitForFields(DeserializationCache& cache)
{
    // Not cache.extension: that may have ended since the frame began.
    QvExtension* const extension = (*m_context.mExtensionHashMap)[cache.key];
    if (extension && !cache.waiter) {
        cache.waiter = extension->getFieldsContainer()->getMissingFields().wait([this] { onContentChanged(); });
    }
}

/// Collects the values of a fixed size in the order of the fields in the extension, so that observers hear of them in
/// the same order in every run. It is mostly the order in memory too, which makes the frames faster.
void FrameReader::collectValues(DeserializationCache& cache)
{
    std::vector<FieldCache*> fields;
    cache.fixedSize = 0;
    for (FieldCache& field : cache.fields) {
        field.value = nullptr;
        if (FixedRecord const* const value = FixedRecord::of(field.type)) {
            fields.push_back(&field);
            cache.fixedSize += field.headerSize + value->size;
        }
    }
    if (fields.size() != cache.fields.size()) {
        cache.fixedSize = 0;
    }
    std::unordered_map<FieldBase const*, std::size_t> places;
    if (QvExtension const* const extension = (*m_context.mExtensionHashMap)[cache.key]) {
        numberFields(*extension->getFieldsContainer(), places);
    }
    std::ranges::stable_sort(fields, {}, [&](FieldCache const* field) { return places[field->get()]; });
    cache.values = m_newValues.emplace_back(fields.size());
    for (std::size_t i = 0; i < fields.size(); ++i) {
        fields[i]->value = &cache.values[i];
        FieldBase* const field = fields[i]->get();
        bool const isLate = field && field->_getIncomingConnections().size() > 1;
        cache.values[i] = {field, fields[i]->signature, 0, fields[i]->type, isLate};
    }
    cache.hasValues = true;
}

/// Sets the fields whose values have a fixed size. False when a header is not the expected one, or a field has died:
/// all others are set all the same.
bool FrameReader::applyValues(std::span<FixedValue const> values, std::string_view fields)
{
    bool isComplete = true;
    for (FixedValue const& value : values) {
        if (signatureBefore(fields, value.start) != value.signature) {
            isComplete = false;
            continue;
        }
        char const* const record = fields.data() + value.start;
        if (value.isLate) {
            m_lateValues.push_back({&value, record});
        } else {
            applyValue(value, record);
        }
    }
    return isComplete;
}

void FrameReader::applyValue(FixedValue const& value, char const* record)
{
    if (value.field && m_ownership.shouldWriteValue(*value.field)) {
        m_arrivals.run([&] { FixedRecord::of(value.type)->load(*value.field, record); });
    }
}

void FrameReader::applyLateValues()
{
    for (LateValue const& late : m_lateValues) {
        m_ownership.startExtension(late.value->field ? late.value->field->getOwnerExtension() : nullptr);
        applyValue(*late.value, late.record);
    }
    m_lateValues.clear();
}

FieldBase& FrameReader::findField(RawID const& key, ExtensionFieldPath const& path) const
{
    QvExtension* const extension = (*m_context.mExtensionHashMap)[key];
    return extension ? path.findFieldFromExtension(*extension) : FieldBase::getInvalidField();
}

bool FrameReader::shouldWriteValue(FieldBase& field, DataTypeEnum type, std::string_view bytes)
{
    if (!m_ownership.shouldWriteValue(field)) {
        return false;
    }
    if (field.getType() == QvData::Types::kVectorType && type == QvData::Types::kVectorType) {
        return holdsItemsOf(field, bytes);
    }
    bool const isPointer =
        QvData::Types::isExtensionPointer(type) && QvData::Types::isExtensionPointer(field.getType());
    return !isPointer || !pointsAlreadyAt(field, bytes);
}

/// Reports one failure only, until a frame is read without any: the master sends many frames a second.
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
    auto const type = static_cast<DataTypeEnum>(header.type);
    FieldBase& field = findField({first, second}, header.path);
    std::optional<FieldOwnership::Reading> change;
    if (isChange) {
        change.emplace(m_ownership, field, sender, findStamp(bytes, type, values));
    }
    return values.read(field, type, bytes, bytes.filter) && !bytes.hasFailed();
}

/// The stamp stands behind the value. Older processes write none.
std::optional<FieldOwnership::Stamp> FrameReader::findStamp(
    Payload const& value, DataTypeEnum type, QvSerializationUtils::FieldTreeReader& values) const
{
    std::string_view const rest = value.getBlock();
    ByteReader bytes(rest.data(), rest.size());
    values.read(FieldBase::getInvalidField(), type, bytes, value.filter);
    auto const stamp = bytes.get<FieldOwnership::Stamp>();
    return bytes.hasFailed() ? std::nullopt : std::optional(stamp);
}

void FrameReader::readFullVectors(SlaveData const& frame)
{
    QvScopedProfilingSection const section(m_context.getProfiler(), kVectorsSection);
    Payload bytes(*this, frame.mFullVectorsBuffer, frame.mFullVectorsBytes);
    std::uint32_t const count = frame.mFullVectorsBytes != 0 ? bytes.get<std::uint32_t>() : 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        bool isRead = true;
        m_arrivals.run([&] { isRead = _deserializeFullFieldInfo(bytes, m_values, false); });
        if (!isRead) {
            Qv::LogDebug(
                "QvContentSerialization::restoreContentState: Complete vector fields deserialization failed.\n");
            return;
        }
    }
}

void FrameReader::readChange(QvSimEvent const& event)
{
    Payload bytes(*this, event.constData().data(), event.constData().size());
    // A master reads with other serializers: its own ones know which changes the slaves still lack.
    QvSerializationUtils::SerializerMap serializers;
    QvSerializationUtils::FieldTreeReader values(
        m_context.isMaster() ? &serializers : &m_context.mVectorSerializers, true);
    Qv::AllSteps steps;
    steps.run([&] { _deserializeFullFieldInfo(bytes, values, true); });
    for (auto const& [vector, serializer] : serializers) {
        delete serializer;
    }
    steps.finish();
}

std::vector<FieldBase const*> FrameReader::getRestoredFields() const
{
    std::vector<FieldBase const*> fields;
    for (DeserializationCache const& extension : mDeserializationCaches) {
        for (FieldCache const& cache : extension.fields) {
            if (cache.get()) {
                fields.push_back(cache.get());
            }
        }
    }
    return fields;
}

} // namespace QvSim
