#pragma once

#include <cstdint>
#include <string>

namespace QvSim::Network {

/// A multicast group with a number, written as "239.192.1.1:2".
struct GroupAddress
{
    std::string group;
    std::uint16_t number;
};

/// Throws when the text is no multicast group of IPv4 with a number.
GroupAddress readGroupAddress(std::string const& text);

/// This machine's own address on the way to another one, given as "name:port" or "address:port". Sends nothing, but may
/// ask for the address of a name. Throws when there is no route to it.
std::string ownAddressTowards(std::string const& machine);

} // namespace QvSim::Network
