#pragma once

#include <cstddef>

namespace Qv {

/// Raw storage, aligned for any element type.
class QvMemory
{
public:
    /// Throws std::bad_alloc when there is none left.
    static void* create(std::size_t size);

    /// Frees what create() gave; null is ignored.
    static void destroy(void* pointer);
};

} // namespace Qv
