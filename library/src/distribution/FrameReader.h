#pragma once

#include "FieldOwnership.h"
#include "FieldRecord.h"
#include "FieldTreeReader.h"
#include "FrameStatistics.h"
#include "Qv/AllSteps.h"
#include "Qv/ByteReader.h"
#include "WatchedField.h"
#include "extensions/MissingFields.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Qv {
class QvConnectionBase;
}

namespace QvSim {

class QvSimEvent;
class SlaveData;
struct ReplicationContext;

/// Applies the payload of the frames to the content of this process, and the changes that other processes send.
///
/// A frame normally has the same fields as the one before it. So the reader remembers the header of each field and
/// which field of this process it names, and searches again only where a header differs. Values for fields that this
/// process does not have, or has with another type, are read and dropped.
///
/// All values are compared with those of the fields in every frame, also when the frame has the same bytes as the last
/// one: the fields may have been changed here since then.
///
/// Frames come from other processes, so nothing is read beyond their end. Where a frame makes no sense, the rest of it
/// is left out. Belongs to the simulation thread.
class FrameReader
{
public:
    using RawID = QvExtensionHashMap::RawID;

    FrameReader(ReplicationContext& context, FieldOwnership& ownership, FrameStatistics& statistics);
    ~FrameReader();
    FrameReader(FrameReader const&) = delete;
    FrameReader& operator=(FrameReader const&) = delete;

    void read(SlaveData const& frame);
    /// Applies the change of a field that another process has made and sent as an event.
    void readChange(QvSimEvent const& event);

    /// Call it when content has come or gone: the next frame looks for missing fields again.
    void onContentChanged() { mCacheDirty = true; }
    /// Called for a connection that has come or gone.
    void onConnectionChanged(Qv::QvConnectionBase const& connection);

    /// The fields that the last frames went to, in their order.
    std::vector<QvData::FieldBase const*> getRestoredFields() const;

private:
    /// No header has this signature, so the field is looked for in the next frame.
    static constexpr std::uint64_t kUnknownHeader = ~std::uint64_t(0);

    /// What every frame needs of a field whose value has a fixed size. There are many, so this is kept small.
    struct FixedValue
    {
        /// Null when this process does not have the field, or no longer has it.
        QvData::FieldBase* field;
        std::uint64_t signature;
        /// Where the value starts, counted from the first field of the extension; 0 when the frame ends before it.
        std::uint32_t start;
        QvData::Types::DataTypeEnum type;
        /// Several connections feed the field, so it is set after all other fields: when these are set, the connections
        /// bring their values, and one of them would replace the value of the frame.
        bool isLate;
    };

    /// A value that waits until all other fields of the frame are set.
    struct LateValue
    {
        FixedValue const* value;
        char const* record;
    };

    /// One field of the frame.
    struct FieldCache : WatchedField
    {
        void notifyDeleted() override;
        /// Has the field looked for again in the next frame.
        void forget();

        /// Tells the header of the field from others.
        std::uint64_t signature = kUnknownHeader;
        std::uint32_t headerSize = 0;
        std::uint32_t valueStart = 0;
        QvData::Types::DataTypeEnum type = QvData::Types::kUnknownType;
        /// Null for values that differ in size.
        FixedValue* value = nullptr;
    };

    /// What is remembered of one extension of the frame. The members that every frame needs come first.
    struct DeserializationCache
    {
        RawID key;
        QvExtension const* extension = nullptr;
        std::span<FixedValue> values;
        /// The bytes of all fields together; 0 when that may change from frame to frame.
        std::size_t fixedSize = 0;
        std::uint32_t lastFrame = 0;
        /// False when `values` must be collected again: a field was looked for, or has got or lost a connection.
        bool hasValues = false;
        std::vector<FieldCache> fields;
        /// Set while the extension lacks some of the fields.
        MissingFields::Waiter waiter;
    };

    class Payload;

    bool isVersionKnown(std::uint32_t version);
    void _readSlaveDataProducers(Payload& bytes);
    void readProducer(RawID const& key);
    void readExtensions(Payload& bytes);
    void readExtension(Payload& bytes, std::uint32_t index, std::size_t& next);
    void _deserializeExtensionFieldsInfo(Payload& bytes, RawID& key, std::size_t& fieldCount);
    DeserializationCache* findSortedCache(RawID const& key);
    DeserializationCache& findCache(RawID const& key, std::size_t& next);
    void fetchFirstValues(std::size_t next) const;
    void refreshCaches();
    void sortCaches();
    void dropUnusedCaches(std::uint32_t extensionCount);
    void gatherValues();

    void readFields(DeserializationCache& extension, FrameStatistics::ExtensionScope& scope, Payload& bytes);
    bool _deserializeBasicFieldInfoFast(DeserializationCache& extension, FieldCache& cache, Payload& bytes);
    bool learnField(DeserializationCache& extension, FieldCache& cache, Payload& bytes);
    void waitForFields(DeserializationCache& cache);
    void collectValues(DeserializationCache& cache);
    bool applyValues(std::span<FixedValue const> values, std::string_view fields);
    void applyValue(FixedValue const& value, char const* record);
    void applyLateValues();
    bool _deserializeFullFieldInfo(Payload& bytes, QvSerializationUtils::FieldTreeReader& values, bool isChange);
    std::optional<FieldOwnership::Stamp> findStamp(
        Payload const& value, QvData::Types::DataTypeEnum type, QvSerializationUtils::FieldTreeReader& values) const;
    void readFullVectors(SlaveData const& frame);

    QvData::FieldBase& findField(RawID const& key, ExtensionFieldPath const& path) const;
    bool shouldWriteValue(QvData::FieldBase& field, QvData::Types::DataTypeEnum type, std::string_view bytes);
    void reportFailure(QvData::FieldBase const& field);

    ReplicationContext& m_context;
    FieldOwnership& m_ownership;
    FrameStatistics& m_statistics;
    QvSerializationUtils::FieldTreeReader m_values;
    /// Sorted by raw id, as the extensions of a frame are. New ones are appended while a frame is read, and sorted in
    /// at its end.
    std::vector<DeserializationCache> mDeserializationCaches;
    std::size_t m_sortedCaches = 0;
    /// The values of all extensions, one after the other. Every frame passes over them, and would wait for the memory
    /// ten times as long if each extension had its own.
    std::vector<FixedValue> m_fixedValues;
    /// Values of extensions that this frame has brought or changed, until gatherValues() moves them to the others.
    std::vector<std::vector<FixedValue>> m_newValues;
    std::vector<LateValue> m_lateValues;
    /// Extensions of which an input has got or lost a connection since the last frame.
    std::vector<RawID> m_reconnected;
    bool mCacheDirty = false;
    bool m_isReading = false;
    /// An observer of a value may throw: the rest of the frame is applied all the same.
    Qv::AllSteps m_arrivals;
    std::uint32_t m_frame = 0;
    /// The last header that was read. Keeps its memory.
    FieldHeader m_header;
    std::string m_published;
    std::set<RawID> m_unknownProducers;
    std::uint32_t m_refusedVersion = 0;
    bool m_hasFailed = false;
};

} // namespace QvSim
