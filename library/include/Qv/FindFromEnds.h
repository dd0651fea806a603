#pragma once

#include <iterator>

namespace Qv {

/// Looks for a value from both ends of a range at once: entries mostly go in the order in which they came, or in the
/// opposite one. Answers the end of the range when the value is not there.
template <std::bidirectional_iterator Iterator, class Value>
Iterator findFromEnds(Iterator first, Iterator const last, Value const& value)
{
    for (Iterator back = last; first != back;) {
        if (*first == value) {
            return first;
        }
        if (++first != back && *--back == value) {
            return back;
        }
    }
    return last;
}

} // namespace Qv
