#include "FieldOwnership.h"

#include "FieldRecord.h"
#include "Qv/ByteWriter.h"
#include "ReplicationContext.h"
#include "ReplicationRules.h"
#include "application/QvApplication.h"
#include "distribution/UnownedChanges.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEventID.h"
#include "extensions/ILocalExtension.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "stations/IDevice.h"

#include <sstream>
#include <utility>

namespace QvSim {

namespace {

using QvData::FieldBase;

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
    , m_owners(context)
{
}

FieldOwnership::~FieldOwnership()
{
    for (auto const& [container, observed] : mFieldObservers) {
        observed.observer.destroy();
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

void FieldOwnership::onFieldInFrames(FieldBase const& field)
{
    auto const observed = mFieldObservers.find(&topContainerOf(field));
    if (observed != mFieldObservers.end() && observed->second.isWatched &&
        !observed->second.fields[&field].contains(ReplicationReason::kNeededByMaster)) {
        _addFieldObserver(&field, ReplicationReason::kNeededByMaster);
    }
}

void FieldOwnership::sendHeldFields(FieldBase const& top)
{
    FieldOwners::FieldToOwner const* const entry = m_owners.find(&top);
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
    for (auto const& [field, entry] : m_owners.getEntries()) {
        if (entry.mIsHeld && entry.mField && entry.mOwner == m_context.mLocalUuid) {
            held.push_back(entry.mField);
        }
    }
    for (auto const& field : held) {
        // Whoever hears of one may take out the next.
        if (field && isReplicated(*field, observe(topContainerOf(*field)))) {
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

void FieldOwnership::_removeFieldsObserver(QvExtension* extension)
{
    for (FieldBase const* const container : extension->getFieldsContainer()->getChildren()) {
        if (auto const observed = mFieldObservers.extract(container)) {
            observed.mapped().observer.destroy();
        }
    }
    if (!m_owners.empty()) {
        m_owners.eraseTree(*extension->getFieldsContainer());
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
        return !reasons->second.isOnly(ReplicationReason::kInterface) || !isConnectedOutside(field);
    }
    return false;
}

void FieldOwnership::onFieldChanged(FieldBase const& changed, ObservedFields const& observed)
{
    FieldBase const& field = replicatedFieldOf(changed);
    if (!isLocalChange(field, observed)) {
        return;
    }
    if (observed.isWatched && !UnownedChanges::areBeingMade()) {
        m_owners.change(field).mIsHeld = true;
    }
    if (!isReplicated(field, observed)) {
        return;
    }
    if (observed.isLocal) {
        _onNeedToChangeFieldOwnershipLocallyOnly(field);
    } else if (m_received.mShouldWriteValue && !observed.isWatched) {
        // All processes receive the change that this one follows from, and make the same of it: nobody has to be told.
        m_owners.follow(field, m_received.mSender, m_received.mStamp);
    } else {
        _onNeedToChangeFieldOwnership(field);
    }
}

/// Not when the value, or that of a field which feeds this one, comes from another process, nor when content does.
bool FieldOwnership::isLocalChange(FieldBase const& field, ObservedFields const& observed) const
{
    // Before the first field of a frame its producers set what they like.
    FieldBase const* const current = m_received.mCurrentField;
    // What observers make of a frame they have made on the master, too. Only devices differ, and local extensions.
    bool const followsFrame = m_received.isFrame && !observed.isWatched && !observed.isLocal;
    bool const isReceived = m_received.mShouldWriteValue &&
                            (!current || followsFrame || &field == current || !field._getIncomingConnections().empty());
    return !isReceived && m_context.mApplication && !m_context._isPlaybackMode() && !m_context.isContentChanging();
}

void FieldOwnership::_onNeedToChangeFieldOwnership(FieldBase const& field)
{
    if (!m_context.isMaster() && UnownedChanges::areBeingMade()) {
        // The frames bring back what all others have, whoever has changed it.
        m_owners.erase(field);
        return;
    }
    if (m_context.isMaster() && m_owners._getOwner(&field).isNull()) {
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
    m_owners.change(field).mIsLocalOnly = true;
}

void FieldOwnership::sendChange(FieldBase const& field)
{
    std::ostringstream stream;
    {
        ByteWriter bytes(stream);
        if (!_serializeFullFieldInfo(field, m_context, bytes)) {
            return;
        }
        bytes.put(m_owners.change(field).mLastChange);
    }
    std::string_view const payload = stream.view();
    QvEventDispatcher::sendEventLocallyAndRemotely(QvSimEvent(kChangeEvent, payload.size(), payload.data()));
}

void FieldOwnership::sendLater(FieldBase const& vector)
{
    if (std::exchange(m_owners.change(vector).mIsSentLater, true)) {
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
        FieldOwners::FieldToOwner* const entry = vector ? m_owners.find(vector.get()) : nullptr;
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
        ownership.m_owners.clear();
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueInPlayback, .isFrame = true};
    } else {
        ownership.m_context.mFrame = frame;
        ownership.m_owners.eraseOld();
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueDefault, .isFrame = true};
    }
}

FieldOwnership::Reading::Reading(
    FieldOwnership& ownership, FieldBase const& field, QvUuid const& sender, std::optional<Stamp> const& stamp)
    : m_ownership(ownership)
    , m_outer(ownership.m_received)
{
    Received& received = ownership.m_received;
    if (ownership.m_context._isPlaybackMode()) {
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueInPlayback};
    } else {
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueSingleFieldChange,
            .mOwnerChanged = field.isValid() && ownership.takeOver(field, sender, stamp),
            .mSender = sender,
            .mStamp = stamp.value_or(Stamp{ownership.m_context.mFrame + 1})};
    }
}

FieldOwnership::Reading::~Reading()
{
    m_ownership.m_received = m_outer;
}

/// Whether the value counts: not when a later one has replaced it, nor when it comes back to its sender.
bool FieldOwnership::takeOver(FieldBase const& field, QvUuid const& sender, std::optional<Stamp> const& stamp)
{
    FieldOwners::FieldToOwner* const entry =
        sender == m_context.mLocalUuid ? nullptr : m_owners.takeOver(field, sender, stamp);
    // What a master changes goes out with its frames anyway, but for the fields of others.
    if (entry && m_context.isMaster()) {
        entry->mIsHeld = implementationAs<IDevice>(field.getOwnerExtension());
        _addFieldObserver(&field, ReplicationReason::kOwnedElsewhere);
    }
    return entry;
}

bool FieldOwnership::_shouldWriteValueDefault(FieldBase& field)
{
    return m_owners.followsFrames(field);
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
