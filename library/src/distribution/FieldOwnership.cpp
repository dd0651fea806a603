#include "FieldOwnership.h"

#include "FieldRecord.h"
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
#include "stations/IDevice.h"

#include <cstdlib>
#include <sstream>
#include <tuple>
#include <utility>

namespace QvSim {

namespace {

using QvData::FieldBase;

/// No change takes as many frames to reach the master and to come back in its frames. If they say something else even
/// then, the master has not got it: the process that made it was killed, or the master had not loaded the field yet.
constexpr std::int32_t kLongestWay = 180;

/// How many frames the second number is behind the first one. Each master begins to count anywhere.
std::int32_t distance(std::uint32_t from, std::uint32_t to)
{
    return static_cast<std::int32_t>(to - from);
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

FieldOwnership::FieldOwnership(ReplicationContext& context)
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
    if (isOutOfDate(entry->second)) {
        mFieldToOwners.erase(entry);
        return nullptr;
    }
    return &entry->second;
}

/// So is that of a former field at the same address.
bool FieldOwnership::isOutOfDate(FieldToOwner const& entry) const
{
    bool const isOld = std::abs(distance(entry.mLastChange.frame, m_context.mFrame)) >= kLongestWay;
    return !entry.mField || (isOld && !entry.mIsLocalOnly && !entry.mIsHeld);
}

QvUuid FieldOwnership::_getOwner(FieldBase const* field)
{
    FieldToOwner const* const entry = findEntry(field);
    return entry ? entry->mOwner : QvUuid::NullUuid();
}

FieldOwnership::FieldToOwner& FieldOwnership::_setOwner(FieldBase const* field, QvUuid const& owner, Stamp const& stamp)
{
    FieldToOwner& entry = mFieldToOwners[field];
    entry.mIsHeld = entry.mIsHeld && entry.mOwner == owner;
    entry.mField = field;
    entry.mOwner = owner;
    entry.mLastChange = stamp;
    return entry;
}

/// For a change that is made now: it is later than all that is known here.
FieldOwnership::Stamp FieldOwnership::makeStamp(FieldBase const& field)
{
    FieldToOwner const* const entry = findEntry(&field);
    if (!entry || distance(entry->mLastChange.frame, m_context.mFrame) > 0) {
        return {m_context.mFrame, 0};
    }
    return {entry->mLastChange.frame, entry->mLastChange.count + 1};
}

/// Of two that nobody has seen before he made the other one, any will do, but the same everywhere.
bool FieldOwnership::isLater(Stamp const& stamp, QvUuid const& sender, FieldToOwner const& entry)
{
    Stamp const& last = entry.mLastChange;
    return stamp.frame == last.frame ? std::tie(stamp.count, sender) > std::tie(last.count, entry.mOwner)
                                     : distance(last.frame, stamp.frame) > 0;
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

FieldOwnership::ObservedFields& FieldOwnership::observe(FieldBase const& container)
{
    ObservedFields& observed = mFieldObservers[&container];
    if (!observed.observer.isRegistered()) {
        observed.isLocal = implementationAs<ILocalExtension>(container.getOwnerExtension()) != nullptr;
        observed.observer =
            container.addObserver([this, &observed](FieldBase const& changed) { onFieldChanged(changed, observed); });
    }
    return observed;
}

void FieldOwnership::watchDevice(QvExtension& device)
{
    observe(*device.getOutputContainer()).isWatched = true;
}

void FieldOwnership::_addFieldObserver(FieldBase const* field, ReplicationReason reason)
{
    ObservedFields& observed = observe(topContainerOf(*field));
    observed.fields[field].add(reason);
    if (observed.isWatched) {
        sendHeldFields(*field);
    }
}

void FieldOwnership::sendHeldFields(FieldBase const& top)
{
    FieldToOwner const* const entry = findEntry(&top);
    if (entry && entry->mIsHeld) {
        sendChange(top);
    }
    for (FieldBase const* const child : top.getChildren()) {
        sendHeldFields(*child);
    }
}

void FieldOwnership::sendHeldFields()
{
    std::vector<QvData::Reference<FieldBase const>> held;
    for (auto const& [field, entry] : mFieldToOwners) {
        if (entry.mIsHeld && entry.mField && entry.mOwner == m_context.mLocalUuid) {
            held.push_back(entry.mField);
        }
    }
    for (auto const& field : held) {
        if (isReplicated(*field, observe(topContainerOf(*field)))) {
            sendChange(*field);
        }
    }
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
    if (!isLocalChange(field)) {
        return;
    }
    if (observed.isWatched && !UnownedChanges::areBeingMade()) {
        _setOwner(&field, m_context.mLocalUuid, makeStamp(field)).mIsHeld = true;
    }
    if (!isReplicated(field, observed)) {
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
    if (!m_context.isMaster() && UnownedChanges::areBeingMade()) {
        // The frames bring back what all others have, whoever has changed it.
        mFieldToOwners.erase(&field);
        return;
    }
    if (m_context.isMaster() && _getOwner(&field).isNull()) {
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
    _setOwner(&field, m_context.mLocalUuid, makeStamp(field)).mIsLocalOnly = true;
}

void FieldOwnership::sendChange(FieldBase const& field)
{
    Stamp const stamp = makeStamp(field);
    std::ostringstream stream;
    bool isWritten = false;
    {
        ByteWriter bytes(stream);
        isWritten = _serializeFullFieldInfo(field, m_context, bytes);
        bytes.put(stamp);
    }
    if (isWritten) {
        _setOwner(&field, m_context.mLocalUuid, stamp);
        std::string_view const payload = stream.view();
        QvEventDispatcher::sendEventLocallyAndRemotely(QvSimEvent(kChangeEvent, payload.size(), payload.data()));
    }
}

void FieldOwnership::sendLater(FieldBase const& vector)
{
    FieldToOwner& entry = _setOwner(&vector, m_context.mLocalUuid, makeStamp(vector));
    if (std::exchange(entry.mIsSentLater, true)) {
        return;
    }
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

FieldOwnership::Reading::Reading(FieldOwnership& ownership, std::uint32_t frame)
    : m_ownership(ownership)
    , m_outer(ownership.m_received)
{
    Received& received = ownership.m_received;
    if (ownership.m_context._isPlaybackMode()) {
        ownership.mFieldToOwners.clear();
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueInPlayback, .isFrame = true};
    } else {
        ownership.m_context.mFrame = frame;
        ownership.dropOldEntries();
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueDefault, .isFrame = true};
    }
}

FieldOwnership::Reading::Reading(
    FieldOwnership& ownership, FieldBase const& field, QvUuid const& sender, Stamp const& stamp)
    : m_ownership(ownership)
    , m_outer(ownership.m_received)
{
    Received& received = ownership.m_received;
    if (ownership.m_context._isPlaybackMode()) {
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueInPlayback};
    } else {
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueSingleFieldChange,
            .mOwnerChanged = field.isValid() && ownership.takeOver(field, sender, stamp)};
    }
}

FieldOwnership::Reading::~Reading()
{
    m_ownership.m_received = m_outer;
}

/// Most of the time nobody changes anything but the master: then frames find no entry to ask.
void FieldOwnership::dropOldEntries()
{
    if (!mFieldToOwners.empty() && std::abs(distance(m_lastCleanup, m_context.mFrame)) >= kLongestWay) {
        m_lastCleanup = m_context.mFrame;
        std::erase_if(mFieldToOwners, [this](auto const& entry) { return isOutOfDate(entry.second); });
    }
}

/// False for a change that a later one has replaced, and for one that comes back to its sender.
bool FieldOwnership::takeOver(FieldBase const& field, QvUuid const& sender, Stamp const& stamp)
{
    FieldToOwner const* const former = findEntry(&field);
    if (sender == m_context.mLocalUuid || (former && !isLater(stamp, sender, *former))) {
        return false;
    }
    FieldToOwner& entry = _setOwner(&field, sender, stamp);
    // What a master changes goes out with its frames anyway, but for the fields of others.
    if (m_context.isMaster()) {
        entry.mIsHeld = implementationAs<IDevice>(field.getOwnerExtension());
        _addFieldObserver(&field, ReplicationReason::kOwnedElsewhere);
    }
    return true;
}

bool FieldOwnership::_shouldWriteValueDefault(FieldBase& field)
{
    FieldToOwner const* const entry = findEntry(&field);
    return !entry || (entry->mOwner.isNull() && distance(entry->mLastChange.frame, m_context.mFrame) >= 0);
}

bool FieldOwnership::_shouldWriteValueSingleFieldChange(FieldBase&)
{
    return m_received.mOwnerChanged;
}

bool FieldOwnership::_shouldWriteValueInPlayback(FieldBase&)
{
    return true;
}

} // namespace QvSim
