#pragma once

#include <thread>
#include <vector>

namespace Qv {

/// A thread that waits for others. All such waits of the process know each other: no two threads wait for one another.
/// Lives on the stack of the thread that waits. Any thread may call.
class ThreadWait
{
public:
    using Threads = std::vector<std::thread::id>;

    /// Is over at once when one of the others waits for this thread, be it that further ones wait in between.
    explicit ThreadWait(Threads others);
    ThreadWait(ThreadWait const&) = delete;
    ThreadWait& operator=(ThreadWait const&) = delete;
    ~ThreadWait();

    /// The other thread has done one of the things for which it is awaited.
    void onDone(std::thread::id other);
    bool isOver() const;

private:
    /// The caller holds the lock of all waits.
    bool dependsOn(std::thread::id thread) const;

    std::thread::id const m_thread = std::this_thread::get_id();
    /// Each as often as it is awaited.
    Threads m_others;
};

} // namespace Qv
