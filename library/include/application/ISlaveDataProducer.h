#pragma once

#include <iosfwd>

namespace QvSim {

class QvExtension;

/// An extension with data of its own in the frames that the master sends to the slaves. Called on the simulation
/// thread, once a frame.
class ISlaveDataProducer
{
public:
    explicit ISlaveDataProducer(QvExtension*) {}

    virtual ~ISlaveDataProducer() = default;

    /// On the master.
    virtual void publishSlaveData(std::ostream& stream) = 0;
    /// On a slave: what the same extension wrote on the master.
    virtual void receiveSlaveData(std::istream& stream) = 0;
};

} // namespace QvSim
