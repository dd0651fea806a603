#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

namespace QvSim {

/// Hands items from any number of threads to one that waits for them, in the order in which they came.
template <class T>
class QvConcurrentQueue
{
public:
    void push(T item)
    {
        {
            std::lock_guard const lock(m_mutex);
            m_items.push_back(std::move(item));
        }
        m_hasItems.notify_one();
    }

    /// Waits until there is an item.
    T take()
    {
        std::unique_lock lock(m_mutex);
        m_hasItems.wait(lock, [this] { return !m_items.empty(); });
        T item = std::move(m_items.front());
        m_items.pop_front();
        return item;
    }

private:
    std::deque<T> m_items;
    std::mutex m_mutex;
    std::condition_variable m_hasItems;
};

} // namespace QvSim
