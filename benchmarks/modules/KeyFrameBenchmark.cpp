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

constexpr int kFields = 100;

/// What holds it is content, which the application captures.
struct Plant : QvSim::IObject, QvSim::IContent
{
    explicit Plant(QvSim::QvObject* proxy)
        : IObject(proxy, 0)
    {
    }
};

/// An application whose content has that many fields.
Qv::QvSmartPtr<QvSim::QvApplication> makeApplication(std::int64_t fieldCount)
{
    Qv::LogSetLevel(Qv::eLogError);
    auto application = QvSim::QvApplication::create();
    Qv::QvSmartPtr<QvSim::QvObject> const plant(new QvSim::QvObject);
    new Plant(plant.get());
    for (std::int64_t count = 0; count < fieldCount; count += kFields) {
        Qv::QvSmartPtr<QvSim::QvExtension> const extension(new QvSim::QvExtension);
        for (int field = 0; field < kFields; ++field) {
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
    auto const application = makeApplication(state.range(0));
    for (auto _ : state) {
        Qv::QvSmartPtr<QvSim::QvSimulationState> const captured(new QvSim::QvSimulationState);
        application->fillSimulationState(captured);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(capture)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

void restore(benchmark::State& state)
{
    auto const application = makeApplication(state.range(0));
    Qv::QvSmartPtr<QvSim::QvSimulationState> const captured(new QvSim::QvSimulationState);
    application->fillSimulationState(captured);
    for (auto _ : state) {
        captured->restore();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(restore)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

} // namespace
