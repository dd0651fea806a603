/*
 * Turns events of the content, such as new connections, moved links, mode changes and calibration,
 * into reasons for replicating single fields. The handlers work out the fields concerned and pass
 * them through _addField() or _removeField(), which tell the ownership in any mode and the frame's
 * fields on a master. Interface fields take a detour on a master, where an observer waits for a
 * change before the reason is given. Observers of control interfaces just raise a flag, which
 * addControlledFields() reads later. The connection handlers read the fields' connection lists, so
 * these must be up to date before the call.
 */
#include "ReplicationRules.h"

#include "FieldOwnership.h"
#include "Qv/QvConnectionBase.h"
#include "QvData/Proxy.h"
#include "ReplicatedFields.h"
#include "ReplicationContext.h"
#include "application/QvApplication.h"
#include "distribution/VectorSerializer.h"
#include "extensions/ILocalExtension.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"
#include "modules/Configuration.h"
#include "stations/ControlInterface.h"
#include "stations/DeviceMapping.h"
#include "stations/IDevice.h"
#include "training/QvQHLInterface.h"

#include <utility>

namespace QvSim {

using QvData::FieldBase;

namespace {

bool isInput(FieldBase const& field)
{
    return field.getFieldType() == QvData::Types::kInput;
}

} // namespace

// An interface input passes its value inward, so its inner side is the outgoing connections. An
// interface output is fed from within, so there it is the incoming ones. isConnectedOutside() is
// the exact mirror of this.
bool isConnectedWithin(FieldBase const& interfaceField)
{
    return isInput(interfaceField) ? interfaceField._hasOutgoingConnections()
                                   : !interfaceField._getIncomingConnections().empty();
}

bool isConnectedOutside(FieldBase const& interfaceField)
{
    return isInput(interfaceField) ? !interfaceField._getIncomingConnections().empty()
                                   : interfaceField._hasOutgoingConnections();
}

ReplicationRules::ReplicationRules(ReplicationContext& context, ReplicatedFields& fields, FieldOwnership& ownership)
    : m_context(context)
    , m_fields(fields)
    , m_ownership(ownership)
{
}

ReplicationRules::~ReplicationRules()
{
    // The callbacks capture this object, so the observers must end before it does.
    for (auto const& [field, observer] : mQhlFieldObservers) {
        observer.destroy();
    }
    for (auto const& [controlInterface, observer] : m_controlInterfaces) {
        observer.destroy();
    }
}

void ReplicationRules::_addField(FieldBase const& field, ReplicationReason reason)
{
    ReplicationContext::RawID const key = m_context.keyOf(field);
    // A field without a key gets no reason at all, neither in the frames nor in the ownership.
    if (key == ReplicationContext::RawID()) {
        return;
    }
    if (m_context.isMaster()) {
        m_fields._addField(field, key, reason);
    }
    m_ownership._addFieldObserver(&field, reason);
}

// Also reached for fields that never got the reason: on a master, an interface field may lose its
// inner connection before it has ever changed. Both receivers must therefore bear a removal
// without a matching add.
void ReplicationRules::_removeField(FieldBase const& field, ReplicationReason reason)
{
    if (m_context.isMaster()) {
        m_fields._removeField(field, reason);
    }
    m_ownership._removeFieldObserver(&field, reason);
}

// Content

void ReplicationRules::_onExtensionAdded(QvExtension& extension)
{
    QvExtensionSorter::instance()._foreachConnection(
        &extension, [this](Qv::QvConnectionBase const* connection) { _addConnection(*connection); });
    if (!implementationAs<ILocalExtension>(&extension)) {
        addMarkedFields(extension);
    }
    if (!m_context.isMaster() && implementationAs<IDevice>(&extension) &&
        !implementationAs<ILocalExtension>(&extension)) {
        m_ownership.watchDevice(extension);
    }
    if (implementationAs<QvContent::ControlInterface>(&extension)) {
        m_controlInterfaces[&extension] =
            extension.getInputContainer()->addPropertyObserver([this](FieldBase const&) { m_haveLinksChanged = true; });
    }
    // Raised for any new extension, not just for control interfaces: an existing link may lead
    // into this one, and _addField() turns its fields down as long as they have no key.
    m_haveLinksChanged = true;
}

/// While the application simulates, a master leaves the marked inputs of configurations out: the configuration module
/// tells a process that joins which configurations are active. Frames would set them too early, and the frames of a
/// restarted master would switch the slaves' configurations to what the master's files say.
void ReplicationRules::addMarkedFields(QvExtension& extension)
{
    Fields marked;
    _addFieldObserverWithMetadata(*extension.getInputContainer(), marked);
    bool const isConfiguration = !marked.empty() && implementationAs<QvContent::Configuration>(&extension);
    // Example: a configuration that comes to a simulating master gets no reason for its marked
    // inputs. On a slave, or on a master that is editing or has no application, it gets them at
    // once.
    if (!isConfiguration || !m_context.isMaster() || isEditing()) {
        for (auto const& field : marked) {
            _addField(*field, ReplicationReason::kMarked);
        }
    }
    // Kept even when nothing was added above, so that a master's return to editing mode finds the
    // fields to add.
    if (isConfiguration) {
        m_configurationFields[&extension] = std::move(marked);
    }
}

bool ReplicationRules::isEditing() const
{
    return !m_context.mApplication || m_context.mApplication->getApplicationMode() == eApplicationMode::kEditing;
}

/// A marked container counts as one field, with all that is below it.
void ReplicationRules::_addFieldObserverWithMetadata(FieldBase const& field, Fields& marked) const
{
    // A marked field that a connection feeds is not taken, but the search goes on among its
    // children. Below a field that is taken, nothing more is collected.
    if (field.getMetadataAsBool(QvData::kMetadataReplicated) && field._getIncomingConnections().empty()) {
        marked.emplace_back(&field);
        return;
    }
    for (FieldBase const* const child : field.getChildren()) {
        _addFieldObserverWithMetadata(*child, marked);
    }
}

void ReplicationRules::_onExtensionRemoved(QvExtension& extension)
{
    // The key comes from the hash map, so the extension must still be registered there at this
    // point.
    m_fields._removeFields((*m_context.mExtensionHashMap)[&extension]);
    m_ownership._removeFieldsObserver(&extension);
    m_configurationFields.erase(&extension);
    if (auto const links = m_controlInterfaces.extract(&extension)) {
        links.mapped().destroy();
    }
    // On a slave this map stays empty, since _addQhlField() returns before it makes an observer,
    // and the walk through the fields is spared.
    if (!mQhlFieldObservers.empty() && implementationAs<QvQHLInterface>(&extension)) {
        forgetQhlFields(*extension.getFieldsContainer());
    }
}

// The observers are keyed by the address of the field, so they must go while the fields of the
// leaving extension can still be walked.
void ReplicationRules::forgetQhlFields(FieldBase const& field)
{
    endQhlFieldObserver(field);
    for (FieldBase const* const child : field.getChildren()) {
        forgetQhlFields(*child);
    }
}

void ReplicationRules::endQhlFieldObserver(FieldBase const& field)
{
    auto const observer = mQhlFieldObservers.extract(&field);
    if (observer) {
        observer.mapped().destroy();
    }
}

// Connections

ReplicationRules::Replicated ReplicationRules::replicatedBy(Qv::QvConnectionBase const& connection) const
{
    using namespace QvData;
    FieldBase const* const source = connection.getSource();
    FieldBase const* const sink = connection.getSink();
    QvExtension* const sourceExtension = source ? source->getOwnerExtension() : nullptr;
    QvExtension* const sinkExtension = sink ? sink->getOwnerExtension() : nullptr;
    // A sink extension implies a sink, so this test has to come before the sink's type is read.
    // Local extensions and device mappings are turned down as sources only; as sinks they do not
    // keep the source from being replicated.
    if (!sinkExtension || !m_context.mExtensionHashMap->isRegistered(sourceExtension) ||
        source->getType() == Types::kProxyType || sink->getType() == Types::kProxyType ||
        implementationAs<ILocalExtension>(sourceExtension) || implementationAs<DeviceMapping>(sourceExtension)) {
        return {};
    }
    Types::FieldTypeEnum const from = source->getFieldType();
    Types::FieldTypeEnum const to = sink->getFieldType();
    // The source is the replicated field here. Example: an interface input that feeds an input
    // inside its object counts as an interface field; the same input feeding a parameter is an
    // ordinary source.
    if (from == Types::kInput) {
        return {source, to == Types::kInput && implementationAs<QvQHLInterface>(sourceExtension)};
    }
    if (from != Types::kOutput || to == Types::kParameter) {
        return {};
    }
    // Example: an output that feeds an interface's output yields the sink, as an interface field.
    // An output that feeds an input yields the source, as an ordinary one.
    bool const leavesInterface = to == Types::kOutput && implementationAs<QvQHLInterface>(sinkExtension);
    return {leavesInterface ? sink : source, leavesInterface};
}

bool ReplicationRules::isFedBySeveral(FieldBase const& field)
{
    QvData::Types::DataTypeEnum const type = field.getType();
    // The new connection is already in the list: a first source gives size 1 and no reason, a
    // second gives 2 and the reason.
    if (field._getIncomingConnections().size() < 2 || !isInput(field) || type == QvData::Types::kProxyType ||
        type == QvData::Types::kContainerType) {
        return false;
    }
    QvExtension* const extension = field.getOwnerExtension();
    return !implementationAs<ILocalExtension>(extension) && !implementationAs<DeviceMapping>(extension);
}

void ReplicationRules::_addConnection(Qv::QvConnectionBase const& connection)
{
    FieldBase const* const sink = connection.getSink();
    if (sink && isFedBySeveral(*sink)) {
        _addField(*sink, ReplicationReason::kFedBySeveral);
    }
    Replicated const replicated = replicatedBy(connection);
    if (replicated.isInterface) {
        _addQhlField(*replicated.field);
    } else if (replicated.field) {
        _addField(*replicated.field, ReplicationReason::kFeedsOthers);
    }
}

void ReplicationRules::_removeConnection(Qv::QvConnectionBase const& connection)
{
    FieldBase const* const sink = connection.getSink();
    // The connection has already left the list. Going from three sources to two keeps the reason,
    // and going from two to one removes it.
    if (sink && sink->_getIncomingConnections().size() == 1) {
        _removeField(*sink, ReplicationReason::kFedBySeveral);
    }
    Replicated const replicated = replicatedBy(connection);
    if (replicated.isInterface) {
        // Other connections within the object may still use the field, so its observer and its
        // reason end with the last of them.
        if (!isConnectedWithin(*replicated.field)) {
            _removeQhlField(*replicated.field);
        }
    } else if (replicated.field && !replicated.field->_hasOutgoingConnections()) {
        _removeField(*replicated.field, ReplicationReason::kFeedsOthers);
    }
}

// Control interfaces

void ReplicationRules::addControlledFields()
{
    // The flag is cleared before the walk, so a link that changes meanwhile leads to another walk
    // at the next call.
    if (!std::exchange(m_haveLinksChanged, false)) {
        return;
    }
    for (auto const& [controlInterface, observer] : m_controlInterfaces) {
        for (FieldBase const* const input : controlInterface->getInputContainer()->getChildren()) {
            addFieldsBehind(*input);
        }
    }
}

void ReplicationRules::addFieldsBehind(FieldBase const& proxy)
{
    if (proxy.getType() != QvData::Types::kProxyType) {
        return;
    }
    // A proxy may link to further proxies, so each chain is followed to the fields at its end.
    // Links without a field are skipped.
    for (QvData::Link const& link : static_cast<QvData::Proxy const&>(proxy).getLinks()) {
        FieldBase const* const field = link.getField();
        if (field && field->getType() == QvData::Types::kProxyType) {
            addFieldsBehind(*field);
        } else if (field && !implementationAs<ILocalExtension>(field->getOwnerExtension())) {
            _addField(*field, ReplicationReason::kControlled);
        }
    }
}

// Interfaces of objects

void ReplicationRules::_addQhlField(FieldBase const& field)
{
    if (!m_context.isMaster()) {
        _addField(field, ReplicationReason::kInterface);
        return;
    }
    // A new field gets an unregistered entry here. A second connection within the object finds the
    // registered one, so the field is not observed twice.
    QvData::DelegateConnection& observer = mQhlFieldObservers[&field];
    if (!observer.isRegistered()) {
        observer = field.addObserver([this, &field](FieldBase const&) { _onQHLFieldChanged(field); });
    }
}

void ReplicationRules::_removeQhlField(FieldBase const& field)
{
    endQhlFieldObserver(field);
    _removeField(field, ReplicationReason::kInterface);
}

void ReplicationRules::_onQHLFieldChanged(FieldBase const& field)
{
    bool const isVector =
        field.getType() == QvData::Types::kVectorType || field.getType() == QvData::Types::kVectorItemType;
    // A change that is turned down here leaves the observer in place, so a later change can still
    // bring the reason. This holds for changes that come with loading, from another process or
    // from a configuration, which are not this master's own.
    if (isVector || isConnectedOutside(field) || !m_context.mApplication || m_context.isContentChanging()) {
        return;
    }
    _addField(field, ReplicationReason::kInterface);
    // The field has its reason now, so the observer has nothing left to wait for.
    endQhlFieldObserver(field);
}

// Modes and devices

void ReplicationRules::onApplicationModeChange(eApplicationMode previous, eApplicationMode next)
{
    if (!m_context.isMaster() || previous == next) {
        return;
    }
    // Example: the change from editing to simulating removes kMarked from the configurations'
    // inputs, and the return to editing adds it again. A change to playback does neither.
    bool const starts = next == eApplicationMode::kSimulating;
    bool const ends = next == eApplicationMode::kEditing;
    for (auto const& [extension, fields] : m_configurationFields) {
        for (auto const& field : fields) {
            if (field && starts) {
                _removeField(*field, ReplicationReason::kMarked);
            } else if (field && ends) {
                _addField(*field, ReplicationReason::kMarked);
            }
        }
    }
    if (starts) {
        for (auto const& [vector, serializer] : m_context.mVectorSerializers) {
            serializer->sendWhole();
        }
    }
}

void ReplicationRules::enableDeviceTransfer(QvExtension& device)
{
    // The two containers stand for all fields below them. disableDeviceTransfer() has to take the
    // same reason from the same two; any other reasons they have remain.
    _addField(*device.getInputContainer(), ReplicationReason::kDeviceTransfer);
    _addField(*device.getOutputContainer(), ReplicationReason::kDeviceTransfer);
}

void ReplicationRules::disableDeviceTransfer(QvExtension& device)
{
    _removeField(*device.getOutputContainer(), ReplicationReason::kDeviceTransfer);
    _removeField(*device.getInputContainer(), ReplicationReason::kDeviceTransfer);
}

} // namespace QvSim
