/*
 * Tracks which fields are to be replicated and lays out their records, extension by extension, in
 * one binary image. Adding, removing, changing or deleting a field only marks its extension as
 * changed; the work waits for update(). That drops lost fields, makes the former content the
 * source for copies, and builds new records for changed extensions while copying those of the
 * others. A block tells which records and image bytes belong to an extension. Fields deleted
 * between updates have their record pointers nulled at once.
 */
#include "ReplicatedFields.h"

#include "FieldRecord.h"
#include "FixedRecord.h"
#include "Qv/ByteWriter.h"
#include "QvData/Container.h"
#include "extensions/QvExtension.h"

#include <algorithm>
#include <sstream>
#include <utility>

namespace QvSim {

namespace {

/// As large as the largest value of a fixed size.
constexpr char kNoValue[16 * sizeof(double)] = {};

} // namespace

ReplicatedFields::ReplicatedFields() = default;
ReplicatedFields::~ReplicatedFields()
{
    // The observers' callbacks hold this object and references to the map's entries, so they have
    // to go before the members do.
    for (auto const& [key, extension] : mExtensionFields) {
        extension.observer.destroy();
    }
}

void ReplicatedFields::Content::clear()
{
    blocks.clear();
    records.clear();
    image.clear();
}

void ReplicatedFields::FieldInfo::notifyDeleted()
{
    WatchedField::notifyDeleted();
    // getSavedFields() may run before the next update, so the record must let go of the dead field
    // now. The entry itself remains until dropLostFields().
    owner.clearRecord(*this);
    owner.change(*this);
}

void ReplicatedFields::_addField(QvData::FieldBase const& field, RawID const& extension, ReplicationReason reason)
{
    // An existing entry is reused. The extensions' lists keep pointers to these entries, so the
    // map must not move them.
    FieldInfo& info = mFieldsToSave.try_emplace(&field, *this).first->second;
    if (!info.get()) {
        // The entry is new, or it belonged to a dead field that had the same address.
        info.address = &field;
        info.reasons.clear();
        info.watch(&field);
    }
    // Also true for a field that was removed but not yet dropped. It enters again, and a further
    // reason for an active field changes nothing in the records.
    if (info.reasons.empty()) {
        enter(info, extension);
    }
    info.reasons.add(reason);
}

void ReplicatedFields::enter(FieldInfo& info, RawID const& key)
{
    info.mKey = key;
    Extension& extension = mExtensionFields[key];
    if (!extension.observer.isRegistered()) {
        // The callback keeps a reference to the map's entry, so entries must stay in place, and
        // the observer has to be destroyed before its entry is erased.
        extension.observer = info.get()->getOwnerExtension()->addPropertyObserver(
            [this, key, &extension](QvData::FieldBase const&) { change(key, extension); });
    }
    if (info.extension != &extension) {
        // Has to come before the new extension is assigned, since the record is found through the
        // old one's block. The old list still holds the pointer until dropLostFields() sees that
        // the extension differs.
        clearRecord(info);
        info.extension = &extension;
        extension.fields.push_back(&info);
    }
    change(key, extension);
}

void ReplicatedFields::clearRecord(FieldInfo& info)
{
    if (info.record) {
        // The index counts from the start of the extension's block: with firstRecord 5 and record
        // 2 this is records[7]. A copied block can thus move without its fields being touched.
        m_content.records[info.extension->block.firstRecord + *info.record].field = nullptr;
        info.record.reset();
    }
}

void ReplicatedFields::_removeField(QvData::FieldBase const& field, ReplicationReason reason)
{
    auto const entry = mFieldsToSave.find(&field);
    if (entry == mFieldsToSave.end() || entry->second.reasons.empty()) {
        return;
    }
    FieldInfo& info = entry->second;
    info.reasons.remove(reason);
    // The field stays in the records while another reason remains. After the last one it is only
    // marked, and the next update removes it.
    if (info.reasons.empty()) {
        change(info);
    }
}

void ReplicatedFields::_removeFields(RawID const& key)
{
    auto const extension = mExtensionFields.find(key);
    if (extension != mExtensionFields.end()) {
        for (FieldInfo* const info : extension->second.fields) {
            info->reasons.clear();
        }
        change(key, extension->second);
    }
}

void ReplicatedFields::change(FieldInfo const& info)
{
    change(info.mKey, *info.extension);
}

void ReplicatedFields::change(RawID const& key, Extension& extension)
{
    // The exchange yields the former flag, so three changes to one extension queue its key once.
    if (!std::exchange(extension.isChanged, true)) {
        m_changedExtensions.push_back(key);
    }
}

std::vector<QvData::FieldBase const*> ReplicatedFields::getSavedFields() const
{
    std::vector<QvData::FieldBase const*> fields;
    for (Record const& record : m_content.records) {
        // Null stands for a field that was deleted or entered another extension since the last
        // update.
        if (record.field) {
            fields.push_back(record.field);
        }
    }
    return fields;
}

bool ReplicatedFields::update()
{
    if (m_changedExtensions.empty()) {
        return false;
    }
    // Needs the list of changed keys, so it precedes the clearing. It also has to precede
    // makeRecords(), which uses every listed field without testing whether it is still alive.
    dropLostFields();
    m_changedExtensions.clear();
    std::swap(m_content, m_formerContent);
    m_content.clear();
    std::erase_if(mExtensionFields, [](auto const& entry) {
        Extension const& extension = entry.second;
        if (extension.fields.empty()) {
            extension.observer.destroy();
        }
        return extension.fields.empty();
    });
    // Unchanged extensions are placed too, because their position shifts when an earlier one grows
    // or shrinks.
    for (auto& [key, extension] : mExtensionFields) {
        placeRecords(key, extension);
    }
    return true;
}

/// Appends the records of the extension to the new content. Most extensions have not changed: then the former records
/// are copied.
void ReplicatedFields::placeRecords(RawID const& key, Extension& extension)
{
    Content& content = m_content;
    // The old block is kept to find the former records, and the new one starts at the current
    // ends. With 4 records and 90 image bytes present, it starts at 4 and 90; the sizes are filled
    // in below.
    Block const former = std::exchange(extension.block, {key, content.records.size(), 0, content.image.size(), 0});
    if (std::exchange(extension.isChanged, false)) {
        makeRecords(extension);
    } else {
        Record const* const records = m_formerContent.records.data() + former.firstRecord;
        content.records.insert(content.records.end(), records, records + former.recordCount);
        content.image.append(m_formerContent.image, former.imageStart, former.imageSize);
    }
    extension.block.recordCount = content.records.size() - extension.block.firstRecord;
    extension.block.imageSize = content.image.size() - extension.block.imageStart;
    if (extension.block.recordCount != 0) {
        content.blocks.push_back(extension.block);
    }
}

void ReplicatedFields::dropLostFields()
{
    std::vector<QvData::FieldBase const*> lost;
    for (RawID const& key : m_changedExtensions) {
        Extension& extension = mExtensionFields.at(key);
        std::erase_if(extension.fields, [&](FieldInfo const* info) {
            // The field has entered another extension. It leaves this list only and is not lost.
            if (info->extension != &extension) {
                return true;
            }
            bool const isLost = info->reasons.empty() || !info->get();
            if (isLost) {
                lost.push_back(info->address);
            }
            return isLost;
        });
    }
    // Erased only after all lists are filtered, because a field that changed its extension can be
    // listed twice, and the second list would read an entry that is gone.
    for (QvData::FieldBase const* const address : lost) {
        mFieldsToSave.erase(address);
    }
}

/// True when a container above the field is written, which includes the field.
bool ReplicatedFields::isCovered(FieldInfo const& info) const
{
    for (QvData::FieldBase const* above = info.get()->getParent(); above; above = above->getParent()) {
        auto const entry = mFieldsToSave.find(above);
        if (entry != mFieldsToSave.end() && entry->second.get()) {
            return true;
        }
    }
    return false;
}

void ReplicatedFields::makeRecords(Extension& extension)
{
    auto const isContainer = [](FieldInfo const* info) {
        return info->get()->getType() == QvData::Types::kContainerType;
    };
    // Only a container can cover other fields, so without one the climb through the parents is
    // spared.
    bool const hasContainers = std::ranges::any_of(extension.fields, isContainer);

    for (FieldInfo* const info : extension.fields) {
        info->mPath = ExtensionFieldPath(*info->get());
    }
    // Receivers tell the fields of an extension apart by their hashes. Of several fields with the same hash only the
    // first is written.
    std::ranges::stable_sort(extension.fields, {}, [](FieldInfo const* info) { return info->mPath.m_hash; });
    std::ostringstream image;
    // Counts from the start of this extension's part of the image, which keeps copied records
    // valid wherever that part lands.
    std::size_t end = 0;
    std::size_t count = 0;
    FieldInfo const* previous = nullptr;
    for (FieldInfo* const info : extension.fields) {
        info->record.reset();
        // Sorting has put equal hashes side by side, so a comparison with the last written field
        // is enough. A covered field does not become previous and so does not suppress a later one
        // with its hash.
        if ((previous && info->mPath.m_hash == previous->mPath.m_hash) || (hasContainers && isCovered(*info))) {
            continue;
        }
        previous = info;
        QvData::FieldBase const& field = *info->get();
        auto const* const value = QvSerializationUtils::FixedRecord::of(field.getType());
        ByteWriter bytes(image);
        FieldHeader::write(field, info->mPath, bytes);
        end += FieldHeader::sizeOf(info->mPath);
        // The position stored is the end of the header, where a fixed-size value begins. With
        // headers of 20 bytes and values of 8, the first record holds 20 and the second 48.
        m_content.records.push_back({&field, value, end});
        info->record = count++;
        // A fixed-size value gets zero bytes as a placeholder of its size. For other types value
        // is null, and the image holds the header alone.
        if (value) {
            bytes.write(kNoValue, value->size);
            end += value->size;
        }
    }
    m_content.image += image.view();
}

} // namespace QvSim
