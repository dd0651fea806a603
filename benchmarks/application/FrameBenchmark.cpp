#include "Qv/QvConnection.h"
#include "QvData/Field.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "application/QvSimulatorModule.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

namespace {

struct EmptyModule : QvSim::ISimulatorModule
{
    explicit EmptyModule(QvSim::QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
    {
    }
};

/// What the framework itself costs in each frame, by the number of modules.
void frame(benchmark::State& state)
{
    Qv::LogSetLevel(Qv::eLogError);
    auto const application = QvSim::QvApplication::create();
    application->getApplicationContext().getData()->m_syncMode = QvSim::eSynchronizationMode::kSyncOff;
    for (int i = 0; i < state.range(0); ++i) {
        Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(100, 100, 100));
        new EmptyModule(node.get());
        application->insertModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(node));
    }
    for (auto _ : state) {
        application->update();
    }
}

BENCHMARK(frame)->Arg(0)->Arg(20);

/// A value that passes through a chain of connected extensions.
void connectionChain(benchmark::State& state)
{
    std::vector<Qv::QvSmartPtr<QvSim::QvExtension>> extensions;
    std::vector<std::unique_ptr<QvData::Field<double>>> fields;
    std::vector<std::unique_ptr<Qv::QvConnection>> connections;
    for (int i = 0; i <= state.range(0); ++i) {
        extensions.emplace_back(new QvSim::QvExtension);
        fields.push_back(std::make_unique<QvData::Field<double>>("value", 0.0, extensions.back()->getInputContainer()));
        if (i > 0) {
            connections.push_back(std::make_unique<Qv::QvConnection>(fields[i - 1].get(), fields[i].get(), false));
        }
    }
    double value = 0;
    for (auto _ : state) {
        *fields.front() = ++value;
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
    connections.clear();
}

BENCHMARK(connectionChain)->Arg(10);

} // namespace
