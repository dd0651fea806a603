/*
 * Feeds the readers of network messages with fuzzed input: one target for events, one for frames.
 * Each builds a well-formed message with append() as its seed and answers an input that cannot be
 * read with an exception.
 */
#include "../../EventMessage.h"
#include "../../FrameMessage.h"
#include "distribution/SlaveData.h"
#include "events/QvSimEvent.h"
#include "fuzz/FuzzTarget.h"

#include <stdexcept>

namespace {

using namespace QvSim::Network;

std::span<std::uint8_t const> bytesOf(std::string const& input)
{
    // Only a view: the input has to outlive it.
    return {reinterpret_cast<std::uint8_t const*>(input.data()), input.size()};
}

std::vector<std::string> seed(Bytes const& message)
{
    return {std::string(message.begin(), message.end())};
}

FuzzTarget const sEvents(
    "networkEvents",
    [] {
        Bytes message;
        append(message, QvSim::QvSimEvent(7, "host:1", {1, 2, 3}));
        // An event with empty text and no data, second in the same message, so that the seed also
        // has a boundary between events.
        append(message, QvSim::QvSimEvent(8, "", {}));
        return seed(message);
    },
    [](std::string const& input) {
        std::vector<QvSim::QvSimEvent> events;
        readEvents(bytesOf(input), events);
        if (events.empty()) {
            throw std::runtime_error("damaged");
        }
    });

FuzzTarget const sFrames(
    "networkFrames",
    [] {
        QvSim::SlaveData frame;
        frame.mExtensionsBuffer.sputn("values", 6);
        Bytes message;
        append(message, 1.5, frame);
        return seed(message);
    },
    [](std::string const& input) {
        QvSim::SlaveData frame;
        // Both readers start at the first byte of the same input; without a stamp readFrame() is
        // not tried.
        if (!readStamp(bytesOf(input)) || !readFrame(bytesOf(input), frame)) {
            throw std::runtime_error("damaged");
        }
    });

} // namespace
