/*
 * Turns events into bytes and back. append() puts a header, the sender and the payload behind what
 * the message already holds, so that one message can carry many events. readEvents() walks over
 * the same layout until no bytes are left. Numbers travel in the machine's own byte order, so both
 * ends have to share it.
 */
#include "EventMessage.h"

#include "events/QvSimEvent.h"

#include <cstring>
#include <string>

namespace QvSim::Network {

namespace {

struct Header
{
    std::int32_t id;
    std::uint32_t senderLength;
    std::uint32_t payloadLength;
};

template <class Range>
void appendBytes(Bytes& message, Range const& bytes)
{
    message.insert(message.end(), bytes.begin(), bytes.end());
}

} // namespace

void append(Bytes& message, QvSimEvent const& event)
{
    std::string const& sender = event.sender();
    Bytes const& payload = event.constData();
    Header const header{
        event.ID(), static_cast<std::uint32_t>(sender.size()), static_cast<std::uint32_t>(payload.size())};
    appendBytes(message, std::span(reinterpret_cast<std::uint8_t const*>(&header), sizeof header));
    appendBytes(message, sender);
    appendBytes(message, payload);
}

void readEvents(std::span<std::uint8_t const> message, std::vector<QvSimEvent>& events)
{
    std::size_t const before = events.size();
    while (!message.empty()) {
        Header header{};
        bool isWhole = message.size() >= sizeof header;
        if (isWhole) {
            std::memcpy(&header, message.data(), sizeof header);
            message = message.subspan(sizeof header);
            // The sum is taken in 64 bits: two lengths near the 32-bit limit would otherwise wrap
            // round to a small number and pass.
            isWhole = message.size() >= std::uint64_t{header.senderLength} + header.payloadLength;
        }
        if (!isWhole) {
            // Events that the caller had before stay in the list.
            events.erase(events.begin() + static_cast<std::ptrdiff_t>(before), events.end());
            return;
        }
        auto const sender = message.first(header.senderLength);
        auto const payload = message.subspan(header.senderLength, header.payloadLength);
        events.emplace_back(
            header.id, std::string(sender.begin(), sender.end()), Bytes(payload.begin(), payload.end()));
        message = message.subspan(sender.size() + payload.size());
    }
}

} // namespace QvSim::Network
