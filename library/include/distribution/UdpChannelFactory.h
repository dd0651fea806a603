#pragma once

#include <string>

namespace QvSim {

class UdpRxChannelInterface;
class UdpTxChannelInterface;

/// Makes channels to the multicast groups of the local network. The caller owns each channel; the factory keeps nothing
/// of it.
///
/// The address is that of the group, the interface address a local one that says which way to it: "0.0.0.0" leaves that
/// to the system. Both are numeric. One that cannot be read throws; a socket that cannot be set up is logged as an
/// error, and the channel then carries nothing.
class UdpChannelFactory
{
public:
    UdpRxChannelInterface* createRxChannel(
        std::string const& address, unsigned short port, std::string const& interfaceAddress);
    UdpTxChannelInterface* createTxChannel(
        std::string const& address, unsigned short port, std::string const& interfaceAddress);
};

} // namespace QvSim
