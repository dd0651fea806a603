/*
 * Times setting a field with no observer, with one of its own and with one at the root of its
 * tree; telling 1 or 10 observers through a field and through a boost::signals2 signal; and
 * finding a child by its ID. The observers change a local variable that is handed to
 * DoNotOptimize() after the loop, so the compiler cannot drop their work.
 */
#include "QvData/Container.h"
#include "QvData/Field.h"

#include <benchmark/benchmark.h>
#include <boost/signals2/signal.hpp>

#include <memory>
#include <string>
#include <vector>

/// What every frame does to fields: setting, telling observers, finding children.

using QvData::Container;
using QvData::Field;
using QvData::FieldBase;

namespace {

/// A field as deep in its tree as an extension's input.
struct Tree
{
    // The order of the members matters: each takes the address of the one above as its parent, so
    // parents are constructed first and destroyed last.
    Container root{"root", nullptr};
    Container inputs{"Inputs", &root};
    Field<double> speed{"Speed", &inputs};
};

void setUnwatched(benchmark::State& state)
{
    Tree tree;
    double value = 0;
    for (auto _ : state) {
        // Counts 1, 2, 3 and so on, so no assignment repeats the value that the field has.
        tree.speed = ++value;
    }
}

void setWithOneObserver(benchmark::State& state)
{
    Tree tree;
    double sum = 0;
    tree.speed.addObserver([&](double value) { sum += value; });
    double value = 0;
    for (auto _ : state) {
        tree.speed = ++value;
    }
    benchmark::DoNotOptimize(sum);
}

void setWithObservedParent(benchmark::State& state)
{
    Tree tree;
    std::size_t heard = 0;
    tree.root.addObserver([&](FieldBase const&) { ++heard; });
    double value = 0;
    for (auto _ : state) {
        tree.speed = ++value;
    }
    benchmark::DoNotOptimize(heard);
}

void notifyDelegate(benchmark::State& state)
{
    Field<int> const field("field", nullptr);
    std::size_t heard = 0;
    for (std::int64_t i = 0; i < state.range(0); ++i) {
        field.addObserver([&](FieldBase const&) { ++heard; });
    }
    for (auto _ : state) {
        // The field is const and keeps its value, so this times the telling alone, as the call of
        // the signal does in notifyBoostSignal().
        field.refreshObservers();
    }
    benchmark::DoNotOptimize(heard);
}

void notifyBoostSignal(benchmark::State& state)
{
    Field<int> const field("field", nullptr);
    boost::signals2::signal<void(FieldBase const&)> signal;
    std::size_t heard = 0;
    for (std::int64_t i = 0; i < state.range(0); ++i) {
        signal.connect([&](FieldBase const&) { ++heard; });
    }
    for (auto _ : state) {
        signal(field);
    }
    benchmark::DoNotOptimize(heard);
}

void findChildById(benchmark::State& state)
{
    Container container("container", nullptr);
    // Declared after the container and so destroyed before it, while the parent of the children
    // still exists.
    std::vector<std::unique_ptr<Field<int>>> children;
    for (std::int64_t i = 0; i < state.range(0); ++i) {
        children.push_back(std::make_unique<Field<int>>(std::to_string(i).c_str(), &container));
    }
    // The child added last would be the longest way for a search from the front. Its ID is fetched
    // ahead of the loop, outside the time.
    Qv::QvID const last = children.back()->getID();
    for (auto _ : state) {
        benchmark::DoNotOptimize(&container[last]);
    }
}

BENCHMARK(setUnwatched);
BENCHMARK(setWithOneObserver);
BENCHMARK(setWithObservedParent);
BENCHMARK(notifyDelegate)->Arg(1)->Arg(10);
BENCHMARK(notifyBoostSignal)->Arg(1)->Arg(10);
BENCHMARK(findChildById)->Arg(10)->Arg(100);

} // namespace
