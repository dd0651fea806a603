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

/// One call of execute(): threads take its units one by one.
class Batch
{
public:
    explicit Batch(std::vector<ThreadPool::WorkUnit*> const& units)
        : m_units(units)
        , m_count(units.size())
    {
    }

    bool isTaken() const { return m_next.load() >= m_count; }

    void work()
    {
        std::size_t done = 0;
        for (std::size_t index = m_next++; index < m_count; index = m_next++) {
            process(*m_units[index]);
            ++done;
        }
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
    void process(ThreadPool::WorkUnit& unit)
    {
        try {
            unit.process();
        } catch (...) {
            std::lock_guard const lock(m_mutex);
            if (!m_exception) {
                m_exception = std::current_exception();
            }
        }
    }

    /// Gone when all are done: a late thread looks at the count only.
    std::vector<ThreadPool::WorkUnit*> const& m_units;
    std::size_t const m_count;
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
            std::lock_guard const lock(m_mutex);
            m_ending = true;
        }
        m_changed.notify_all();
        for (std::thread& thread : m_threads) {
            thread.join();
        }
    }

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
            while (!m_batches.empty() && m_batches.front()->isTaken()) {
                m_batches.pop_front();
            }
            if (!m_batches.empty()) {
                return m_batches.front();
            }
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

std::shared_ptr<ThreadPool> ThreadPool::instance(unsigned int threads)
{
    // Never destroyed: late destructors may still bring work.
    static auto& pool = *new auto(std::make_shared<ThreadPool>(threads));
    return pool;
}

ThreadPool::ThreadPool(unsigned int threads)
{
    unsigned int const wanted = threads > 0 ? threads : std::max(std::thread::hardware_concurrency(), 1u);
    m_workers = std::make_unique<Workers>(wanted - 1); // The thread that calls execute() works, too.
}

ThreadPool::~ThreadPool() = default;

void ThreadPool::execute(std::vector<WorkUnit*> const& units)
{
    auto const batch = std::make_shared<Batch>(units);
    m_workers->add(batch);
    batch->work();
    m_workers->remove(batch);
    batch->waitAndRethrow();
}

} // namespace QvPlatform
