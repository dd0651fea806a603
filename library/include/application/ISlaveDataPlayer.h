#pragma once

namespace QvSim {

/// Replays recorded frames on the master in playback mode, one each time it is called, on the simulation thread.
class ISlaveDataPlayer
{
public:
    virtual ~ISlaveDataPlayer() = default;

    virtual void play() = 0;
};

} // namespace QvSim
