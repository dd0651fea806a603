#include "events/EventManagerImplementation.h"
#include "events/QvEventDispatcher.h"

#include <benchmark/benchmark.h>
#include <boost/signals2/signal.hpp>

#include <condition_variable>
#include <mutex>
#include <thread>

using QvSim::EventData;
using QvSim::EventManagerImplementation;

namespace {

/// A second thread, as every simulation has: with a single one the system's locks and counters cost less.
std::jthread const sOtherThread([](std::stop_token const& stop) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait(lock, stop, [] { return false; });
});

/// A frame's worth of events to one listener, as the frame loop delivers them.
void sendAndDeliver(benchmark::State& state)
{
    QvSim::QvEventDispatcher::_enableExternalControl(true);
    EventManagerImplementation manager;
    auto const id = EventManagerImplementation::createInternalEventId("Benchmark: Event");
    double sum = 0;
    auto const listener = manager.registerListener(id, [&](EventData const& data) {
        double value = 0;
        data >> value;
        sum += value;
    });
    EventData data;
    data << 1.0;
    for (auto _ : state) {
        for (int i = 0; i < state.range(0); ++i) {
            manager.sendEvent(id, data);
        }
        manager.dispatchLocally();
        manager.dispatchRemotely();
    }
    benchmark::DoNotOptimize(sum);
    state.SetItemsProcessed(state.iterations() * state.range(0));
    QvSim::QvEventDispatcher::_enableExternalControl(false);
}

/// What to compare with: the same listeners called at once, without a queue, an id or other processes.
void signal(benchmark::State& state)
{
    boost::signals2::signal<void(EventData const&)> signal;
    double sum = 0;
    signal.connect([&](EventData const& data) {
        double value = 0;
        data >> value;
        sum += value;
    });
    EventData data;
    data << 1.0;
    for (auto _ : state) {
        for (int i = 0; i < state.range(0); ++i) {
            signal(EventData(data));
        }
    }
    benchmark::DoNotOptimize(sum);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(sendAndDeliver)->Arg(1)->Arg(100);
BENCHMARK(signal)->Arg(1)->Arg(100);

} // namespace
