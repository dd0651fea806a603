/*
 * Hands requests to the global operators, so a failed allocation throws instead of returning null.
 */
#include "QvPlatform/QvMemory.h"

#include <new>

namespace Qv {

void* QvMemory::create(std::size_t size)
{
    return ::operator new(size);
}

void QvMemory::destroy(void* pointer)
{
    ::operator delete(pointer);
}

} // namespace Qv
