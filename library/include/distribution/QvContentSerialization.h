#pragma once

#include "Qv/QvSmartPtr.h"
#include "application/ISlaveDataProducer.h"
#include "events/EventId.h"
#include "events/EventListenerList.h"
#include "extensions/IApplicationListener.h"
#include "extensions/QvSmartInterface.h"
#include "objects/ExtensionList.h"

#include <cstdint>
#include <memory>
#include <string>

namespace Qv {

class QvConnectionBase;

} // namespace Qv

namespace QvSim {

class FieldOwnership;
class FrameReader;
class FrameStatistics;
class FrameWriter;
class IDevice;
class IExtension;
class QvApplication;
class QvContentDispatcher;
class ReplicatedFields;
class ReplicationRules;
class SlaveData;
struct ReplicationContext;

/// Keeps the fields of a simulation's processes equal: the master writes them into every frame that it sends, and each
/// slave applies these frames to its own copy of the content.
///
/// The master sends the inputs and outputs that feed other fields, the inputs that several fields feed or to which
/// control interfaces lead, all of devices that are being calibrated, and the inputs that carry kMetadataReplicated.
/// Parameters stay as they came with the content.
///
/// A field that a slave changes itself belongs to it from then on: the others take its value until another process
/// changes the field.
///
/// The application object owns it and replaces it when the process gets another role. Belongs to the simulation thread.
class QvContentSerialization : public IApplicationListener
{
public:
    enum eNetworkMode : std::uint32_t
    {
        kStandalone = 0,
        kMaster = 1,
        kSlave = 2
    };

    /// The layout of the payload.
    static constexpr std::uint32_t kCurrentVersion = 20200107;

    /// Writes what this object knows into the text file that the event names.
    static EventId const kContentSerializationDumpState;

    explicit QvContentSerialization(eNetworkMode mode);
    ~QvContentSerialization() override;
    QvContentSerialization(QvContentSerialization const&) = delete;
    QvContentSerialization& operator=(QvContentSerialization const&) = delete;

    eNetworkMode getNetworkMode() const;

    /// Follows this content, in place of what it followed before. Either may be null.
    void setContent(QvContentDispatcher const* dispatcher, QvApplication* application);

    /// A self-check: false only when the table of the followed extensions is damaged.
    bool isValid() const;
    bool isRegistered(QvSmartInterface<IExtension> const& extension) const;

    /// All inputs and outputs of a device are replicated while it is being calibrated. False when nothing changes.
    bool enableDeviceTransfer(QvSmartInterface<IDevice> const& device);
    bool disableDeviceTransfer(QvSmartInterface<IDevice> const& device);

    void onApplicationModeChange(eApplicationMode previous, eApplicationMode next) override;

    /// Writes the header but for its clock readings, and the payload.
    void saveContentState(SlaveData& frame);
    /// Adds whole vectors to the frame: those of which the payload has only the changes. For a transport that brings
    /// them to slaves that lack these vectors.
    void appendFullVectorFields(SlaveData& frame);
    void restoreContentState(SlaveData& frame);

private:
    class ContentListener;
    class ConnectionListener;
    class EventListener;

    void _onExtensionAdded(QvExtension* extension);
    void _onExtensionRemoved(QvExtension* extension);
    void _addConnection(Qv::QvConnectionBase const* connection);
    void _removeConnection(Qv::QvConnectionBase const* connection);
    void leaveContent();
    void _onDumpSerializationState(std::string const& fileName) const;
    bool isStandalone() const;
    bool isOnSimulationThread() const;

    std::unique_ptr<ReplicationContext> m_context;
    std::unique_ptr<ReplicatedFields> m_fields;
    std::shared_ptr<FieldOwnership> m_ownership;
    std::unique_ptr<ReplicationRules> m_rules;
    std::unique_ptr<FrameStatistics> m_statistics;
    std::unique_ptr<FrameWriter> m_writer;
    std::unique_ptr<FrameReader> m_reader;
    ExtensionList<QvSmartInterface<ISlaveDataProducer>> mSlaveDataProducers;

    Qv::QvSmartPtr<QvContentDispatcher const> mContentDispatcher;
    Qv::QvSmartPtr<ContentListener> mContentListener;
    Qv::QvSmartPtr<ConnectionListener> mConnectionListener;
    /// Null in a standalone process.
    std::unique_ptr<EventListener> mEventListener;
    EventListenerList mEventListeners;
};

} // namespace QvSim
