/*
 * Tests a pool that runs lists of work units, where the call returns only when the whole list is
 * done. It covers several callers at once, units that submit lists themselves, exceptions and an
 * empty list.
 */
#include "QvPlatform/ThreadPool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <list>
#include <stdexcept>
#include <thread>

namespace {

struct Unit : QvPlatform::ThreadPool::WorkUnit
{
    explicit Unit(std::function<void()> work)
        : work(std::move(work))
    {
    }

    void process() override { work(); }

    std::function<void()> work;
};

} // namespace

TEST(ThreadPool, RunsEachUnitOnceForSeveralCallersAndForUnitsThatBringMore)
{
    QvPlatform::ThreadPool pool(4);
    std::atomic<int> runs = 0;
    auto const runFifty = [&] {
        // A list constructs each unit in place and never moves it.
        std::list<Unit> inner;
        for (int index = 0; index < 50; ++index) {
            inner.emplace_back([&] { ++runs; });
        }
        QvPlatform::ThreadPoolExecute(pool, inner);
    };
    auto const runNested = [&] {
        std::list<Unit> outer;
        for (int index = 0; index < 20; ++index) {
            outer.emplace_back(runFifty);
        }
        QvPlatform::ThreadPoolExecute(pool, outer);
    };
    // Two callers share four threads, and each of the 20 outer units waits for 50 inner ones. If
    // waiting threads did no work, the outer units could occupy them all and nothing would go on.
    std::thread other(runNested);
    runNested();
    other.join();
    EXPECT_EQ(runs, 2 * 20 * 50);
}

TEST(ThreadPool, ThrowsAUnitsExceptionAfterAllHaveRun)
{
    // Asking again with the same argument gives the same pool.
    auto const pool = QvPlatform::ThreadPool::instance(0);
    EXPECT_EQ(pool, QvPlatform::ThreadPool::instance(0));
    std::atomic<int> runs = 0;
    std::list<Unit> units;
    for (int index = 0; index < 100; ++index) {
        units.emplace_back([&runs, index] {
            ++runs;
            if (index == 10) {
                throw std::runtime_error("unit 10");
            }
        });
    }
    // Unit 10 counts itself before it throws, and the other 99 must still run. The exception may
    // reach the caller only after that, because the units belong to the caller and go when it
    // unwinds.
    EXPECT_THROW(QvPlatform::ThreadPoolExecute(*pool, units), std::runtime_error);
    EXPECT_EQ(runs, 100);

    // With nothing to wait for, the call must return at once.
    std::list<Unit> none;
    QvPlatform::ThreadPoolExecute(*pool, none);
}
