/*
 * Times how the factory creates many extensions from one key while 300 numbered types are
 * registered, with the timed key in the middle of them. The types are registered before the loop
 * and taken out after it, because the registry is shared and the function runs again for each
 * size.
 */
#include "QvPlatform/Log.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionFactory.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

using namespace QvSim;

QvExtension* makeExtension(QvFactoryKey const& key)
{
    auto* const extension = new QvExtension;
    extension->_setCreationKey(key);
    return extension;
}

/// Content of many extensions of one type, among the types of some dozens of plug-ins.
void createExtensions(benchmark::State& state)
{
    Qv::LogSetLevel(Qv::eLogError);
    std::vector<QvFactoryKey> keys;
    for (int i = 0; i < 300; ++i) {
        keys.emplace_back(QvUuid(), "Benchmark", std::to_string(i), "");
        QvExtensionFactory::_registerType(
            keys.back(), &makeExtension, nullptr, QvExtensionFactory::kExtension, typeid(QvExtension));
    }
    std::vector<Qv::QvSmartPtr<QvExtension>> extensions;
    for (auto _ : state) {
        for (std::int64_t i = 0; i < state.range(0); ++i) {
            extensions.push_back(QvExtensionFactory::create(keys[150]));
        }
        // Destroying the extensions is timed too. The vector keeps its capacity, so later
        // iterations need not let it grow.
        extensions.clear();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
    for (QvFactoryKey const& key : keys) {
        QvExtensionFactory::unregisterType(key);
    }
}

BENCHMARK(createExtensions)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

} // namespace
