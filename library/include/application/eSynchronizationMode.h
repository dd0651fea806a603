#pragma once

#include <cstdint>

namespace QvSim {

/// What holds the frames of a process to the frame rate. The numbers cross processes and stand in files.
enum class eSynchronizationMode : std::int32_t
{
    kSyncOff = 0,
    kVSync = 1,
    kSWSync = 2,
    kSWAndVSync = 3
};

} // namespace QvSim
