#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "application/QvSimulatorModule.h"

#include <benchmark/benchmark.h>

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
        new EmptyModule(node.get());
        application->insertModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(node));
    }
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

} // namespace
