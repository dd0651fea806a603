#pragma once

namespace QvSim {

class UdpDataHandlerInterface;

/// Receives the datagrams of a multicast group, from its creation on. UdpChannelFactory makes it. Any thread may call.
class UdpRxChannelInterface
{
public:
    /// Handlers are not owned. They are called in the order of their registration, once for each.
    virtual void registerHandler(UdpDataHandlerInterface* handler) = 0;
    /// Takes out all registrations of the handler. It is not called any more when this returns.
    virtual void unregisterHandler(UdpDataHandlerInterface* handler) = 0;
    virtual ~UdpRxChannelInterface() = default;
};

} // namespace QvSim
