#pragma once

#include "application/ApplicationConfig.h"
#include "extensions/QvSmartInterface.h"

#include <string>
#include <vector>

namespace QvSim {

/// The presets: small setup files that lie in one folder beside the program. Loads setups, see
/// ApplicationConfigSerializer.
class ApplicationConfigPreset
{
public:
    ApplicationConfigPreset() = delete;

    /// The names of the presets, which are those of the files without folder and ending.
    static std::vector<std::string> getAvailablePresets();
    /// Merges the preset into the setup. False, and no change, when there is no such preset or it cannot be read.
    static bool applyPreset(std::string const& name, QvSmartInterface<ApplicationConfig> setup);
};

} // namespace QvSim
