#pragma once

namespace QvSim {

/// A simulator module that replays recorded frames on the master in playback mode, one each time it is called, on the
/// simulation thread. It applies a frame with QvContentSerialization::restoreContentState(), see ISlaveDataListener. Of
/// several such modules the last one added plays.
class ISlaveDataPlayer
{
public:
    virtual ~ISlaveDataPlayer() = default;

    virtual void play() = 0;
};

} // namespace QvSim
