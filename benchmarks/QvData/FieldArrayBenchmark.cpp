/*
 * Times FieldArray, Vector and ContainerDiff with 100 and with 10000 elements: growing, shrinking,
 * cloning, copying values and comparing. Each benchmark works on state.range(0) elements per pass
 * and then calls perElement(), which adds the time for one element as a counter. What is built
 * ahead of a loop stays out of the time, while arrays made inside it count with their destruction.
 */
#include "QvData/ContainerDiff.h"
#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "QvData/Vector.h"

#include <benchmark/benchmark.h>

#include <memory>

/// Lists of up to ten thousand fields: the time per element must not grow with their number.

using namespace QvData;

namespace {

using Array = FieldArray<Field<double>>;

void perElement(benchmark::State& state)
{
    // Elements times passes by seconds, then inverted: 100 elements in 1000 passes that take 0.01
    // s together give 10,000,000 per second, shown as 0.0000001 s.
    state.counters["perElement"] = benchmark::Counter(static_cast<double>(state.range(0)),
        benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void growAndShrinkAtOnce(benchmark::State& state)
{
    Array array("array", nullptr);
    for (auto _ : state) {
        array.resize(state.range(0));
        array.resize(0);
    }
    perElement(state);
}

void addOneByOne(benchmark::State& state)
{
    for (auto _ : state) {
        Array array("array", nullptr);
        for (std::int64_t i = 0; i < state.range(0); ++i) {
            array.add() = 1.0;
        }
    }
    perElement(state);
}

void giveOneByOne(benchmark::State& state)
{
    for (auto _ : state) {
        Array array("array", nullptr);
        for (std::int64_t i = 0; i < state.range(0); ++i) {
            // The index runs up from 0, so each field is given for the place behind the earlier
            // ones.
            array.give(new Field<double>("given", nullptr), i);
        }
    }
    perElement(state);
}

void cloneArray(benchmark::State& state)
{
    Array array("array", nullptr);
    array.resize(state.range(0));
    for (auto _ : state) {
        std::unique_ptr<FieldBase> const copy(array.clone(nullptr));
    }
    perElement(state);
}

void cloneArrayOfCopies(benchmark::State& state)
{
    Array array("array", nullptr);
    // Set before resize(), so that the prototype is there when the elements are made.
    array.setPrototype(std::make_unique<Field<double>>("prototype", 1.0, nullptr));
    array.resize(state.range(0));
    for (auto _ : state) {
        std::unique_ptr<FieldBase> const copy(array.clone(nullptr));
    }
    perElement(state);
}

void copyValues(benchmark::State& state)
{
    Array source("source", nullptr);
    Array target("target", nullptr);
    source.resize(state.range(0));
    double value = 0;
    for (auto _ : state) {
        // A new value in each pass keeps the source different from the target. From the second
        // pass on, that is one changed element among 100 or 10000.
        source[0] = ++value;
        target.copyValue(source);
    }
    perElement(state);
}

/// The fields of a large extension, and what differs from a saved copy of them.
void cloneAndDiffContainer(benchmark::State& state)
{
    Container fields("fields", nullptr);
    for (std::int64_t i = 0; i < state.range(0); ++i) {
        fields.addField(std::to_string(i), Types::kDoubleType);
    }
    ContainerDiff diff("diff", nullptr);
    for (auto _ : state) {
        std::unique_ptr<FieldBase> const copy(fields.clone(nullptr));
        // The cast relies on the clone of a Container being a Container, as clone() is held here
        // by its base type.
        diff.diff(fields, static_cast<Container&>(*copy));
    }
    perElement(state);
}

BENCHMARK(growAndShrinkAtOnce)->Arg(100)->Arg(10000);
BENCHMARK(addOneByOne)->Arg(100)->Arg(10000);
BENCHMARK(giveOneByOne)->Arg(100)->Arg(10000);
BENCHMARK(cloneArray)->Arg(100)->Arg(10000);
BENCHMARK(cloneArrayOfCopies)->Arg(100)->Arg(10000);
BENCHMARK(copyValues)->Arg(100)->Arg(10000);
BENCHMARK(cloneAndDiffContainer)->Arg(100)->Arg(10000);

/// One element of a large vector after the other, as a sensor writes them between two transfers.
void setVectorElements(benchmark::State& state)
{
    Vector<double> vector("vector", nullptr);
    vector.resize(state.range(0));
    double value = 0;
    for (auto _ : state) {
        // Without this, changes would pile up from one pass to the next.
        vector.clearChanges();
        // A value not used before, so each setValue() below is a real change.
        ++value;
        // Writes every second element, so the changed places are never neighbours: of 100
        // elements, the 50 at 0, 2 and so on up to 98.
        for (std::int64_t i = 0; i < state.range(0); i += 2) {
            vector.setValue(i, value);
        }
    }
    perElement(state);
}

BENCHMARK(setVectorElements)->Arg(100)->Arg(10000);

} // namespace
