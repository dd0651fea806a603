#pragma once

#include "Qv/ThreadWait.h"
#include "Qv/YieldingLock.h"
#include "QvPlatform/QvThread.h"

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <vector>

namespace Qv {

/// Records which thread is calling which object ("thing") while no lock is held. A thread that removes an object waits
/// in waitForOthers() until no other thread is calling it; then it may delete it. Calls on its own thread go on.
///
/// The user's mutex guards this together with the list of the things that may be called. A thread that waits must hold
/// no other lock that such a call needs, except a YieldingLock. Two threads may each remove the object that the other
/// one is calling, here or in another list. The second one does not wait then: both would wait for ever. The first one
/// goes on when the call of the second one has ended.
template <class Thing>
class CallsUnderWay
{
public:
    /// Calls the function, with the lock open meanwhile. The function may destroy the thing, but not the owner of the
    /// mutex.
    template <class Mutex, class Function>
    void call(std::unique_lock<Mutex>& lock, Thing const* thing, Function const& function)
    {
        struct End
        {
            ~End()
            {
                lock.lock();
                calls.end(call);
            }

            CallsUnderWay& calls;
            std::unique_lock<Mutex>& lock;
            Call call;
        };
        End end{*this, lock, {thing, QvThreadGetID(), m_newest}};
        m_newest = &end.call;
        lock.unlock();
        function();
    }

    /// Returns when no other thread is in a call to the thing. The lock is open meanwhile. No new call begins when the
    /// caller has taken the thing out of the list under the same lock.
    template <class Mutex>
    void waitForOthers(std::unique_lock<Mutex>& lock, Thing const* thing)
    {
        for (auto others = othersIn(thing); !others.empty(); others = othersIn(thing)) {
            Wait wait{thing, ThreadWait(std::move(others))};
            if (wait.thread.isOver()) {
                return;
            }
            m_waits.push_back(&wait);
            lock.unlock();
            {
                YieldingLock::Pause const pause;
                lock.lock();
                m_ended.wait(lock, [&] { return wait.thread.isOver(); });
                std::erase(m_waits, &wait);
                lock.unlock();
            }
            lock.lock();
        }
    }

private:
    /// On the stack of the calling thread.
    struct Call
    {
        Thing const* thing;
        std::uint64_t thread;
        Call* older;
    };

    struct Wait
    {
        Thing const* thing;
        ThreadWait thread;
    };

    void end(Call const& call)
    {
        Call** link = &m_newest;
        while (*link != &call) {
            link = &(*link)->older;
        }
        *link = call.older;
        for (Wait* const wait : m_waits) {
            if (wait->thing == call.thing) {
                wait->thread.onDone(call.thread);
                m_ended.notify_all();
            }
        }
    }

    ThreadWait::Threads othersIn(Thing const* thing) const
    {
        ThreadWait::Threads others;
        for (Call const* call = m_newest; call; call = call->older) {
            if (call->thing == thing && call->thread != QvThreadGetID()) {
                others.push_back(call->thread);
            }
        }
        return others;
    }

    /// The calls in progress.
    Call* m_newest = nullptr;
    std::vector<Wait*> m_waits;
    std::condition_variable_any m_ended;
};

} // namespace Qv
