#pragma once

#include "ReplicationReason.h"
#include "WatchedField.h"
#include "distribution/ExtensionFieldPath.h"
#include "extensions/QvExtensionHashMap.h"

#include <cstddef>
#include <cstdint>
#include <map>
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
        // In the image of the extension.
        std::size_t start;
        std::size_t valueStart;
    };

    struct FieldInfo;

    struct Extension
    {
        std::vector<Record> records;
        /// The records one after the other, with room for the values of a fixed size, and without the others.
        std::string image;
        /// Those that have come in, and some that have left since the last update.
        std::vector<FieldInfo*> fields;
        /// Hears of new names.
        QvData::DelegateConnection observer;
        bool isChanged = false;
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
        Record* record = nullptr;
    };

    ReplicatedFields();
    ~ReplicatedFields();
    ReplicatedFields(ReplicatedFields const&) = delete;
    ReplicatedFields& operator=(ReplicatedFields const&) = delete;

    void _addField(QvData::FieldBase const& field, RawID const& extension, ReplicationReason reason);
    void _removeField(QvData::FieldBase const& field, ReplicationReason reason);
    bool contains(QvData::FieldBase const& field, ReplicationReason reason) const;
    /// All of an extension.
    void _removeFields(RawID const& extension);

    /// Brings the records up to date. False when there was nothing to do.
    bool update();

    /// In the order of the frame. Those without records don't count. Whoever writes them keeps the values in the
    /// images.
    std::map<RawID, Extension>& getExtensions() { return mExtensionFields; }

    std::uint32_t getExtensionCount() const { return m_extensionCount; }

    /// Those of the last frame, in its order.
    std::vector<QvData::FieldBase const*> getSavedFields() const;

private:
    void enter(FieldInfo& info, RawID const& extension);
    void change(FieldInfo const& info);
    void change(RawID const& key, Extension& extension);
    void dropLostFields();
    bool isCovered(FieldInfo const& info) const;
    void makeRecords(Extension& extension) const;

    std::unordered_map<QvData::FieldBase const*, FieldInfo> mFieldsToSave;
    std::map<RawID, Extension> mExtensionFields;
    std::vector<RawID> m_changedExtensions;
    std::uint32_t m_extensionCount = 0;
};

} // namespace QvSim
