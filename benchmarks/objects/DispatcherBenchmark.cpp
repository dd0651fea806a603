/*
 * Measures what it costs a content dispatcher to offer extensions to one registered simulator
 * module and to withdraw them. Content builds the extensions, the module and the dispatcher before
 * timing starts, and the benchmarks then pass the same extensions in by raw pointer. The two
 * benchmarks that add inside the timed loop also remove there, so their iterations do not pile up
 * content. ignoreAndUnignore fills the dispatcher once and then toggles a single extension.
 */
#include "QvPlatform/Log.h"
#include "application/QvSimulatorModule.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvSmartInterface.h"
#include "objects/QvContentDispatcher.h"

#include <benchmark/benchmark.h>

#include <vector>

// All times are given for one extension: they must not grow with the amount of content.
namespace {

using QvSim::QvExtension;

// Hands both notifications on to the base class, which gives the module a list of managed
// extensions whose upkeep becomes part of the measured time.
struct ManagingModule : QvSim::ISimulatorModule
{
    explicit ManagingModule(QvSim::QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
    {
    }

    void onExtensionAdded(QvExtension* extension) override { _addManagedExtension(extension); }

    void onExtensionRemoved(QvExtension* extension) override { _removeManagedExtension(extension); }
};

class Content
{
public:
    explicit Content(std::int64_t count, bool isManaged = true)
    {
        Qv::LogSetLevel(Qv::eLogError);
        for (std::int64_t i = 0; i < count; ++i) {
            extensions.emplace_back(new QvExtension);
        }
        Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(0, 0, 0));
        if (isManaged) {
            // The constructor argument ties the module to the node, so it has to exist before the
            // interface is taken from the node below. With isManaged false this step is left out,
            // and the upkeep of the list drops out of the measurement.
            new ManagingModule(node.get());
        }
        dispatcher->registerModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(node));
    }

    // Declared before the dispatcher and therefore destroyed after it, so the raw pointers given
    // to the dispatcher outlive it.
    std::vector<Qv::QvSmartPtr<QvExtension>> extensions;
    Qv::QvSmartPtr<QvSim::QvContentDispatcher> const dispatcher{new QvSim::QvContentDispatcher};
};

void addAndRemoveAll(benchmark::State& state)
{
    Content const content(state.range(0));
    for (auto _ : state) {
        for (auto const& extension : content.extensions) {
            content.dispatcher->addExtension(extension.get());
        }
        content.dispatcher->removeAllExtensions();
    }
    // Turns the time into a rate for each extension: 10 iterations with 1000 extensions count as
    // 10000 items.
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(addAndRemoveAll)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

/// Extensions that came first are removed first. A module that manages them closes the gap in its list each time.
void removeOldestFirst(benchmark::State& state)
{
    Content const content(state.range(0), state.range(1) != 0);
    for (auto _ : state) {
        for (auto const& extension : content.extensions) {
            content.dispatcher->addExtension(extension.get());
        }
        for (auto const& extension : content.extensions) {
            content.dispatcher->removeExtension(extension.get());
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(removeOldestFirst)
    ->ArgNames({"extensions", "managed"})
    ->Args({1000, 0})
    ->Args({100000, 0})
    ->Args({1000, 1})
    ->Args({10000, 1})
    ->Args({100000, 1})
    ->Unit(benchmark::kMillisecond);

/// Content is withdrawn from the modules and offered again.
void ignoreAndUnignore(benchmark::State& state)
{
    Content const content(state.range(0));
    for (auto const& extension : content.extensions) {
        content.dispatcher->addExtension(extension.get());
    }
    // Takes one from the middle, index 500 of 1000, so neither end of a list is favoured. There
    // must be at least one extension.
    QvExtension* const ignored = content.extensions[content.extensions.size() / 2].get();
    for (auto _ : state) {
        content.dispatcher->ignoreExtension(ignored, false);
        content.dispatcher->unignoreExtension(ignored);
    }
}

BENCHMARK(ignoreAndUnignore)->Arg(1000)->Arg(100000);

} // namespace
