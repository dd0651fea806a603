#pragma once

#include <cstddef>
#include <new>

namespace Qv {

/// Raw storage, aligned for any element type of the system.
class QvMemory
{
public:
    /// Throws std::bad_alloc when there is none left.
    static void* create(std::size_t size) { return ::operator new(size); }

    /// Frees what create() gave; null is ignored.
    static void destroy(void* pointer) noexcept { ::operator delete(pointer); }
};

} // namespace Qv
