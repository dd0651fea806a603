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
/// A frame is as a rule like the one before it: for each of its fields the reader remembers the header and which field
/// that names here, and looks for it again only where a header differs. What this process does not have, or has with
/// another type, is read and dropped.
///
/// Frames come from outside: nothing is read beyond their end, and where one makes no sense the rest of it is left out.
/// Belongs to the simulation thread.
class FrameReader
{
public:
    using RawID = QvExtensionHashMap::RawID;

    FrameReader(ReplicationContext& context, FieldOwnership& ownership, FrameStatistics& statistics);
    ~FrameReader();
    FrameReader(FrameReader const&) = delete;
    FrameReader& operator=(FrameReader const&) = delete;

    void read(SlaveData const& frame);
    /// A field that a process has changed itself.
    void readChange(QvSimEvent const& event);

    /// What was missing may be there now, and the other way round.
    void onContentChanged() { mCacheDirty = true; }
    /// Called for a connection that has come or gone.
    void onConnectionChanged(Qv::QvConnectionBase const& connection);

    /// The fields that the last frames went to, in their order.
    std::vector<QvData::FieldBase const*> getRestoredFields() const;

private:
    /// No header has this signature, and none is found at the start 0.
    static constexpr std::uint64_t kUnknownHeader = ~std::uint64_t(0);

    /// A field whose value has a fixed size: as little as most frames need of it, since there are many.
    struct FixedValue
    {
        /// Null for a field that is missing here, and for one that is gone.
        QvData::FieldBase* field;
        std::uint64_t signature;
        /// Counted from the first field of the extension; 0 when the frame ends before it.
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
        /// The next frame has the field looked for again.
        void forget();

        /// Tells its header from others.
        std::uint64_t signature = kUnknownHeader;
        std::uint32_t headerSize = 0;
        std::uint32_t valueStart = 0;
        QvData::Types::DataTypeEnum type = QvData::Types::kUnknownType;
        /// Null for values that differ in size.
        FixedValue* value = nullptr;
    };

    /// One extension of the frame. What most frames need of it comes first.
    struct DeserializationCache
    {
        RawID key;
        QvExtension const* extension = nullptr;
        std::span<FixedValue> values;
        /// The bytes of all fields together; 0 when that may change from frame to frame.
        std::size_t fixedSize = 0;
        std::uint32_t lastFrame = 0;
        /// False once one of the fields was looked for again.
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
    /// How many values of this frame were looked at: normally the index of the next one in m_fixedValues.
    std::size_t m_valuesRead = 0;
    /// Values of extensions that this frame has brought or changed, until gatherValues() moves them to the others.
    std::vector<std::vector<FixedValue>> m_newValues;
    std::vector<LateValue> m_lateValues;
    /// Extensions of which an input has got or lost a connection since the last frame.
    std::vector<RawID> m_reconnected;
    bool mCacheDirty = false;
    bool m_isReading = false;
    /// Whoever hears of a value may throw: the rest of the frame arrives all the same.
    Qv::AllSteps m_arrivals;
    std::uint32_t m_frame = 0;
    /// The last one that was read.
    FieldHeader m_header;
    std::string m_published;
    std::set<RawID> m_unknownProducers;
    std::uint32_t m_refusedVersion = 0;
    bool m_hasFailed = false;
};

} // namespace QvSim
