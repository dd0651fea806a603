#pragma once

#include "Qv/CallsUnderWay.h"
#include "QvPlatform/Mutex.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace Qv {

/// Listeners that any thread may register and take out. They are called under no lock, in the order of their
/// registration. Once remove() has returned, no other thread is in a call to the listener: its owner may destroy it.
///
/// Hold no lock during remove() that a call to the listener needs. The list outlives the calls.
template <class Listener>
class SharedListeners
{
public:
    /// False when the listener is registered already.
    bool add(Listener* listener)
    {
        std::lock_guard const lock(m_mutex);
        if (has(listener)) {
            return false;
        }
        m_listeners.push_back(listener);
        return true;
    }

    /// Waits for the calls that other threads are making to the listener. A call on this thread goes on, as the last
    /// one.
    void remove(Listener* listener)
    {
        std::unique_lock lock(m_mutex);
        std::erase(m_listeners, listener);
        m_calls.waitForOthers(lock, listener);
    }

    /// Calls the function with the listener. False, without a call, when the listener is not registered any more.
    template <class Function>
    bool call(Listener* listener, Function const& function)
    {
        std::unique_lock lock(m_mutex);
        bool const isRegistered = has(listener);
        if (isRegistered) {
            m_calls.call(lock, listener, [&] { function(listener); });
        }
        return isRegistered;
    }

    /// Calls the function with each listener that neither an earlier call nor another thread has taken out meanwhile.
    template <class Function>
    void forEachRemaining(Function const& function)
    {
        for (Listener* const listener : getAll()) {
            call(listener, function);
        }
    }

    std::vector<Listener*> getAll() const
    {
        std::lock_guard const lock(m_mutex);
        return m_listeners;
    }

private:
    /// The caller holds the mutex.
    bool has(Listener const* listener) const
    {
        return std::find(m_listeners.begin(), m_listeners.end(), listener) != m_listeners.end();
    }

    std::vector<Listener*> m_listeners;
    CallsUnderWay<Listener> m_calls;
    mutable QvPlatform::Mutex m_mutex;
};

} // namespace Qv
