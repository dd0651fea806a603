/*
 * Times a field change that has no connection, one that a QvConnection passes to a sink, one
 * inside a connected container, and changes in a whole graph; further benchmarks make and end
 * connections. Ends supplies two extensions, whose output and input containers are the parents of
 * the fields. Graph joins extensions in layers: graphTransfer() sets the outputs of a finished
 * one, and graphLife() times its building, sorting and destruction.
 */
#include "Qv/QvConnection.h"
#include "QvData/Container.h"
#include "QvData/Field.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <string>
#include <vector>

using Qv::QvConnection;
using QvData::Field;
using QvSim::QvExtension;

namespace {

// Declared first in each benchmark that uses it, so the extensions are destroyed after the fields
// that have their containers as parents.
struct Ends
{
    Qv::QvSmartPtr<QvExtension> from{new QvExtension};
    Qv::QvSmartPtr<QvExtension> to{new QvExtension};
};

/// A change of a field without connections, for comparison.
void setField(benchmark::State& state)
{
    Ends const ends;
    Field<double> source("value", 0.0, ends.from->getOutputContainer());
    double value = 0;
    for (auto _ : state) {
        source = ++value;
    }
}

template <class Sink>
void transfer(benchmark::State& state)
{
    Ends const ends;
    Field<double> source("value", 0.0, ends.from->getOutputContainer());
    // With int as Sink, each transfer has to convert the double as well.
    Field<Sink> sink("value", Sink(), ends.to->getInputContainer());
    // Holds on to both fields by address, so it is declared after them and ends before them.
    QvConnection const connection(&source, &sink, false);
    double value = 0;
    for (auto _ : state) {
        source = ++value;
    }
}

/// Changes one of the twenty fields of a container that is connected as a whole.
void transferInContainer(benchmark::State& state)
{
    Ends const ends;
    QvData::Container source("values", ends.from->getOutputContainer());
    QvData::Container sink("values", ends.to->getInputContainer());
    std::vector<std::unique_ptr<Field<double>>> fields;
    for (int i = 0; i < 20; ++i) {
        std::string const name = "value " + std::to_string(i);
        // Source and sink get fields of the same names. They alternate in the vector, source at
        // even places and sink at odd ones, so fields[10], which the loop changes, is "value 5" of
        // the source.
        fields.push_back(std::make_unique<Field<double>>(name, 0.0, &source));
        fields.push_back(std::make_unique<Field<double>>(name, 0.0, &sink));
    }
    QvConnection const connection(&source, &sink, false);
    double value = 0;
    for (auto _ : state) {
        *fields[10] = ++value;
    }
}

/// Extensions in layers of ten, each output connected to the inputs of the layer behind it.
class Graph
{
public:
    explicit Graph(std::size_t connections)
    {
        constexpr std::size_t kWidth = 10;
        // Two neighbouring layers have 10 * 10 connections: 1000 connections need 1000 / 100 + 1 =
        // 11 layers, or 110 extensions. Other numbers are rounded down to full hundreds, so 250
        // gives 3 layers with 200 connections.
        std::size_t const layers = connections / (kWidth * kWidth) + 1;
        for (std::size_t i = 0; i < layers * kWidth; ++i) {
            extensions.emplace_back(new QvExtension);
            auto* const inputs = extensions.back()->getInputContainer();
            for (std::size_t input = 0; input < kWidth; ++input) {
                // Input n of extension e ends up at fields[e * 10 + n], which the search for the
                // sink below relies on.
                fields.push_back(std::make_unique<Field<double>>("input " + std::to_string(input), 0.0, inputs));
            }
            outputs.push_back(std::make_unique<Field<double>>("output", 0.0, extensions.back()->getOutputContainer()));
        }
        for (std::size_t source = 0; source < (layers - 1) * kWidth; ++source) {
            // The integer division finds the layer: source 23 gives 23 / 10 * 10 + 10 = 30, the
            // first extension of the next one. With i = 4, the sink is fields[34 * 10 + 3], input
            // 3 of extension 34. Each input thus gets exactly one connection.
            std::size_t const nextLayer = source / kWidth * kWidth + kWidth;
            for (std::size_t i = 0; i < kWidth; ++i) {
                Field<double>& sink = *fields[(nextLayer + i) * kWidth + source % kWidth];
                connectionsMade.push_back(std::make_unique<QvConnection>(outputs[source].get(), &sink, false));
            }
        }
    }

    // Members are destroyed from the last to the first: connections before the fields they join,
    // and fields before the extensions that hold their parents.
    std::vector<Qv::QvSmartPtr<QvExtension>> extensions;
    std::vector<std::unique_ptr<Field<double>>> fields;
    std::vector<std::unique_ptr<Field<double>>> outputs;
    std::vector<std::unique_ptr<QvConnection>> connectionsMade;
};

/// Every extension sets its output, as in a frame.
void graphTransfer(benchmark::State& state)
{
    Graph const graph(static_cast<std::size_t>(state.range(0)));
    double value = 0;
    for (auto _ : state) {
        ++value;
        // Includes the ten outputs of the last layer, which have no connection.
        for (auto const& output : graph.outputs) {
            *output = value;
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

/// Extensions and connections that are made, put in order and destroyed, with their fields.
void graphLife(benchmark::State& state)
{
    for (auto _ : state) {
        Graph graph(static_cast<std::size_t>(state.range(0)));
        // Runs while the graph is alive; the graph is destroyed at the end of the pass, within the
        // time.
        QvSim::QvExtensionSorter::instance().build();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

/// Many connections of one output, made and ended in the same order.
void fanOut(benchmark::State& state)
{
    Ends const ends;
    Field<double> source("value", 0.0, ends.from->getOutputContainer());
    std::vector<std::unique_ptr<Field<double>>> sinks;
    for (std::int64_t i = 0; i < state.range(0); ++i) {
        // All sinks have the same name and parent. The connections take their addresses, so they
        // are still told apart.
        sinks.push_back(std::make_unique<Field<double>>("value", 0.0, ends.to->getInputContainer()));
    }
    for (auto _ : state) {
        std::vector<std::unique_ptr<QvConnection>> connections;
        for (auto const& sink : sinks) {
            connections.push_back(std::make_unique<QvConnection>(&source, sink.get(), false));
        }
        // Ends them explicitly from the first to the last, because the standard does not fix the
        // order in which a vector destroys its elements.
        for (auto& connection : connections) {
            connection = nullptr;
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(setField);
BENCHMARK(transfer<double>);
BENCHMARK(transfer<int>);
BENCHMARK(transferInContainer);
BENCHMARK(graphTransfer)->Arg(10000);
BENCHMARK(fanOut)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(graphLife)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

} // namespace
