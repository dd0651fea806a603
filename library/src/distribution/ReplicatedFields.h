#pragma once

#include "ReplicationReason.h"
#include "WatchedField.h"
#include "distribution/ExtensionFieldPath.h"
#include "extensions/QvExtensionHashMap.h"

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace QvSim {

namespace QvSerializationUtils {
struct FixedRecord;
}

/// The fields that a master writes into each of its frames, by extension. Fields that come or go take effect with the
/// next update(). Until then the records stay in place: a plug-in that is asked for a value may change the content.
/// Belongs to the simulation thread.
class ReplicatedFields
{
public:
    using RawID = QvExtensionHashMap::RawID;

    /// One field as it stands in the frame.
    struct Record
    {
        /// Null once the field is gone.
        QvData::FieldBase const* field;
        /// Null for values that differ in size.
        QvSerializationUtils::FixedRecord const* value;
        /// In the image of the extension.
        std::size_t valueStart;
    };

    /// Where the records and the image of one extension lie.
    struct Block
    {
        RawID key;
        std::size_t firstRecord = 0;
        std::size_t recordCount = 0;
        std::size_t imageStart = 0;
        std::size_t imageSize = 0;
    };

    /// Everything in a frame, in its order. It lies in one piece of memory, since each frame passes over all of it:
    /// that would take twice the time if the extensions lay apart.
    struct Content
    {
        /// Keeps the memory.
        void clear();

        /// Extensions without records have none.
        std::vector<Block> blocks;
        std::vector<Record> records;
        /// The headers, each with room for its value behind it when that has a fixed size.
        std::string image;
    };

    ReplicatedFields();
    ~ReplicatedFields();
    ReplicatedFields(ReplicatedFields const&) = delete;
    ReplicatedFields& operator=(ReplicatedFields const&) = delete;

    void _addField(QvData::FieldBase const& field, RawID const& extension, ReplicationReason reason);
    void _removeField(QvData::FieldBase const& field, ReplicationReason reason);
    /// All of an extension.
    void _removeFields(RawID const& extension);

    /// Brings the records up to date. False when there was nothing to do.
    bool update();

    /// The writer of the frames stores the values in the image.
    Content& getContent() { return m_content; }

    /// The fields of the last frame, in its order.
    std::vector<QvData::FieldBase const*> getSavedFields() const;

private:
    struct FieldInfo;

    struct Extension
    {
        /// Until the next update also fields that have left.
        std::vector<FieldInfo*> fields;
        /// Called when a field gets another name.
        QvData::DelegateConnection observer;
        bool isChanged = false;
        Block block;
    };

    struct FieldInfo : WatchedField
    {
        explicit FieldInfo(ReplicatedFields& owner)
            : owner(owner)
        {
        }

        void notifyDeleted() override;

        ReplicatedFields& owner;
        /// The key of this entry, also when the field has died.
        QvData::FieldBase const* address = nullptr;
        RawID mKey;
        ExtensionFieldPath mPath;
        ReplicationReasons reasons;
        Extension* extension = nullptr;
        /// The index among the records of the extension; nothing when the field has no record.
        std::optional<std::size_t> record;
    };

    void enter(FieldInfo& info, RawID const& extension);
    void change(FieldInfo const& info);
    void change(RawID const& key, Extension& extension);
    void dropLostFields();
    void clearRecord(FieldInfo& info);
    bool isCovered(FieldInfo const& info) const;
    void placeRecords(RawID const& key, Extension& extension);
    void makeRecords(Extension& extension);

    std::unordered_map<QvData::FieldBase const*, FieldInfo> mFieldsToSave;
    std::map<RawID, Extension> mExtensionFields;
    std::vector<RawID> m_changedExtensions;
    Content m_content;
    /// The content before the last update. The next update uses its memory.
    Content m_formerContent;
};

} // namespace QvSim
