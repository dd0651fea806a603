#pragma once

#include <cstdint>

namespace Qv {

/// The id of the calling thread: distinct among the live threads of this process, never 0.
std::uint64_t QvThreadGetID();

void QvThreadSleep(std::uint32_t milliseconds);
void QvThreadMicroSleep(std::uint64_t microseconds);

} // namespace Qv
