#pragma once

#include "QvPlatform/QvThread.h"

#include <cstdint>
#include <vector>

namespace Qv {

/// A thread that waits for other threads. All such waits of the process are compared, so that no two threads wait for
/// each other. Made by the thread that waits. Any thread may call.
class ThreadWait
{
public:
    /// What QvThreadGetID() answers there.
    using Threads = std::vector<std::uint64_t>;

    /// Does not wait for those of the others that wait for this thread, directly or through further threads: none of
    /// them would ever go on.
    explicit ThreadWait(Threads others);
    ThreadWait(ThreadWait const&) = delete;
    ThreadWait& operator=(ThreadWait const&) = delete;
    ~ThreadWait();

    /// The other thread has done one of the things for which it is awaited.
    void onDone(std::uint64_t other);
    /// All others have.
    void end();
    bool isOver() const;

private:
    /// The caller holds the lock of all waits.
    bool dependsOn(std::uint64_t thread) const;

    std::uint64_t const m_thread = QvThreadGetID();
    /// The threads that are still awaited, each as often as onDone() has to be called for it.
    Threads m_others;
};

} // namespace Qv
