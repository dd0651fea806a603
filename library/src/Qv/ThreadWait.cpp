/*
 * Records which threads each waiting thread still waits for, in one list for the process, so that
 * waits in a circle can be cut instead of blocking forever. onDone() and end() shrink a wait until
 * isOver() is true.
 */
#include "Qv/ThreadWait.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace Qv {
namespace {

struct AllWaits
{
    std::mutex mutex;
    std::vector<ThreadWait const*> waits;
};

AllWaits& allWaits()
{
    static auto& theWaits = *new AllWaits;
    return theWaits;
}

} // namespace

ThreadWait::ThreadWait(Threads others)
    : m_others(std::move(others))
{
    std::lock_guard const lock(allWaits().mutex);
    // Drops threads that already wait for this one, directly or through others: if 2 waits for 1,
    // then 1 waiting for 2 and 3 keeps only 3.
    std::erase_if(m_others, [this](std::uint64_t other) {
        return std::ranges::any_of(allWaits().waits,
            [&](ThreadWait const* wait) { return wait->m_thread == other && wait->dependsOn(m_thread); });
    });
    allWaits().waits.push_back(this);
}

ThreadWait::~ThreadWait()
{
    std::lock_guard const lock(allWaits().mutex);
    std::erase(allWaits().waits, this);
}

void ThreadWait::onDone(std::uint64_t other)
{
    std::lock_guard const lock(allWaits().mutex);
    if (auto const entry = std::ranges::find(m_others, other); entry != m_others.end()) {
        m_others.erase(entry);
    }
}

void ThreadWait::end()
{
    std::lock_guard const lock(allWaits().mutex);
    m_others.clear();
}

bool ThreadWait::isOver() const
{
    std::lock_guard const lock(allWaits().mutex);
    return m_others.empty();
}

// The caller holds the mutex, which cannot be locked twice. The recursion relies on the
// constructor to keep circles out.
bool ThreadWait::dependsOn(std::uint64_t thread) const
{
    return std::ranges::any_of(m_others, [&](std::uint64_t other) {
        return other == thread || std::ranges::any_of(allWaits().waits, [&](ThreadWait const* wait) {
            return wait->m_thread == other && wait->dependsOn(thread);
        });
    });
}

} // namespace Qv
