/*
 * Times the work of the framework around modules and extensions that do nothing: one update of an
 * application, its making and destruction, and extensions that are added and removed at the top
 * level. makeApplication() serves all three; it inserts the modules first and then adds the
 * extensions in groups below objects.
 */
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "application/QvSimulatorModule.h"
#include "extensions/IAnimation.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

struct EmptyModule : QvSim::ISimulatorModule
{
    explicit EmptyModule(QvSim::QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
    {
    }
};

/// An application with modules that do nothing and content that nobody updates.
Qv::QvSmartPtr<QvSim::QvApplication> makeApplication(std::int64_t moduleCount, std::int64_t extensionCount)
{
    constexpr int kChildren = 100;
    Qv::LogSetLevel(Qv::eLogError);
    auto application = QvSim::QvApplication::create();
    application->getApplicationContext().getData()->m_syncMode = QvSim::eSynchronizationMode::kSyncOff;
    for (int i = 0; i < moduleCount; ++i) {
        Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(100, 100, 100));
        // The pointer is not kept here: the module is tied to its node through the proxy that its
        // constructor passes on.
        new EmptyModule(node.get());
        application->insertModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(node));
    }
    // Each round adds one object with 99 children, which count as 100 together: 1000 makes 10
    // groups, and 250 would be rounded up to 3.
    for (int i = 0; i < extensionCount; i += kChildren) {
        Qv::QvSmartPtr<QvSim::QvObject> const object(new QvSim::QvObject);
        for (int child = 1; child < kChildren; ++child) {
            object->add(Qv::QvSmartPtr<QvSim::QvExtension>(new QvSim::QvExtension).get());
        }
        application->add(object.get());
    }
    return application;
}

/// What the framework itself costs in each frame.
void frame(benchmark::State& state)
{
    auto const application = makeApplication(state.range(0), state.range(1));
    for (auto _ : state) {
        application->update();
    }
}

BENCHMARK(frame)->ArgNames({"modules", "extensions"})->Args({0, 0})->Args({20, 1000})->Args({1000, 10000});

void startAndEnd(benchmark::State& state)
{
    for (auto _ : state) {
        // The result is dropped at once, so the destruction of the application falls into the time
        // as well.
        makeApplication(state.range(0), state.range(1));
    }
}

BENCHMARK(startAndEnd)
    ->ArgNames({"modules", "extensions"})
    ->Args({0, 0})
    ->Args({20, 10000})
    ->Args({500, 0})
    ->Args({1000, 0})
    ->Unit(benchmark::kMillisecond);

// Passes the same proxy to both bases, so one extension carries both interfaces.
struct Animation : QvSim::IExtension, QvSim::IAnimation
{
    explicit Animation(QvSim::QvExtension* proxy)
        : IExtension(proxy, 0)
        , IAnimation(proxy)
    {
    }
};

/// Content that comes and goes at the top level, the first to come first. The time is given for one extension: it must
/// not grow with the number of the others.
void topLevelContent(benchmark::State& state)
{
    auto const application = makeApplication(0, 0);
    // Holds a reference to each extension, so that they outlive their removal and can be added
    // again in the next pass.
    std::vector<Qv::QvSmartPtr<QvSim::QvExtension>> extensions;
    for (std::int64_t i = 0; i < state.range(0); ++i) {
        extensions.emplace_back(new QvSim::QvExtension);
        if (state.range(1) != 0) {
            new Animation(extensions.back().get());
        }
    }
    for (auto _ : state) {
        for (auto const& extension : extensions) {
            application->add(extension.get());
        }
        // Removes all that the pass has added, so the next one starts from the same state.
        for (auto const& extension : extensions) {
            application->remove(extension.get());
        }
    }
    // One item is an extension added and removed: 5 passes with 1000 extensions make 5000 items.
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(topLevelContent)
    ->ArgNames({"extensions", "animated"})
    ->Args({1000, 0})
    ->Args({40000, 0})
    ->Args({1000, 1})
    ->Args({40000, 1})
    ->Unit(benchmark::kMillisecond);

} // namespace
