#pragma once

namespace QvSim {

class SlaveData;

/// Sees every frame that the master sends or a slave applies, on the simulation thread.
///
/// Without a network or a dynamics engine the frames hold no values. A recorder then fills frames with a
/// QvContentSerialization of its own, in the mode kMaster, and plays them with the same one.
class ISlaveDataListener
{
public:
    virtual ~ISlaveDataListener() = default;

    virtual void onSlaveData(SlaveData& frame) = 0;
};

} // namespace QvSim
