/*
 * Times making, copying, assigning and locking of QvSmartPtr and QvWeakPtr beside std::shared_ptr
 * and std::weak_ptr. Own and Standard offer the same names Strong, Weak and make(), so each
 * function template runs unchanged for either family. Copying and locking also run on up to four
 * threads, which share one object and so contend for its reference count.
 */
#include "Qv/QvSmartPtr.h"
#include "Qv/QvWeakPtr.h"

#include <benchmark/benchmark.h>
#include <memory>
#include <vector>

namespace {

struct Counted : Qv::QvRefCount
{
    int value = 1;
};

// Holds no count of its own: std::shared_ptr keeps that in a control block.
struct Plain
{
    virtual ~Plain() = default;

    int value = 1;
};

/// The pointers of this library and those of the standard library under one name each.
struct Own
{
    using Strong = Qv::QvSmartPtr<Counted>;
    using Weak = Qv::QvWeakPtr<Counted>;

    static Strong make() { return new Counted; }
};

struct Standard
{
    using Strong = std::shared_ptr<Plain>;
    using Weak = std::weak_ptr<Plain>;

    // With new instead of std::make_shared, the object and its control block are two allocations.
    static Strong make() { return Strong(new Plain); }
};

template <class Pointers>
void makeAndDrop(benchmark::State& state)
{
    for (auto _ : state) {
        benchmark::DoNotOptimize(Pointers::make());
    }
}

template <class Pointers>
void copyStrong(benchmark::State& state)
{
    // Static, so it is made once and all threads copy the same pointer.
    static typename Pointers::Strong const shared = Pointers::make();
    for (auto _ : state) {
        typename Pointers::Strong copy(shared);
        benchmark::DoNotOptimize(copy);
    }
}

template <class Pointers>
void assignStrong(benchmark::State& state)
{
    typename Pointers::Strong const first = Pointers::make();
    typename Pointers::Strong const second = Pointers::make();
    typename Pointers::Strong target;
    for (auto _ : state) {
        // Two targets in turn, so each assignment takes one object and releases another. Neither
        // is destroyed, as first and second hold them.
        target = first;
        benchmark::DoNotOptimize(target);
        target = second;
        benchmark::DoNotOptimize(target);
    }
}

template <class Pointers>
void lockWeak(benchmark::State& state)
{
    static typename Pointers::Strong const shared = Pointers::make();
    typename Pointers::Weak const weak(shared);
    for (auto _ : state) {
        typename Pointers::Strong const locked = weak.lock();
        // The strong pointer above keeps the object alive, so locked can be dereferenced without a
        // check.
        benchmark::DoNotOptimize(locked->value);
    }
}

template <class Pointers>
void makeWeak(benchmark::State& state)
{
    typename Pointers::Strong const shared = Pointers::make();
    for (auto _ : state) {
        typename Pointers::Weak weak(shared);
        benchmark::DoNotOptimize(weak);
    }
}

BENCHMARK(copyStrong<Own>)->ThreadRange(1, 4);
BENCHMARK(copyStrong<Standard>)->ThreadRange(1, 4);
BENCHMARK(assignStrong<Own>);
BENCHMARK(assignStrong<Standard>);
BENCHMARK(lockWeak<Own>)->ThreadRange(1, 4);
BENCHMARK(lockWeak<Standard>)->ThreadRange(1, 4);
BENCHMARK(makeWeak<Own>);
BENCHMARK(makeWeak<Standard>);
BENCHMARK(makeAndDrop<Own>);
BENCHMARK(makeAndDrop<Standard>);

} // namespace
