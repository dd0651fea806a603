#pragma once

#include <algorithm>

namespace Qv {

/// Calls the function with each entry of a list that the function may change: not with those that an earlier call has
/// taken out, and not with new ones. The list itself outlives the calls.
template <class List, class Function>
void forEachRemaining(List const& list, Function const& function)
{
    List const snapshot = list;
    for (auto const& entry : snapshot) {
        if (std::find(list.begin(), list.end(), entry) != list.end()) {
            function(entry);
        }
    }
}

} // namespace Qv
