#pragma once

#include <cstddef>
#include <memory>
#include <vector>

namespace Qv {

/// Has memory that is needed soon brought into the processor's cache. Any address will do.
inline void prefetch(void const* memory, std::size_t size)
{
    constexpr std::size_t kCacheLine = 64;
    for (std::size_t offset = 0; offset < size; offset += kCacheLine) {
        __builtin_prefetch(static_cast<char const*>(memory) + offset);
    }
}

/// For a loop over many objects that the processor's cache no longer holds: fetches one of the next objects while the
/// present one, whose index this is, is dealt with.
template <class T>
void prefetchAhead(std::vector<std::unique_ptr<T>> const& objects, std::size_t index)
{
    constexpr std::size_t kAhead = 8;
    if (index + kAhead < objects.size()) {
        prefetch(objects[index + kAhead].get(), sizeof(T));
    }
}

} // namespace Qv
