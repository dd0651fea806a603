#pragma once

#include <unistd.h>

#include <chrono>
#include <string>
#include <thread>

/// A multicast group that never leaves this machine and that no other test process uses.
namespace LoopbackGroup {

inline std::string address(char const* network, int host)
{
    int const process = getpid();
    return std::string(network) + "." + std::to_string(process >> 7 & 0xFF) + "." + std::to_string(process & 0x7F) +
           "." + std::to_string(host);
}

inline std::string const kGroup = address("239", 1);
inline std::string const kOtherGroup = address("239", 2);
inline std::string const kInterface = address("127", 2);
inline unsigned short const kPort = static_cast<unsigned short>(20000 + getpid() % 10000);

/// Waits up to a minute: on a busy machine other threads take long.
template <class Condition>
bool becomesTrue(Condition const& condition)
{
    auto const deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline) {
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

} // namespace LoopbackGroup
