#pragma once

namespace QvSim {

/// Sends datagrams to a multicast group. UdpChannelFactory makes it. One thread at a time.
class UdpTxChannelInterface
{
public:
    /// Waits while the socket is full. False when the datagram was not sent; the reason is logged as a warning.
    virtual bool send(char* data, unsigned long size) = 0;
    virtual ~UdpTxChannelInterface() = default;
};

} // namespace QvSim
