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

/// Answers on any thread which presets are made for which control interfaces. It keeps copies of the ids, because the
/// content itself may be changing on the simulation thread.
///
/// The control-preset module owns the directory and registers it as a listener of the application's content. So the
/// directory also knows control interfaces whose role nobody plays, which are hidden from the modules.
class MappingDirectory : public QvContentDispatcher::Listener
{
public:
    using ControlInterface = QvContent::ControlInterface;

    ~MappingDirectory() override;

    void onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;
    /// Copies the ids again: changes are not reported while an extension is ignored.
    void onExtensionUnignored(QvExtension* extension) override;

    // For any thread

    /// Answers nothing for a control interface that is not in the application.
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
    /// Observers of the fields that are copied, by their extension. For the simulation thread only.
    std::map<QvExtension const*, std::vector<QvData::DelegateConnection>> m_observers;
};

} // namespace QvSim
