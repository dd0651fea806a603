/*
 * Spreads lists of work units over a fixed set of threads and the calling one. execute() queues a
 * batch, works on it itself, takes it out of the queue and waits for the portions that other
 * threads still have in hand. An atomic counter hands out the units without a lock; the batch's
 * mutex guards the count of finished units and the first exception, the workers' mutex the queue
 * and the sign to end. Since the caller works too, a batch gets done even when no other thread is
 * free.
 */
#include "QvPlatform/ThreadPool.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <thread>
#include <utility>

namespace QvPlatform {
namespace {

/// One call of execute(). Threads take one unit after the other or, of thousands, some at a time.
class Batch
{
public:
    Batch(std::vector<ThreadPool::WorkUnit*> const& units, std::size_t threads)
        : m_units(units)
        , m_count(units.size())
        , m_step(std::max<std::size_t>(m_count / (threads * kSteps), 1))
    {
    }

    bool isTaken() const { return m_next.load() >= m_count; }

    void work()
    {
        std::size_t done = 0;
        for (std::size_t first = take(); first < m_count; first = take()) {
            std::size_t const last = std::min(first + m_step, m_count);
            for (std::size_t index = first; index < last; ++index) {
                process(*m_units[index]);
            }
            done += last - first;
        }
        // Each thread adds its sum once, at the end, so the lock is not taken for every portion. A
        // thread that came too late adds 0.
        std::lock_guard const lock(m_mutex);
        m_done += done;
        if (m_done == m_count) {
            m_finished.notify_one();
        }
    }

    void waitAndRethrow()
    {
        std::unique_lock lock(m_mutex);
        m_finished.wait(lock, [this] { return m_done == m_count; });
        if (m_exception) {
            std::rethrow_exception(std::exchange(m_exception, nullptr));
        }
    }

private:
    /// How many portions of units a thread takes, about. The smaller the last ones are, the shorter the threads wait
    /// for each other at the end.
    static constexpr std::size_t kSteps = 32;

    // Late calls push the counter past m_count, so readers must compare with >= or <, not with
    // equality.
    std::size_t take() { return m_next.fetch_add(m_step); }

    void process(ThreadPool::WorkUnit& unit)
    {
        // An exception must not leave here: the units of this thread would stay uncounted, and the
        // caller would wait for ever. The other units still run, and only the first exception is
        // kept.
        try {
            unit.process();
        } catch (...) {
            std::lock_guard const lock(m_mutex);
            if (!m_exception) {
                m_exception = std::current_exception();
            }
        }
    }

    /// The caller may destroy the list when all units are done: a thread that comes later reads only m_count.
    std::vector<ThreadPool::WorkUnit*> const& m_units;
    std::size_t const m_count;
    // With 10000 units and 8 threads this is 10000 / (8 * 32) = 39. With 100 units the division
    // gives 0, and max() makes it 1, without which the counter would stand still.
    std::size_t const m_step;
    std::atomic<std::size_t> m_next = 0;
    std::mutex m_mutex;
    std::condition_variable m_finished;
    std::size_t m_done = 0;
    std::exception_ptr m_exception;
};

} // namespace

class ThreadPool::Workers
{
public:
    explicit Workers(unsigned int count)
    {
        for (unsigned int index = 0; index < count; ++index) {
            m_threads.emplace_back([this] { run(); });
        }
    }

    ~Workers()
    {
        {
            // Under the lock, a worker cannot miss the change between its look at m_ending and its
            // wait.
            std::lock_guard const lock(m_mutex);
            m_ending = true;
        }
        m_changed.notify_all();
        for (std::thread& thread : m_threads) {
            thread.join();
        }
    }

    std::size_t count() const { return m_threads.size(); }

    void add(std::shared_ptr<Batch> const& batch)
    {
        {
            std::lock_guard const lock(m_mutex);
            m_batches.push_back(batch);
        }
        m_changed.notify_all();
    }

    void remove(std::shared_ptr<Batch> const& batch)
    {
        std::lock_guard const lock(m_mutex);
        // The batch may be gone already, since workers also drop batches that are handed out. Then
        // nothing is erased.
        std::erase(m_batches, batch);
    }

private:
    void run()
    {
        while (std::shared_ptr<Batch> const batch = waitForBatch()) {
            batch->work();
        }
    }

    std::shared_ptr<Batch> waitForBatch()
    {
        std::unique_lock lock(m_mutex);
        for (;;) {
            // Batches are served in the order they came. An empty one counts as taken at once.
            while (!m_batches.empty() && m_batches.front()->isTaken()) {
                m_batches.pop_front();
            }
            if (!m_batches.empty()) {
                return m_batches.front();
            }
            // Looked at only when the queue is empty, so batches that are still queued get done
            // before the threads end.
            if (m_ending) {
                return nullptr;
            }
            m_changed.wait(lock);
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<std::shared_ptr<Batch>> m_batches;
    bool m_ending = false;
    std::vector<std::thread> m_threads;
};

// Only the first call decides on the number of threads; later arguments have no effect.
std::shared_ptr<ThreadPool> ThreadPool::instance(unsigned int threads)
{
    // Never destroyed: late destructors may still bring work.
    static auto& pool = *new auto(std::make_shared<ThreadPool>(threads));
    return pool;
}

ThreadPool::ThreadPool(unsigned int threads)
{
    // hardware_concurrency() may give 0, and wanted - 1 must not wrap around. With one thread
    // there are no workers, and execute() does everything itself.
    unsigned int const wanted = threads > 0 ? threads : std::max(std::thread::hardware_concurrency(), 1u);
    m_workers = std::make_unique<Workers>(wanted - 1); // The thread that calls execute() works, too.
}

ThreadPool::~ThreadPool() = default;

void ThreadPool::execute(std::vector<WorkUnit*> const& units)
{
    auto const batch = std::make_shared<Batch>(units, m_workers->count() + 1);
    m_workers->add(batch);
    batch->work();
    m_workers->remove(batch);
    // Comes last because it may throw: by then the batch is out of the queue and no unit is
    // running.
    batch->waitAndRethrow();
}

} // namespace QvPlatform
