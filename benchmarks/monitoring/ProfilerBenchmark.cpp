/*
 * Times profiling scopes in two situations: with no collector added by this code, and with one
 * whose callback does nothing, so that what remains is the cost of the profiler itself. Both use
 * one section, registered during static initialization, before a benchmark can run.
 */
#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"
#include "monitoring/IProfilingDataCollector.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/QvProfilerImpl.h"
#include "monitoring/QvScopedProfilingSection.h"

#include <benchmark/benchmark.h>

namespace {

using namespace QvSim;

QvProfilingSectionInfo const* const sInfo = QvProfiler::registerSection("Benchmark", "Engine", "");

class Collector : public IExtension, public IProfilingDataCollector
{
public:
    explicit Collector(QvExtension* extension)
        : IExtension(extension, 0)
        , IProfilingDataCollector(extension)
    {
    }

    void collectProfilingData(std::uint64_t, Qv::QvArray<QvProfilingSection*> const&) override {}
};

/// A module hook's scope while nobody measures.
void idleScope(benchmark::State& state)
{
    for (auto _ : state) {
        QvScopedProfilingSection const section(sInfo);
    }
}

BENCHMARK(idleScope);

/// A measured frame of a thousand scopes, with its hand-over.
void measuredFrame(benchmark::State& state)
{
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    new Collector(extension.get());
    auto& profiler = QvProfilerImpl::instance();
    profiler.add(extension.get());
    for (auto _ : state) {
        // Comes before the scopes of each frame, so that they run under the settings that include
        // the added collector.
        profiler.updateProfilingSettings();
        {
            QvScopedProfilingSection const frame(sInfo);
            // 999 inner scopes and the one around them make the 1000 items counted below.
            for (int count = 0; count < 999; ++count) {
                QvScopedProfilingSection const section(sInfo);
            }
        }
        profiler.notifyDataCollected();
    }
    state.SetItemsProcessed(state.iterations() * 1000);
    // Takes the collector out and updates the settings once more, so that benchmarks run later
    // don't find it still there.
    profiler.remove(extension.get());
    profiler.updateProfilingSettings();
}

BENCHMARK(measuredFrame);

} // namespace
