/*
 * Measures the extension sorter on long chains: building the whole order, sorting a selection by
 * it, and ending all connections of one field. Chain links its extensions through Connection
 * objects, which enter the sorter when they are made and leave it when they are destroyed. All
 * benchmarks share one sorter instance, so a Chain has to take its extensions out again before the
 * next one is measured.
 */
#include "Qv/QvConnectionBase.h"
#include "QvData/Field.h"
#include "QvPlatform/Log.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

// All times are given for one extension or one connection: they must not grow with the number of them.
namespace {

using QvSim::QvExtension;
using QvSim::QvExtensionSorter;

/// Moves nothing: it only stands in the graph.
class Connection : public Qv::QvConnectionBase
{
public:
    Connection(QvData::FieldBase* source, QvData::FieldBase* sink)
        : m_source(source)
        , m_sink(sink)
    {
        // Comes in the body, when both members are set and getSource() and getSink() can answer.
        _addToSorter();
    }

    // Has to happen here and not in the base class, whose destructor no longer reaches the
    // overrides of this class.
    ~Connection() override { _removeFromSorter(); }

    char const* getClassName() const override { return "Connection"; }

    QvData::FieldBase* getSource() const override { return m_source; }

    QvData::FieldBase* getSink() const override { return m_sink; }

    bool isSortable() const override { return true; }

private:
    QvData::FieldBase* m_source;
    QvData::FieldBase* m_sink;
};

/// Extensions that each feed the next one, registered in the opposite order. The fields take their connections along.
class Chain
{
public:
    explicit Chain(std::int64_t length)
    {
        Qv::LogSetLevel(Qv::eLogError);
        for (std::int64_t i = 0; i < length; ++i) {
            m_extensions.emplace_back(new QvExtension);
            QvData::Container* const inputs = m_extensions.back()->getInputContainer();
            m_inputs.push_back(std::make_unique<QvData::Field<double>>("in", 0.0, inputs));
            m_outputs.push_back(std::make_unique<QvData::Field<double>>("out", 0.0, inputs));
            // The first extension has nothing before it, so a chain of 1000 has 999 connections.
            if (i > 0) {
                new Connection(m_outputs[i - 1].get(), m_inputs[i].get());
            }
        }
        // The comparison comes before the decrement, so a length of 3 gives 2, 1, 0 and a length
        // of 0 gives nothing.
        for (std::int64_t i = length; i-- > 0;) {
            QvExtensionSorter::instance().addExtension(m_extensions[i].get());
        }
    }

    // The body runs before the members are destroyed, so the extensions are still alive when they
    // leave the sorter. After it the fields go first and the extensions last, in reverse order of
    // declaration.
    ~Chain()
    {
        for (auto const& extension : m_extensions) {
            QvExtensionSorter::instance().removeExtension(extension.get());
        }
    }

    Qv::QvArray<Qv::QvSmartPtr<QvExtension>> const& getExtensions() const { return m_extensions; }

private:
    Qv::QvArray<Qv::QvSmartPtr<QvExtension>> m_extensions;
    std::vector<std::unique_ptr<QvData::Field<double>>> m_inputs;
    std::vector<std::unique_ptr<QvData::Field<double>>> m_outputs;
};

void buildOrder(benchmark::State& state)
{
    Chain const chain(state.range(0));
    for (auto _ : state) {
        // Without the reset, build() would start with the order from the iteration before.
        QvExtensionSorter::instance().reset();
        QvExtensionSorter::instance().build();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(buildOrder)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

/// A module sorts the extensions that it manages, which may be few of all.
void sortManaged(benchmark::State& state)
{
    Chain const chain(state.range(0));
    QvExtensionSorter::instance().build();
    Qv::QvArray<Qv::QvSmartPtr<QvExtension>> managed;
    for (std::int64_t i = 0; i < state.range(1); ++i) {
        // Takes the end of the chain backwards: with 100000 and 100 these are the indices 99999
        // down to 99900. The second argument must not exceed the first.
        managed.push_back(chain.getExtensions()[state.range(0) - 1 - i]);
    }
    for (auto _ : state) {
        // Sorting works in place, so each iteration needs a copy in the unsorted order; otherwise
        // all but the first would sort what is sorted already. The copying is part of the time.
        auto extensions = managed;
        QvExtensionSorter::instance().sortExtensions(extensions);
    }
    state.SetItemsProcessed(state.iterations() * state.range(1));
}

BENCHMARK(sortManaged)->Args({10000, 10000})->Args({100000, 100})->Args({100000, 100000});

/// One field feeds many others, and all its connections end.
void destroyConnections(benchmark::State& state)
{
    Qv::LogSetLevel(Qv::eLogError);
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    QvData::Field<double> source("source", 0.0, extension->getInputContainer());
    std::vector<std::unique_ptr<QvData::Field<double>>> sinks;
    for (std::int64_t i = 0; i < state.range(0); ++i) {
        sinks.push_back(std::make_unique<QvData::Field<double>>("sink", 0.0, extension->getInputContainer()));
    }
    for (auto _ : state) {
        for (auto const& sink : sinks) {
            // Made anew in each iteration, because the call below ends them all. The time thus
            // covers both making and destroying.
            new Connection(&source, sink.get());
        }
        QvExtensionSorter::instance().destroyConnections(&source);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(destroyConnections)->Arg(100)->Arg(10000)->Unit(benchmark::kMillisecond);

} // namespace
