#pragma once

namespace QvSim {

class SlaveData;

/// Sees every frame that the master sends or a slave applies, on the simulation thread.
class ISlaveDataListener
{
public:
    virtual ~ISlaveDataListener() = default;

    virtual void onSlaveData(SlaveData& frame) = 0;
};

} // namespace QvSim
