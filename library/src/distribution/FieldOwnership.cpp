#include "FieldOwnership.h"

#include "FieldRecord.h"
#include "FieldTreeWriter.h"
#include "FixedRecord.h"
#include "Qv/ByteWriter.h"
#include "ReplicationContext.h"
#include "application/QvApplication.h"
#include "distribution/UnownedChanges.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEventID.h"
#include "extensions/ILocalExtension.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <sstream>

namespace QvSim {

namespace {

/// After a change the frames soon carry it.
constexpr std::int64_t kOlderFrames = 15;
/// One made here has to go to the master first.
constexpr std::int64_t kFramesUntilAnswer = 60;
constexpr std::int64_t kForEver = std::numeric_limits<std::int64_t>::max();

using QvData::FieldBase;
using QvData::Types::DataTypeEnum;

/// The record of a value at the start of the bytes. Empty for types of which a frame may carry a part only.
std::string_view recordAt(std::string_view bytes, DataTypeEnum type)
{
    if (auto const* const fixed = QvSerializationUtils::FixedRecord::of(type)) {
        return bytes.substr(0, fixed->size);
    }
    std::uint64_t length = 0;
    bool const isText = type == QvData::Types::kStringType || type == QvData::Types::kFilenameType ||
                        type == QvData::Types::kMaterialType;
    bool const isPointer = QvData::Types::isExtensionPointer(type);
    if ((!isText && !isPointer) || bytes.size() < sizeof length) {
        return {};
    }
    std::memcpy(&length, bytes.data(), sizeof length);
    std::size_t const idSize = isPointer ? 2 * sizeof(std::uint64_t) : 0;
    return bytes.substr(0, std::min<std::uint64_t>(length, bytes.size()) + sizeof length + idSize);
}

std::string recordOf(FieldBase const& field)
{
    std::ostringstream stream;
    if (field.getType() != QvData::Types::kVectorType) {
        ByteWriter bytes(stream);
        QvSerializationUtils::FieldTreeWriter(nullptr, true).write(field, bytes, nullptr);
    }
    return std::move(stream).str();
}

/// The inputs or the outputs of the extension, among which the field is.
FieldBase const& topContainerOf(FieldBase const& field)
{
    FieldBase const* container = &field;
    while (container->getParent() && container->getParent()->getParent()) {
        container = container->getParent();
    }
    return *container;
}

} // namespace

std::int32_t const FieldOwnership::kChangeEvent = QvSimEventID::create("Extension Field Change Event", true);

FieldOwnership::FieldOwnership(ReplicationContext const& context)
    : m_context(context)
{
}

FieldOwnership::~FieldOwnership()
{
    for (auto const& [container, observed] : mFieldObservers) {
        observed.observer.destroy();
    }
}

// Owners

FieldOwnership::FieldToOwner* FieldOwnership::findEntry(FieldBase const* field)
{
    auto const entry = mFieldToOwners.find(field);
    if (entry == mFieldToOwners.end()) {
        return nullptr;
    }
    if (!entry->second.mField) {
        // That of a former field at the same address.
        mFieldToOwners.erase(entry);
        return nullptr;
    }
    return &entry->second;
}

FieldOwnership::FieldToOwner& FieldOwnership::makeEntry(FieldBase const& field)
{
    if (FieldToOwner* const entry = findEntry(&field)) {
        return *entry;
    }
    FieldToOwner& entry = mFieldToOwners[&field];
    entry.mField = &field;
    return entry;
}

QvUuid FieldOwnership::_getOwner(FieldBase const* field)
{
    FieldToOwner const* const entry = findEntry(field);
    return entry ? entry->mOwner : QvUuid::NullUuid();
}

void FieldOwnership::_setOwner(FieldBase const* field, QvUuid const& owner, std::int64_t framesToWait)
{
    if (m_context.isMaster() && owner.isNull()) {
        mFieldToOwners.erase(field);
        return;
    }
    FieldToOwner& entry = makeEntry(*field);
    entry.mOwner = owner;
    entry.mFramesToWait = framesToWait;
    // What a master changes goes out with its frames anyway, but for the fields of others.
    if (m_context.isMaster()) {
        _addFieldObserver(field, ReplicationReason::kOwnedElsewhere);
    }
}

void FieldOwnership::forget(FieldBase const& field)
{
    mFieldToOwners.erase(&field);
    for (FieldBase const* const child : field.getChildren()) {
        forget(*child);
    }
}

void FieldOwnership::_removeFieldsObserver(QvExtension* extension)
{
    for (FieldBase const* const container : extension->getFieldsContainer()->getChildren()) {
        if (auto const observed = mFieldObservers.extract(container)) {
            observed.mapped().observer.destroy();
        }
    }
    if (!mFieldToOwners.empty()) {
        forget(*extension->getFieldsContainer());
    }
}

// Changes made here

void FieldOwnership::_addFieldObserver(FieldBase const* field, ReplicationReason reason)
{
    FieldBase const& container = topContainerOf(*field);
    ObservedFields& observed = mFieldObservers[&container];
    if (!observed.observer.isRegistered()) {
        observed.isLocal = implementationAs<ILocalExtension>(field->getOwnerExtension()) != nullptr;
        observed.observer =
            container.addObserver([this, &observed](FieldBase const& changed) { onFieldChanged(changed, observed); });
    }
    observed.fields[field].add(reason);
}

void FieldOwnership::_removeFieldObserver(FieldBase const* field, ReplicationReason reason)
{
    auto const observed = mFieldObservers.find(&topContainerOf(*field));
    if (observed == mFieldObservers.end()) {
        return;
    }
    auto& fields = observed->second.fields;
    auto const reasons = fields.find(field);
    if (reasons != fields.end()) {
        reasons->second.remove(reason);
        if (reasons->second.empty()) {
            fields.erase(reasons);
        }
    }
}

/// Itself, or with a container around it.
bool FieldOwnership::isReplicated(FieldBase const& field, ObservedFields const& observed)
{
    for (FieldBase const* replicated = &field; replicated; replicated = replicated->getParent()) {
        auto const reasons = observed.fields.find(replicated);
        if (reasons == observed.fields.end()) {
            continue;
        }
        // The interface of an object may also follow what lies within it.
        bool const isInput = field.getFieldType() == QvData::Types::kInput;
        return !reasons->second.isOnly(ReplicationReason::kInterface) ||
               (isInput ? field._getIncomingConnections().empty() : !field._hasOutgoingConnections());
    }
    return false;
}

void FieldOwnership::onFieldChanged(FieldBase const& changed, ObservedFields const& observed)
{
    FieldBase const& field = replicatedFieldOf(changed);
    if (!isLocalChange(field) || !isReplicated(field, observed)) {
        return;
    }
    if (observed.isLocal) {
        _onNeedToChangeFieldOwnershipLocallyOnly(field);
    } else {
        _onNeedToChangeFieldOwnership(field);
    }
}

/// Not when the value, or that of a field which feeds this one, comes from another process, nor when content does.
bool FieldOwnership::isLocalChange(FieldBase const& field) const
{
    // Before the first field of a frame its producers set what they like.
    FieldBase const* const current = m_received.mCurrentField;
    bool const isReceived =
        m_received.mShouldWriteValue && (!current || &field == current || !field._getIncomingConnections().empty());
    return !isReceived && m_context.mApplication && !m_context._isPlaybackMode() && !m_context.isContentChanging();
}

void FieldOwnership::_onNeedToChangeFieldOwnership(FieldBase const& field)
{
    if (m_context.isMaster() ? _getOwner(&field).isNull() : UnownedChanges::areBeingMade()) {
        return;
    }
    if (field.getType() == QvData::Types::kVectorType) {
        sendLater(field);
    } else if (field.getType() != QvData::Types::kContainerType) {
        sendChange(field);
    }
}

/// The other processes follow the master with their copies.
void FieldOwnership::_onNeedToChangeFieldOwnershipLocallyOnly(FieldBase const& field)
{
    _setOwner(&field, m_context.mLocalUuid, kForEver);
}

void FieldOwnership::sendChange(FieldBase const& field)
{
    std::ostringstream stream;
    bool isWritten = false;
    {
        ByteWriter bytes(stream);
        isWritten = _serializeFullFieldInfo(field, m_context, bytes);
    }
    if (isWritten) {
        bool const isVector = field.getType() == QvData::Types::kVectorType;
        _setOwner(&field, m_context.mLocalUuid, isVector ? kOlderFrames : kFramesUntilAnswer);
        std::string_view const payload = stream.view();
        QvEventDispatcher::sendEventLocallyAndRemotely(QvSimEvent(kChangeEvent, payload.size(), payload.data()));
    }
}

void FieldOwnership::sendLater(FieldBase const& vector)
{
    _setOwner(&vector, m_context.mLocalUuid, kOlderFrames);
    FieldToOwner& entry = makeEntry(vector);
    if (entry.mIsSentLater) {
        return;
    }
    entry.mIsSentLater = true;
    m_changedVectors.emplace_back(&vector);
    if (m_changedVectors.size() == 1) {
        m_context.mApplication->getApplicationContext().executeLater([weakSelf = weak_from_this()] {
            if (auto const self = weakSelf.lock()) {
                self->sendChangedVectors();
            }
        });
    }
}

void FieldOwnership::sendChangedVectors()
{
    for (auto const& vector : std::exchange(m_changedVectors, {})) {
        // One that was taken over by another process meanwhile has nothing to tell.
        FieldToOwner* const entry = vector ? findEntry(vector.get()) : nullptr;
        if (entry && std::exchange(entry->mIsSentLater, false) && entry->mOwner == m_context.mLocalUuid) {
            sendChange(*vector);
        }
    }
}

// Values from others

FieldOwnership::Reading::Reading(FieldOwnership& ownership)
    : m_ownership(ownership)
    , m_outer(ownership.m_received)
{
    Received& received = ownership.m_received;
    if (ownership.m_context._isPlaybackMode()) {
        ownership.mFieldToOwners.clear();
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueInPlayback, .isFrame = true};
    } else {
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueDefault, .isFrame = true};
    }
}

