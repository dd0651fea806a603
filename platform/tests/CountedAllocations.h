#pragma once

#include <cstddef>
#include <cstdlib>
#include <new>

/// Counts what each thread takes from the heap, in tests of the paths that must take nothing. Only one source file of a
/// test program may include this: it replaces the program's allocation functions.
inline thread_local std::size_t sAllocations = 0;

// The compiler inlines only one function of a pair, and warns that the other one does not match.
#pragma GCC diagnostic ignored "-Wmismatched-new-delete"

void* operator new(std::size_t size)
{
    ++sAllocations;
    if (void* const memory = std::malloc(size)) {
        return memory;
    }
    throw std::bad_alloc();
}

void* operator new(std::size_t size, std::nothrow_t const&) noexcept
{
    ++sAllocations;
    return std::malloc(size);
}

void operator delete(void* memory) noexcept
{
    std::free(memory);
}

void operator delete(void* memory, std::size_t) noexcept
{
    std::free(memory);
}
