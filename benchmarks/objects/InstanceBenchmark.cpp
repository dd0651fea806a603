/*
 * Measures how long it takes to make an instance of a definition and to synchronize it afterwards,
 * for definitions of growing size. makeDefinition fills an object with small named children from
 * makeChild, and the benchmarks either instantiate it repeatedly or keep one instance and call
 * sync on it. Each benchmark reports its size through SetComplexityN, from which the library fits
 * a growth curve over all sizes.
 */
#include "QvData/FieldBase.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "extensions/QvSmartInterface.h"
#include "objects/QvObject.h"

#include <benchmark/benchmark.h>

#include <string>

/// Bringing an instance up to date with its definition: the work grows with the number of children.

using QvSim::QvExtension;
using QvSim::QvObject;

namespace {

// The index goes into the name, so 7 gives "child7" and children of one definition stay distinct
// as long as no index is used twice.
Qv::QvSmartPtr<QvExtension> makeChild(std::size_t index)
{
    Qv::QvSmartPtr<QvExtension> child(new QvExtension);
    child->setName(("child" + std::to_string(index)).c_str());
    for (char const* const name : {"speed", "flow", "pressure", "temperature"}) {
        child->addInput(name, QvData::Types::kDoubleType, QvExtension::kLastIndex);
    }
    return child;
}

Qv::QvSmartPtr<QvObject> makeDefinition(std::size_t count)
{
    Qv::QvSmartPtr<QvObject> definition(new QvObject);
    for (std::size_t i = 0; i < count; ++i) {
        definition->add(makeChild(i));
    }
    return definition;
}

void instantiate(benchmark::State& state)
{
    auto const definition = makeDefinition(static_cast<std::size_t>(state.range(0)));
    for (auto _ : state) {
        // The instance leaves scope at the end of each iteration, so its destruction is timed
        // together with its creation.
        auto const instance = definition->instantiate();
        benchmark::DoNotOptimize(instance.get());
    }
    state.SetComplexityN(state.range(0));
}

/// Nothing has changed since the last time.
void synchronize(benchmark::State& state)
{
    auto const definition = makeDefinition(static_cast<std::size_t>(state.range(0)));
    auto const instance = definition->instantiate();
    for (auto _ : state) {
        instance->sync();
    }
    state.SetComplexityN(state.range(0));
}

/// The application hears that the instance leaves and comes back.
void synchronizeInApplication(benchmark::State& state)
{
    Qv::LogSetLevel(Qv::eLogError);
    auto const application = QvSim::QvApplication::create();
    auto const definition = makeDefinition(static_cast<std::size_t>(state.range(0)));
    auto const instance = definition->instantiate();
    // This is the one difference from synchronize, so comparing the two results shows what the
    // application adds to a sync.
    application->add(instance.get());
    for (auto _ : state) {
        instance->sync();
    }
    state.SetComplexityN(state.range(0));
}

/// Every second child of the definition has been replaced.
void synchronizeReplacedChildren(benchmark::State& state)
{
    auto const definition = makeDefinition(static_cast<std::size_t>(state.range(0)));
    auto const instance = definition->instantiate();
    // Continues the numbering after the initial children: with 256 of them, child0 to child255
    // exist and the first replacement is child256. No name comes back, so a replacement cannot be
    // taken for a removed child by its name.
    std::size_t next = definition->getExtensionCount();
    for (auto _ : state) {
        state.PauseTiming();
        // Runs from the back so that a removal does not shift the indices still to be visited.
        // With 256 children i goes from 127 to 0 and the indices 254, 252 and so on down to 0 are
        // removed, which leaves 128.
        for (std::size_t i = definition->getExtensionCount() / 2; i-- > 0;) {
            definition->remove(definition->getExtension(2 * i));
        }
        while (definition->getExtensionCount() < static_cast<std::size_t>(state.range(0))) {
            definition->add(makeChild(next++));
        }
        // Editing the definition stays outside the measurement; just the sync that has to catch up
        // with it is timed.
        state.ResumeTiming();
        instance->sync();
    }
    state.SetComplexityN(state.range(0));
}

// The sizes are 256, 1024, 4096 and 16384, four points for the fitted curve.
BENCHMARK(instantiate)->RangeMultiplier(4)->Range(256, 16384)->Unit(benchmark::kMillisecond)->Complexity();
BENCHMARK(synchronize)->RangeMultiplier(4)->Range(256, 16384)->Unit(benchmark::kMillisecond)->Complexity();
BENCHMARK(synchronizeInApplication)->RangeMultiplier(4)->Range(256, 16384)->Unit(benchmark::kMillisecond)->Complexity();
BENCHMARK(synchronizeReplacedChildren)
    ->RangeMultiplier(4)
    ->Range(256, 16384)
    ->Unit(benchmark::kMillisecond)
    ->Complexity();

} // namespace