FieldOwnership::Reading::Reading(FieldOwnership& ownership, FieldBase const& field, QvUuid const& sender)
    : m_ownership(ownership)
    , m_outer(ownership.m_received)
{
    Received& received = ownership.m_received;
    if (ownership.m_context._isPlaybackMode()) {
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueInPlayback};
        return;
    }
    received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueSingleFieldChange, .mSenderUuid = sender};
    if (field.isValid() && sender != ownership.m_context.mLocalUuid) {
        FieldToOwner* const entry = ownership.findEntry(&field);
        received.mOwnerChanged = !entry || entry->mOwner != sender;
        std::string const frameValue = entry ? entry->mFrameValue : recordOf(field);
        ownership._setOwner(&field, sender, kOlderFrames);
        ownership.makeEntry(field).mFrameValue = frameValue;
    }
}

FieldOwnership::Reading::~Reading()
{
    m_ownership.m_received = m_outer;
}

bool FieldOwnership::_shouldWriteValueDefault(FieldBase& field, DataType type, std::string_view bytes)
{
    FieldToOwner* const entry = mFieldToOwners.empty() ? nullptr : findEntry(&field);
    if (!entry) {
        return true;
    }
    std::string_view const record = recordAt(bytes, type);
    if (entry->mFramesToWait == kForEver) {
        return false;
    }
    if (entry->mFramesToWait > 0 && isBehind(*entry, record)) {
        --entry->mFramesToWait;
        entry->mFrameValue = record;
        return false;
    }
    // From here on it is as if nobody had changed the field.
    mFieldToOwners.erase(&field);
    return true;
}

bool FieldOwnership::isOwn(FieldToOwner const& entry) const
{
    return !entry.mOwner.isNull() && entry.mOwner == m_context.mLocalUuid;
}

/// The frames have come to a change made here when they carry it, and to that of another process when they carry
/// something else than before: it may have changed the field again. Of a vector they tell parts only.
bool FieldOwnership::isBehind(FieldToOwner const& entry, std::string_view record) const
{
    if (isOwn(entry)) {
        return record.empty() || record != recordOf(*entry.mField);
    }
    return !record.empty() && (entry.mFrameValue.empty() || record == entry.mFrameValue);
}

bool FieldOwnership::_shouldWriteValueSingleFieldChange(FieldBase& field, DataType, std::string_view)
{
    return m_received.mOwnerChanged ||
           (m_received.mSenderUuid != m_context.mLocalUuid && _getOwner(&field) == m_received.mSenderUuid);
}

bool FieldOwnership::_shouldWriteValueInPlayback(FieldBase&, DataType, std::string_view)
{
    return true;
}

} // namespace QvSim
