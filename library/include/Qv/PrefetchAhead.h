#pragma once

#include <cstddef>

/// For loops over many fields that the processor's cache no longer holds: has the values of later fields brought there
/// while the present one is dealt with. Null is fine.
///
/// All functions are inlined by force: GCC takes one that only fetches for one without effect, and drops its calls.
namespace Qv {

/// How many fields ahead the loops look.
constexpr std::size_t kPrefetchAhead = 16;

/// The value of a field lies behind what all fields have.
template <class Field>
[[gnu::always_inline]] inline void prefetchValue(Field const* field)
{
    __builtin_prefetch(reinterpret_cast<char const*>(field) + sizeof(Field));
}

/// For entries that each point at a field. `index` is the entry that the loop is at.
template <class Entries>
[[gnu::always_inline]] inline void prefetchValueAhead(Entries const& entries, std::size_t index)
{
    if (index + kPrefetchAhead < entries.size()) {
        prefetchValue(entries[index + kPrefetchAhead].field);
    }
}

} // namespace Qv
