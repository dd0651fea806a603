#pragma once

#include "Dds.h"

#include <cstdint>
#include <span>
#include <vector>

namespace QvSim {

class QvSimEvent;

namespace Network {

/// How events travel: one after the other, each as its id, two lengths, its sender and its payload.
void append(Bytes& message, QvSimEvent const& event);
/// Adds the events of a message; a damaged one has none.
void readEvents(std::span<std::uint8_t const> message, std::vector<QvSimEvent>& events);

} // namespace Network
} // namespace QvSim
