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

/// For a walk over many objects that have left the cache since they were made: the one that is soon to come is brought
/// back while those before it are dealt with. The index is that of the object whose turn it is.
template <class T>
void prefetchAhead(std::vector<std::unique_ptr<T>> const& objects, std::size_t index)
{
    constexpr std::size_t kAhead = 8;
    if (index + kAhead < objects.size()) {
        prefetch(objects[index + kAhead].get(), sizeof(T));
    }
}

} // namespace Qv
