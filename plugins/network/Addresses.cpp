/*
 * Reads multicast addresses from the configuration and finds which of this machine's addresses
 * leads to another machine. Both functions report failure by an exception.
 */
#include "Addresses.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>

#include <charconv>
#include <stdexcept>

namespace QvSim::Network {

GroupAddress readGroupAddress(std::string const& text)
{
    std::size_t const colon = text.find(':');
    boost::system::error_code error;
    auto const group = boost::asio::ip::make_address_v4(text.substr(0, colon), error);
    std::uint16_t number = 0;
    char const* const end = text.data() + text.size();
    char const* const digits = colon == std::string::npos ? end : text.data() + colon + 1;
    // Fails above 65535 and on a sign or blank in front; comparing next with end also refuses
    // trailing characters, as in "2x".
    auto const [next, problem] = std::from_chars(digits, end, number);
    if (error || !group.is_multicast() || problem != std::errc() || next != end) {
        throw std::runtime_error("\"" + text + "\" is no multicast group with a number");
    }
    return {group.to_string(), number};
}

std::string ownAddressTowards(std::string const& machine)
{
    using boost::asio::ip::udp;
    constexpr char kAnyPort[] = "9";
    boost::asio::io_context service;
    udp::socket socket(service);
    std::string const host = machine.substr(0, machine.find(':'));
    // Connecting a UDP socket sends no packet. It only makes the system choose a route and with it
    // the local address, so the port has no influence.
    socket.connect(*udp::resolver(service).resolve(udp::v4(), host, kAnyPort).begin());
    return socket.local_endpoint().address().to_string();
}

} // namespace QvSim::Network
