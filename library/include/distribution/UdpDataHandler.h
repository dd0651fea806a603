#pragma once

#include "distribution/UdpDataHandlerInterface.h"

#include <cstring>
#include <type_traits>

namespace QvSim {

/// Hears datagrams that hold one record, in the byte order of this machine. Those of another size are dropped.
template <class T>
class UdpDataHandler : public UdpDataHandlerInterface
{
public:
    void handleData(char* data, unsigned long size) final
    {
        static_assert(std::is_trivially_copyable_v<T>);
        if (size == sizeof(T)) {
            T packet;
            std::memcpy(&packet, data, sizeof packet);
            handlePacket(packet);
        }
    }

    virtual void handlePacket(T const& packet) = 0;
};

} // namespace QvSim
