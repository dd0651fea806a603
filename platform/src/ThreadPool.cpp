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
        : mUnits(units)
        , mCount(units.size())
    {
    }

    bool isTaken() const { return mNext.load() >= mCount; }

    void work()
    {
        std::size_t done = 0;
        for (std::size_t index = mNext++; index < mCount; index = mNext++) {
            process(*mUnits[index]);
            ++done;
        }
        std::lock_guard const lock(mMutex);
        mDone += done;
        if (mDone == mCount) {
            mFinished.notify_one();
        }
    }

    void waitAndRethrow()
    {
        std::unique_lock lock(mMutex);
        mFinished.wait(lock, [this] { return mDone == mCount; });
        if (mException) {
            std::rethrow_exception(std::exchange(mException, nullptr));
        }
    }

private:
    void process(ThreadPool::WorkUnit& unit)
    {
        try {
            unit.process();
        } catch (...) {
            std::lock_guard const lock(mMutex);
            if (!mException) {
                mException = std::current_exception();
            }
        }
    }

    std::vector<ThreadPool::WorkUnit*> const& mUnits; ///< gone when all are done: a late thread looks at the count only
    std::size_t const mCount;
    std::atomic<std::size_t> mNext = 0;
    std::mutex mMutex;
    std::condition_variable mFinished;
    std::size_t mDone = 0;
    std::exception_ptr mException;
};

} // namespace

class ThreadPool::Workers
{
public:
    explicit Workers(unsigned int count)
    {
        for (unsigned int index = 0; index < count; ++index) {
            mThreads.emplace_back([this] { run(); });
        }
    }

    ~Workers()
    {
        {
            std::lock_guard const lock(mMutex);
            mEnding = true;
        }
        mChanged.notify_all();
        for (std::thread& thread : mThreads) {
            thread.join();
        }
    }

    void add(std::shared_ptr<Batch> const& batch)
    {
        {
            std::lock_guard const lock(mMutex);
            mBatches.push_back(batch);
        }
        mChanged.notify_all();
    }

    void remove(std::shared_ptr<Batch> const& batch)
    {
        std::lock_guard const lock(mMutex);
        std::erase(mBatches, batch);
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
        std::unique_lock lock(mMutex);
        for (;;) {
            while (!mBatches.empty() && mBatches.front()->isTaken()) {
                mBatches.pop_front();
            }
            if (!mBatches.empty()) {
                return mBatches.front();
            }
            if (mEnding) {
                return nullptr;
            }
            mChanged.wait(lock);
        }
    }

    std::mutex mMutex;
    std::condition_variable mChanged;
    std::deque<std::shared_ptr<Batch>> mBatches;
    bool mEnding = false;
    std::vector<std::thread> mThreads;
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
    mWorkers = std::make_unique<Workers>(wanted - 1); // The thread that calls execute() works, too.
}

ThreadPool::~ThreadPool() = default;

void ThreadPool::execute(std::vector<WorkUnit*> const& units)
{
    auto const batch = std::make_shared<Batch>(units);
    mWorkers->add(batch);
    batch->work();
    mWorkers->remove(batch);
    batch->waitAndRethrow();
}

} // namespace QvPlatform
