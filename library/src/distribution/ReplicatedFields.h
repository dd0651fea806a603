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

/// The fields that a master writes into each of its frames, by extension. Changes take effect with the next update():
/// until then the records stay as they are, whatever those do who are asked for a value. Belongs to the simulation
/// thread.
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

    /// All that is in a frame, in its order. It lies in one piece, since each frame passes over it: what lies apart
    /// takes twice the time.
    struct Content
    {
        /// Keeps the memory.
        void clear();

        /// Of those extensions that have records.
        std::vector<Block> blocks;
        std::vector<Record> records;
        /// The headers and values, with room for those of a fixed size, and without the others.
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

    /// Whoever writes the frame keeps the values in the image.
    Content& getContent() { return m_content; }

    /// Those of the last frame, in its order.
    std::vector<QvData::FieldBase const*> getSavedFields() const;

private:
    struct FieldInfo;

    struct Extension
    {
        /// Those that have come in, and some that have left since the last update.
        std::vector<FieldInfo*> fields;
        /// Hears of new names.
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
        /// Also of a field that is gone.
        QvData::FieldBase const* address = nullptr;
        RawID mKey;
        ExtensionFieldPath mPath;
        ReplicationReasons reasons;
        Extension* extension = nullptr;
        /// Among those of the extension.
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
    /// Before the last update: the next one uses its memory.
    Content m_formerContent;
};

} // namespace QvSim
