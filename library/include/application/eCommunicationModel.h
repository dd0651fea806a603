#pragma once

#include <cstdint>

namespace QvSim {

/// The part a process plays in a distributed simulation. The numbers stand in files.
enum class eCommunicationModel : std::int32_t
{
    kMaster = 0,
    kSlave = 1,
    kAutomatic = 2
};

} // namespace QvSim
