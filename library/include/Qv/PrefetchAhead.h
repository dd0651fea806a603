#pragma once

#include <cstddef>
#include <memory>
#include <vector>

namespace Qv {

/// For a walk over many objects that have left the processor's cache since they were made: has the one that is soon to
/// come brought back while those before it are dealt with. The index is that of the object whose turn it is.
template <class T>
void prefetchAhead(std::vector<std::unique_ptr<T>> const& objects, std::size_t index)
{
    constexpr std::size_t kAhead = 8;
    constexpr std::size_t kCacheLine = 64;
    if (index + kAhead < objects.size() && objects[index + kAhead]) {
        auto const* const object = reinterpret_cast<char const*>(objects[index + kAhead].get());
        for (std::size_t offset = 0; offset < sizeof(T); offset += kCacheLine) {
            __builtin_prefetch(object + offset, 1);
        }
    }
}

} // namespace Qv
