/*
 * Times capturing the state of an application and restoring it. A helper builds a tree of one
 * content object with extensions and double inputs below it, sized by the two benchmark arguments.
 * Capturing fills a new state object from the application; restoring goes the other way and uses
 * one state again and again. Making the tree and letting go of old states are kept out of the
 * measured time.
 */
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "extensions/QvExtension.h"
#include "objects/IContent.h"
#include "objects/IObject.h"
#include "objects/QvObject.h"
#include "state/QvSimulationState.h"

#include <benchmark/benchmark.h>

#include <string>

namespace {

/// Makes its object content, with all that is below it: key frames capture only content.
struct Plant : QvSim::IObject, QvSim::IContent
{
    explicit Plant(QvSim::QvObject* proxy)
        : IObject(proxy, 0)
    {
    }
};

/// An application with so many extensions of so many fields.
Qv::QvSmartPtr<QvSim::QvApplication> makeApplication(benchmark::State const& state)
{
    Qv::LogSetLevel(Qv::eLogError);
    auto application = QvSim::QvApplication::create();
    Qv::QvSmartPtr<QvSim::QvObject> const plant(new QvSim::QvObject);
    new Plant(plant.get());
    for (std::int64_t count = 0; count < state.range(0); ++count) {
        Qv::QvSmartPtr<QvSim::QvExtension> const extension(new QvSim::QvExtension);
        for (int field = 0; field < state.range(1); ++field) {
            // The names are the numbers from 0 up, so they are distinct within an extension and
            // the same from one extension to the next.
            extension->addInput(
                Qv::QvID(std::to_string(field)), QvData::Types::kDoubleType, QvSim::QvExtension::kLastIndex);
        }
        plant->add(extension.get());
    }
    application->add(plant.get());
    return application;
}

/// What a key frame costs the simulation thread: the files are written on another one.
void capture(benchmark::State& state)
{
    auto const application = makeApplication(state);
    // Keeps the previous state alive while the next is captured, so that from the second iteration
    // on there is an older one beside it, as in a running recording.
    Qv::QvSmartPtr<QvSim::QvSimulationState> former;
    for (auto _ : state) {
        Qv::QvSmartPtr<QvSim::QvSimulationState> captured(new QvSim::QvSimulationState);
        application->fillSimulationState(captured);
        state.PauseTiming();
        // Replacing former lets go of the state before it, which is why this happens while the
        // clock is paused.
        former = captured;
        captured = nullptr;
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0) * state.range(1));
}

// Both cases have 100,000 fields, as 1000 * 100 and as 10,000 * 10, so their difference shows what
// the number of extensions costs.
BENCHMARK(capture)->Args({1000, 100})->Args({10000, 10})->Unit(benchmark::kMillisecond);

/// The first key frame after the content was loaded.
void captureFirst(benchmark::State& state)
{
    for (auto _ : state) {
        state.PauseTiming();
        // A new application in each iteration, because a second capture of the same one would no
        // longer be a first.
        auto application = makeApplication(state);
        Qv::QvSmartPtr<QvSim::QvSimulationState> captured(new QvSim::QvSimulationState);
        state.ResumeTiming();
        application->fillSimulationState(captured);
        state.PauseTiming();
        // Both are released by hand while the clock is paused; at the end of the scope their
        // destruction would be timed.
        captured = nullptr;
        application = nullptr;
        state.ResumeTiming();
    }
}

BENCHMARK(captureFirst)->Args({10000, 10})->Unit(benchmark::kMillisecond);

void restore(benchmark::State& state)
{
    auto const application = makeApplication(state);
    Qv::QvSmartPtr<QvSim::QvSimulationState> const captured(new QvSim::QvSimulationState);
    application->fillSimulationState(captured);
    for (auto _ : state) {
        captured->restore();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0) * state.range(1));
}

BENCHMARK(restore)->Args({1000, 100})->Args({10000, 10})->Unit(benchmark::kMillisecond);

} // namespace
