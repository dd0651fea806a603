#pragma once

namespace QvSim {

/// Hears the datagrams of the receive channels that it is registered with, one at a time, on the I/O thread.
class UdpDataHandlerInterface
{
public:
    /// The bytes are valid during the call only. It returns quickly, throws nothing, and leaves the channel's handlers
    /// as they are: other channels and the shared clock wait for it.
    virtual void handleData(char* data, unsigned long size) = 0;
    virtual ~UdpDataHandlerInterface() = default;
};

} // namespace QvSim
