#pragma once

#include <memory>
#include <vector>

namespace QvPlatform {

/// Threads that help the caller of execute() with its list of units. Any thread may call, also from within a unit.
class ThreadPool
{
public:
    class WorkUnit
    {
    public:
        virtual ~WorkUnit() = default;
        virtual void process() = 0;
    };

    /// The pool of this process. It is made on first use with that many threads, 0 for one a processor core.
    static std::shared_ptr<ThreadPool> instance(unsigned int threads);

    explicit ThreadPool(unsigned int threads);
    ~ThreadPool();
    ThreadPool(ThreadPool const&) = delete;
    ThreadPool& operator=(ThreadPool const&) = delete;

    /// Returns when every unit's process() has run, in any order and on any of the threads. The first exception that a
    /// unit let out is thrown here, after all have run. The caller keeps the units.
    void execute(std::vector<WorkUnit*> const& units);

private:
    class Workers;
    std::unique_ptr<Workers> m_workers;
};

/// Runs a container of work units in place, in its order.
template <class Units>
void ThreadPoolExecute(ThreadPool& pool, Units& units)
{
    std::vector<ThreadPool::WorkUnit*> pointers;
    pointers.reserve(units.size());
    for (ThreadPool::WorkUnit& unit : units) {
        pointers.push_back(&unit);
    }
    if (!pointers.empty()) {
        pool.execute(pointers);
    }
}

} // namespace QvPlatform
