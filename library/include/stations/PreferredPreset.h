#pragma once

#include "extensions/QvSmartInterface.h"
#include "stations/ControlInterfaceID.h"
#include "stations/ControlPreset.h"

#include <map>
#include <string>

namespace QvSim {

/// The preset that the operators want for a control interface: by name, as it may not be there yet.
struct PreferredPreset
{
    std::string name;
    /// Empty while no such preset is in the application.
    QvSmartInterface<ControlPreset> preset;
};

using PreferredPresets = std::map<ControlInterfaceID, PreferredPreset>;

} // namespace QvSim
