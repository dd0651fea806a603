#pragma once

#include "events/EventId.h"
#include "extensions/IApplicationListener.h"
#include "extensions/QvSmartInterface.h"

#include <cstdint>

namespace QvSim {

class IDevice;
class IExtension;
class QvApplication;
class QvContentDispatcher;
class SlaveData;

/// Keeps the fields of a simulation's processes equal: the master writes them into every frame that it sends, and each
/// slave applies these frames to its own copy of the content.
///
/// The master sends what feeds other extensions, what carries kMetadataReplicated, and the devices that are being
/// calibrated. A field that a slave changes itself belongs to it from then on: the others take its value until another
/// process changes the field.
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

    /// Follows this content, in place of what it followed before. Either may be null.
    void setContent(QvContentDispatcher const* dispatcher, QvApplication* application);

    bool isValid() const;
    bool isRegistered(QvSmartInterface<IExtension> const& extension) const;

    /// All inputs and outputs of a device are replicated while it is being calibrated. False when nothing changes.
    bool enableDeviceTransfer(QvSmartInterface<IDevice> const& device);
    bool disableDeviceTransfer(QvSmartInterface<IDevice> const& device);

    void onApplicationModeChange(eApplicationMode previous, eApplicationMode next) override;

    /// Writes the header but for its clock readings, and the payload.
    void saveContentState(SlaveData& frame);
    /// Writes the large vectors whole of which the payload carries changes only, for a transport that brings them to
    /// slaves without these.
    void appendFullVectorFields(SlaveData& frame);
    void restoreContentState(SlaveData& frame);
};

} // namespace QvSim
