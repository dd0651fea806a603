/*
 * Times three operations on Qv::QvArray beside std::vector: filling with push_back, copy
 * assignment, and an insertion with an erasure at the front. Each function template takes the
 * array type and asks element() for a value that suits its value_type, so both containers run the
 * same code. QV_COMPARE registers the pair, each with 8 and with 1000 elements.
 */
#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

namespace {

struct Counted : Qv::QvRefCount
{
};

template <class T>
T element()
{
    if constexpr (std::is_same_v<T, std::string>) {
        // Longer than the buffer that common standard libraries keep inside a string, so each copy
        // allocates memory.
        return "a name that needs storage of its own";
    } else if constexpr (std::is_same_v<T, Qv::QvSmartPtr<Counted>>) {
        // One object for all calls: copies of the pointer change its reference count and allocate
        // nothing.
        static T const shared = new Counted;
        return shared;
    } else if constexpr (std::is_same_v<T, std::shared_ptr<int>>) {
        static T const shared(new int);
        return shared;
    } else {
        return T();
    }
}

template <class Array>
void append(benchmark::State& state)
{
    auto const value = element<typename Array::value_type>();
    for (auto _ : state) {
        // A new array in each pass, so that growing from empty is part of the time.
        Array array;
        for (int index = 0; index < state.range(0); ++index) {
            array.push_back(value);
        }
        benchmark::DoNotOptimize(array.data());
    }
}

template <class Array>
void copy(benchmark::State& state)
{
    Array source;
    source.resize(state.range(0), element<typename Array::value_type>());
    Array target;
    for (auto _ : state) {
        target = source;
        benchmark::DoNotOptimize(target.data());
        benchmark::ClobberMemory();
    }
}

template <class Array>
void insertAndEraseInFront(benchmark::State& state)
{
    auto const value = element<typename Array::value_type>();
    Array array;
    array.resize(state.range(0), value);
    // Room for the extra element: 1000 elements become 1001 and then 1000 again without new
    // storage, which leaves the shifting to be timed.
    array.reserve(state.range(0) + 1);
    for (auto _ : state) {
        array.insert(array.begin(), value);
        array.erase(array.begin());
        benchmark::ClobberMemory();
    }
}

#define QV_COMPARE(function, own, standard)                                                                            \
    BENCHMARK(function<Qv::QvArray<own>>)->Arg(8)->Arg(1000);                                                          \
    BENCHMARK(function<std::vector<standard>>)->Arg(8)->Arg(1000)

QV_COMPARE(append, double, double);
QV_COMPARE(append, std::string, std::string);
QV_COMPARE(append, Qv::QvSmartPtr<Counted>, std::shared_ptr<int>);
QV_COMPARE(copy, double, double);
QV_COMPARE(copy, Qv::QvSmartPtr<Counted>, std::shared_ptr<int>);
QV_COMPARE(insertAndEraseInFront, double, double);
QV_COMPARE(insertAndEraseInFront, std::string, std::string);

} // namespace
