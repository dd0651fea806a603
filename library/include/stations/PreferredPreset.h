#pragma once

#include "extensions/QvSmartInterface.h"
#include "stations/ControlInterfaceID.h"
#include "stations/ControlPreset.h"

#include <map>
#include <string>

namespace QvSim {

/// The preset that the operators want for a control interface.
struct PreferredPreset
{
    /// By this name the preset is found when it comes to the application.
    std::string name;
    /// Empty until then.
    QvSmartInterface<ControlPreset> preset;
};

using PreferredPresets = std::map<ControlInterfaceID, PreferredPreset>;

} // namespace QvSim
