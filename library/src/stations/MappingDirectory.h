#pragma once

#include "QvData/DelegateConnection.h"
#include "QvPlatform/Mutex.h"
#include "objects/QvContentDispatcher.h"
#include "stations/ControlInterfaceID.h"

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace QvContent {

class ControlInterface;

} // namespace QvContent

namespace QvSim {

class DeviceMapping;

/// Says which presets are made for which control interfaces, on any thread. It keeps copies of what that takes, as the
/// content itself may be changing on the simulation thread.
///
/// The control-preset module owns it, and has it listen to the content of the application: that tells also of control
/// interfaces which are kept from the modules, as nobody plays their role.
class MappingDirectory : public QvContentDispatcher::Listener
{
public:
    using ControlInterface = QvContent::ControlInterface;

    ~MappingDirectory() override;

    void onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;
    /// What changed while the extension was ignored was not reported.
    void onExtensionUnignored(QvExtension* extension) override;

    // For any thread

    /// Nothing for one that is not in the application.
    std::optional<ControlInterfaceID> identify(ControlInterface const* controlInterface) const;
    /// The presets with a mapping for the control interface.
    std::set<QvExtension const*> findPresetsFor(std::string const& controlID) const;

private:
    struct Target
    {
        QvExtension const* preset;
        std::string controlID;
    };

    void update(QvExtension const* extension);
    void observe(QvExtension* extension);

    mutable QvPlatform::Mutex m_mutex;
    std::map<ControlInterface const*, ControlInterfaceID> m_controlInterfaces;
    std::map<DeviceMapping const*, Target> m_mappings;
    /// Of the fields that these copies are made of. For the simulation thread only.
    std::map<QvExtension const*, std::vector<QvData::DelegateConnection>> m_observers;
};

} // namespace QvSim
