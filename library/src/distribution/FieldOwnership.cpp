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

#include <algorithm>
#include <sstream>
#include <utility>

namespace QvSim {

namespace {

using QvData::FieldBase;

/// The container of all inputs, or of all outputs, in which the field lies.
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

/// Observes all replicated fields of an extension of which another process has changed one: a plug-in may compute an
/// output from the changed input.
void FieldOwnership::observeReplicated(QvExtension const& extension)
{
    for (FieldBase const* const container : extension.getFieldsContainer()->getChildren()) {
        if (mFieldObservers.contains(container)) {
            observe(*container);
        }
    }
}

void FieldOwnership::watchDevice(QvExtension& device)
{
    observe(*device.getOutputContainer()).isWatched = true;
}

void FieldOwnership::_addFieldObserver(FieldBase const* field, ReplicationReason reason)
{
    FieldBase const& container = topContainerOf(*field);
    // A master sends no change of an extension before another process has changed it, and needs no observer until then.
    ObservedFields& observed = m_context.isMaster() ? mFieldObservers[&container] : observe(container);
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

void FieldOwnership::hold(FieldBase const& field, QvUuid const& owner)
{
    m_held.hold(field, owner);
    m_received.mayBeHeld = true;
}

void FieldOwnership::sendHeldFields(FieldBase const& top)
{
    if (m_held.contains(top)) {
        sendChange(top);
    }
    for (FieldBase const* const child : top.getChildren()) {
        sendHeldFields(*child);
    }
}

void FieldOwnership::sendHeldFields()
{
    for (auto const& field : m_held.findFieldsOf(m_context.mLocalUuid)) {
        // Writing a field may call a plug-in that removes the next one.
        auto const observed = field ? mFieldObservers.find(&topContainerOf(*field)) : mFieldObservers.end();
        if (observed != mFieldObservers.end() && !observed->second.isLocal && isReplicated(*field, observed->second)) {
            sendChange(*field);
        }
    }
}

std::vector<QvData::Reference<FieldBase const>> FieldOwnership::findOwnFields() const
{
    auto fields = m_owners.findFieldsOf(m_context.mLocalUuid);
    for (auto const& held : m_held.findFieldsOf(m_context.mLocalUuid)) {
        if (std::find(fields.begin(), fields.end(), held) == fields.end()) {
            fields.push_back(held);
        }
    }
    return fields;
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
    m_held.releaseAll(*extension);
    if (!m_owners.empty()) {
        m_owners.eraseTree(*extension->getFieldsContainer());
    }
}

/// True when the field itself is replicated, or a container around it.
bool FieldOwnership::isReplicated(FieldBase const& field, ObservedFields const& observed)
{
    for (FieldBase const* replicated = &field; replicated; replicated = replicated->getParent()) {
        auto const reasons = observed.fields.find(replicated);
        if (reasons == observed.fields.end()) {
            continue;
        }
        // An interface field that is connected outside its object follows a field that is replicated itself.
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
    bool const isShared = isReplicated(field, observed);
    if (observed.isLocal) {
        // Nothing is sent: the copies of a local extension on the other processes follow the master.
        if (isShared) {
            hold(field, m_context.mLocalUuid);
        }
        return;
    }
    bool const isDecided = m_context.isMaster() || !UnownedChanges::areBeingMade();
    if (observed.isWatched && isDecided) {
        hold(field, m_context.mLocalUuid);
    }
    if (!isShared) {
        return;
    }
    if (!isDecided) {
        // The next frame has to bring back the value that all others have.
        m_owners.erase(field);
        m_held.release(field);
    } else if (m_received.mShouldWriteValue && !observed.isWatched) {
        // The value follows from a change that was received. All other processes have received that change too and
        // compute the same value, so nothing is sent.
        m_owners.follow(field, m_received.mSender, m_received.mStamp);
    } else if (!m_context.isMaster() || isOwnedElsewhere(field)) {
        _onNeedToChangeFieldOwnership(field);
    }
}

/// Asked on the master: true when another process owns or holds the field.
bool FieldOwnership::isOwnedElsewhere(FieldBase const& field)
{
    return !m_owners._getOwner(&field).isNull() || m_held.contains(field);
}

/// True when this process itself has decided the new value. False while a frame or a change sets the field or one that
/// feeds it, during playback, and while content is being loaded.
bool FieldOwnership::isLocalChange(FieldBase const& field, ObservedFields const& observed) const
{
    // Null while the slave-data producers read their part of a frame: they may set any field.
    FieldBase const* const current = m_received.mCurrentField;
    // Observers of a frame's values set further fields. The observers on the master have done the same, so these are no
    // changes of this process, except on devices and local extensions.
    bool const followsFrame = m_received.isFrame && !observed.isWatched && !observed.isLocal;
    bool const isReceived = m_received.mShouldWriteValue &&
                            (!current || followsFrame || &field == current || !field._getIncomingConnections().empty());
    return !isReceived && m_context.mApplication && !m_context._isPlaybackMode() && !m_context.isContentChanging();
}

void FieldOwnership::_onNeedToChangeFieldOwnership(FieldBase const& field)
{
    if (field.getType() == QvData::Types::kVectorType) {
        sendLater(field);
    } else if (field.getType() != QvData::Types::kContainerType) {
        sendChange(field);
    }
}

void FieldOwnership::sendChange(FieldBase const& field)
{
    std::ostringstream stream;
    {
        ByteWriter bytes(stream);
        if (!_serializeFullFieldInfo(field, m_context, bytes)) {
            return;
        }
        bytes.put(m_owners.change(field));
    }
    if (m_context.isMaster()) {
        m_held.release(field);
    }
    std::string_view const payload = stream.view();
    QvEventDispatcher::sendEventLocallyAndRemotely(QvSimEvent(kChangeEvent, payload.size(), payload.data()));
}

void FieldOwnership::sendLater(FieldBase const& vector)
{
    m_owners.change(vector);
    bool const isFirst = m_changedVectors.empty();
    auto& changed = m_changedVectors[&vector];
    if (!changed) {
        changed = &vector;
    }
    if (isFirst) {
        m_context.mApplication->getApplicationContext().executeLater([weakSelf = weak_from_this()] {
            if (auto const self = weakSelf.lock()) {
                self->sendChangedVectors();
            }
        });
    }
}

void FieldOwnership::sendChangedVectors()
{
    for (auto const& [address, vector] : std::exchange(m_changedVectors, {})) {
        // Another process may have changed the vector meanwhile: then its value counts.
        if (vector && m_owners._getOwner(address) == m_context.mLocalUuid) {
            sendChange(*vector);
        }
    }
}

// Values from others

void FieldOwnership::setFrame(std::uint32_t frame)
{
    m_context.mFrame = frame;
    m_owners.eraseOld();
}

FieldOwnership::Reading::Reading(FieldOwnership& ownership, std::uint32_t frame)
    : m_ownership(ownership)
    , m_outer(ownership.m_received)
{
    Received& received = ownership.m_received;
    if (ownership.m_context._isPlaybackMode()) {
        ownership.m_owners.clear();
        ownership.m_held.clear();
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueInPlayback, .isFrame = true};
    } else {
        ownership.setFrame(frame);
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueDefault, .isFrame = true};
    }
}

FieldOwnership::Reading::Reading(
    FieldOwnership& ownership, FieldBase const& field, QvUuid const& sender, std::optional<Stamp> const& stamp)
    : m_ownership(ownership)
    , m_outer(ownership.m_received)
{
    // A process that has joined may hear of changes before its first frame. Without the master's present number they
    // would count as changes from long ago, and frames that the master wrote earlier would replace the new values.
    if (ownership.m_context.mFrame == ReplicationContext::kNoFrame && stamp) {
        ownership.setFrame(stamp->frame);
    }
    Received& received = ownership.m_received;
    if (ownership.m_context._isPlaybackMode()) {
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueInPlayback};
    } else {
        received = {.mShouldWriteValue = &FieldOwnership::_shouldWriteValueSingleFieldChange,
            .mOwnerChanged = field.isValid() && ownership.takeOver(field, sender, stamp),
            .mSender = sender,
            .mStamp = stamp.value_or(Stamp{ownership.m_context.mFrame})};
    }
}

FieldOwnership::Reading::~Reading()
{
    m_ownership.m_received = m_outer;
}

/// True when the field takes the value of the change: not when a later change is known, nor when the change comes back
/// to the process that has made it.
bool FieldOwnership::takeOver(FieldBase const& field, QvUuid const& sender, std::optional<Stamp> const& stamp)
{
    if (sender == m_context.mLocalUuid || !m_owners.takeOver(field, sender, stamp)) {
        return false;
    }
    m_held.release(field);
    // Slaves ignore the master's frames for a field that another process owns. So the master observes the field from
    // now on: its next change has to go out as an event.
    if (m_context.isMaster()) {
        if (implementationAs<IDevice>(field.getOwnerExtension())) {
            hold(field, sender);
        }
        _addFieldObserver(&field, ReplicationReason::kOwnedElsewhere);
        observeReplicated(*field.getOwnerExtension());
    }
    return true;
}

bool FieldOwnership::_shouldWriteValueDefault(FieldBase& field)
{
    bool const isHeld = m_received.mayBeHeld && m_held.contains(field);
    return !isHeld && m_owners.followsFrames(field);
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
