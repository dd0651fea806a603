#pragma once

#include <cstdint>

namespace QvSim {

/// What the application does with its content. The numbers cross processes and stand in files.
enum class eApplicationMode : std::int32_t
{
    kSimulating = 0,
    kEditing = 1,
    kPlayback = 2
};

} // namespace QvSim
