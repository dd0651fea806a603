#pragma once

#include <mutex>

namespace QvPlatform {

/// A mutex that its owner thread may lock again; it is free after as many unlocks as locks. Needs no heap.
using Mutex = std::recursive_mutex;

} // namespace QvPlatform
