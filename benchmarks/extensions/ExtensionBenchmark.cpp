/*
 * Times the making and destroying of an extension beside up to 100,000 living ones, the changing
 * of its name, and the setting of an output with and without a connection to an input. Whatever a
 * benchmark needs besides is built before its loop and stays out of the time.
 */
#include "Qv/QvConnection.h"
#include "QvData/Field.h"
#include "extensions/QvExtension.h"

#include <benchmark/benchmark.h>

#include <vector>

/// What an extension costs: its life, which no number of others may lengthen, and the values that pass through it.

namespace {

using Extension = Qv::QvSmartPtr<QvSim::QvExtension>;

std::vector<Extension> makeExtensions(std::int64_t count)
{
    std::vector<Extension> extensions;
    for (std::int64_t i = 0; i < count; ++i) {
        extensions.emplace_back(new QvSim::QvExtension);
    }
    return extensions;
}

void makeAndDestroy(benchmark::State& state)
{
    // Nothing uses these, but they have to live through the loop: their number is all that differs
    // between the runs.
    auto const others = makeExtensions(state.range(0));
    for (auto _ : state) {
        Extension const extension(new QvSim::QvExtension);
        benchmark::DoNotOptimize(extension.get());
    }
}

void rename(benchmark::State& state)
{
    Extension const extension(new QvSim::QvExtension);
    for (auto _ : state) {
        // Two names in turn, so that neither call sets the name already there. One iteration is
        // therefore two renames.
        extension->setName("Front left wheel");
        extension->setName("Front right wheel");
    }
}

/// A field without connections, for comparison with setConnectedField().
void setField(benchmark::State& state)
{
    Extension const extension(new QvSim::QvExtension);
    QvData::Field<double> output("speed", extension->getOutputContainer());
    double value = 0;
    for (auto _ : state) {
        output = ++value;
    }
}

void setConnectedField(benchmark::State& state)
{
    Extension const source(new QvSim::QvExtension);
    Extension const sink(new QvSim::QvExtension);
    QvData::Field<double> output("speed", source->getOutputContainer());
    QvData::Field<double> input("speed", sink->getInputContainer());
    // Declared after both fields, so that it is destroyed before them.
    Qv::QvConnection const connection(&output, &input, false);
    double value = 0;
    for (auto _ : state) {
        output = ++value;
    }
    // After n iterations both values must be n.
    if (input.getValue() != value) {
        state.SkipWithError("the connection transfers nothing");
    }
}

BENCHMARK(makeAndDestroy)->Arg(0)->Arg(1000)->Arg(100000);
BENCHMARK(rename);
BENCHMARK(setField);
BENCHMARK(setConnectedField);

} // namespace
