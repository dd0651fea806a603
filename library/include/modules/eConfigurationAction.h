#pragma once

#include <cstdint>

namespace QvContent {

/// What an active configuration does to an extension that it refers to. The numbers stand in files.
enum class eConfigurationAction : std::int32_t
{
    /// Applies the stored changes of its values.
    kModify = 0,
    /// Takes it out of the simulation.
    kRemoveOnActivation = 1,
    /// Brings it into the simulation, with the stored changes; it is ignored while the configuration is inactive.
    kAddOnActivation = 2
};

} // namespace QvContent
