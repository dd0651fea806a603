#pragma once

#include <algorithm>
#include <mutex>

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

/// The same for a list that other threads change under the mutex. No lock is held during the calls: whoever takes an
/// entry out on another thread makes sure himself that no call to it is still under way.
template <class List, class Mutex, class Function>
void forEachRemaining(List const& list, Mutex& mutex, Function const& function)
{
    std::unique_lock lock(mutex);
    List const snapshot = list;
    for (auto const& entry : snapshot) {
        if (std::find(list.begin(), list.end(), entry) != list.end()) {
            lock.unlock();
            function(entry);
            lock.lock();
        }
    }
}

} // namespace Qv
