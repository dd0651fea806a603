#pragma once

#include "QvData/DelegateConnection.h"
#include "QvData/Reference.h"
#include "ReplicationReason.h"
#include "application/eApplicationMode.h"

#include <unordered_map>
#include <vector>

namespace Qv {
class QvConnectionBase;
}

namespace QvSim {

class FieldOwnership;
class QvExtension;
class ReplicatedFields;
struct ReplicationContext;

// A QvQHLInterface shows the fields of an object to the outside. These two tell whether such a field is connected to
// content within the object, or outside.

bool isConnectedWithin(QvData::FieldBase const& interfaceField);
bool isConnectedOutside(QvData::FieldBase const& interfaceField);

/// Decides which fields are replicated, as content and its connections come and go:
/// - an input or output that feeds a field of any extension, but for parameters, which follow outputs while editing,
///   and for fields of device mappings, which each process has for itself;
/// - inputs that several connections feed, since only the master knows which of the sources changed last;
/// - inputs to which a control interface leads;
/// - fields of an object's interface (QvQHLInterface) once they are changed, since the object's content follows them;
/// - inputs that carry kMetadataReplicated; those of configurations in editing mode only;
/// - all inputs and outputs of a device that is being calibrated.
///
/// A master writes these into its frames; on the other processes they may be taken over. Belongs to the simulation
/// thread.
class ReplicationRules
{
public:
    ReplicationRules(ReplicationContext& context, ReplicatedFields& fields, FieldOwnership& ownership);
    ~ReplicationRules();
    ReplicationRules(ReplicationRules const&) = delete;
    ReplicationRules& operator=(ReplicationRules const&) = delete;

    void _onExtensionAdded(QvExtension& extension);
    void _onExtensionRemoved(QvExtension& extension);
    void _addConnection(Qv::QvConnectionBase const& connection);
    void _removeConnection(Qv::QvConnectionBase const& connection);
    void onApplicationModeChange(eApplicationMode previous, eApplicationMode next);
    /// Call it before each frame: adds the inputs to which the links of control interfaces lead by now. They stay until
    /// their extensions leave.
    void addControlledFields();

    void enableDeviceTransfer(QvExtension& device);
    void disableDeviceTransfer(QvExtension& device);

private:
    struct Replicated
    {
        QvData::FieldBase const* field = nullptr;
        bool isInterface = false;
    };

    using Fields = std::vector<QvData::Reference<QvData::FieldBase const>>;

    Replicated replicatedBy(Qv::QvConnectionBase const& connection) const;
    static bool isFedBySeveral(QvData::FieldBase const& field);
    void _addField(QvData::FieldBase const& field, ReplicationReason reason);
    void _removeField(QvData::FieldBase const& field, ReplicationReason reason);
    void addFieldsBehind(QvData::FieldBase const& proxy);
    void _addQhlField(QvData::FieldBase const& field);
    void _removeQhlField(QvData::FieldBase const& field);
    void _onQHLFieldChanged(QvData::FieldBase const& field);
    void addMarkedFields(QvExtension& extension);
    bool isEditing() const;
    void _addFieldObserverWithMetadata(QvData::FieldBase const& field, Fields& marked) const;
    void endQhlFieldObserver(QvData::FieldBase const& field);
    void forgetQhlFields(QvData::FieldBase const& field);

    ReplicationContext& m_context;
    ReplicatedFields& m_fields;
    FieldOwnership& m_ownership;
    /// The marked inputs of each configuration.
    std::unordered_map<QvExtension const*, Fields> m_configurationFields;
    /// The control interfaces, each with the observer of its links.
    std::unordered_map<QvExtension const*, QvData::DelegateConnection> m_controlInterfaces;
    /// Links of control interfaces may lead to other fields: one of the links has changed, or content has come.
    bool m_haveLinksChanged = false;
    /// Waits on the master for the first change of each interface field.
    std::unordered_map<QvData::FieldBase const*, QvData::DelegateConnection> mQhlFieldObservers;
};

} // namespace QvSim
