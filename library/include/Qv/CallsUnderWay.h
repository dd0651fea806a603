#pragma once

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace Qv {

/// Who is in a call to what, or hears of what, while no lock is held. Whoever takes a thing away that other threads may
/// be calling waits here until they are done; calls on his own thread go on.
///
/// The user's mutex guards this together with the list of the things that may be called. Whoever waits holds no other
/// lock that such a call needs. From inside a call he may take away what another thread is calling, which does the same
/// to him: the second of them goes on, so that neither waits for ever.
template <class Thing>
class CallsUnderWay
{
public:
    /// Calls the function, with the lock open meanwhile. The thing may end in there, but not what holds the mutex.
    template <class Mutex, class Function>
    void call(std::unique_lock<Mutex>& lock, Thing const* thing, Function const& function)
    {
        struct End
        {
            ~End()
            {
                lock.lock();
                calls.m_entries.erase(std::find(calls.m_entries.begin(), calls.m_entries.end(), entry));
                calls.m_ended.notify_all();
            }

            CallsUnderWay& calls;
            std::unique_lock<Mutex>& lock;
            Entry entry;
        };
        End const end{*this, lock, {thing, std::this_thread::get_id()}};
        m_entries.push_back(end.entry);
        lock.unlock();
        function();
    }

    /// Returns when no other thread is in a call to the thing. No new one begins when the caller has taken the thing
    /// out of the list under the same lock.
    template <class Mutex>
    void waitForOthers(std::unique_lock<Mutex>& lock, Thing const* thing)
    {
        Entry const wait{thing, std::this_thread::get_id()};
        if (isHeldUpBy(wait, wait.thread)) {
            return;
        }
        m_waits.push_back(wait);
        m_ended.wait(lock, [&] {
            return std::none_of(
                m_entries.begin(), m_entries.end(), [&](Entry const& call) { return holdsUp(call, wait); });
        });
        m_waits.erase(std::find(m_waits.begin(), m_waits.end(), wait));
    }

private:
    struct Entry
    {
        Thing const* thing;
        std::thread::id thread;

        bool operator==(Entry const&) const = default;
    };

    static bool holdsUp(Entry const& call, Entry const& wait)
    {
        return call.thing == wait.thing && call.thread != wait.thread;
    }

    /// Whether the wait ends only when the thread goes on, be it that others wait in between.
    bool isHeldUpBy(Entry const& wait, std::thread::id thread) const
    {
        return std::any_of(m_entries.begin(), m_entries.end(), [&](Entry const& call) {
            return holdsUp(call, wait) &&
                   (call.thread == thread || std::any_of(m_waits.begin(), m_waits.end(), [&](Entry const& next) {
                       return next.thread == call.thread && isHeldUpBy(next, thread);
                   }));
        });
    }

    std::vector<Entry> m_entries;
    std::vector<Entry> m_waits;
    std::condition_variable_any m_ended;
};

} // namespace Qv
