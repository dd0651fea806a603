/*
 * Measures the time to create or destroy a large nested instance, and the heap memory it takes for
 * each extension. makePlant builds one group of connected machines, and scene puts many instances
 * of it into a definition that it then instantiates in each iteration. The template argument
 * selects which half of the instance's life is timed; the memory is measured in both cases.
 */
#include "QvData/FieldBase.h"
#include "connections/ConnectionContainerExtension.h"
#include "extensions/QvSmartInterface.h"
#include "objects/QvObject.h"

#include <benchmark/benchmark.h>

#include <malloc.h>

#include <string>

/// A scene of connected machines: the memory that each extension takes in an instance, and its time to come and go.
/// Scenes may have a hundred thousand extensions.

namespace {

using QvSim::QvExtension;
using QvSim::QvObject;

constexpr int kMachinesInPlant = 10;

/// Machines with four fields each, of which every one feeds the next.
Qv::QvSmartPtr<QvObject> makePlant()
{
    Qv::QvSmartPtr<QvObject> plant(new QvObject);
    Qv::QvSmartPtr<QvExtension> const node(new QvExtension);
    auto& connections = *new QvContent::ConnectionContainerExtension(node.get());
    QvData::FieldBase* flow = nullptr;
    for (int i = 0; i < kMachinesInPlant; ++i) {
        Qv::QvSmartPtr<QvExtension> const machine(new QvExtension);
        machine->setName(("Machine" + std::to_string(i)).c_str());
        plant->add(machine.get());
        auto* const speed = machine->addInput("speed", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        machine->addParameter("size", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        machine->addParameter("label", QvData::Types::kStringType, QvExtension::kLastIndex);
        // The first machine has no predecessor, so ten machines give nine connections.
        if (flow) {
            connections.create(flow, speed, false);
        }
        flow = machine->addOutput("flow", QvData::Types::kDoubleType, QvExtension::kLastIndex);
    }
    plant->add(node.get());
    return plant;
}

// Adds the bytes in use inside the heap arenas to those in blocks mapped directly from the system,
// since glibc serves large requests by mapping and the first number leaves these out. The figure
// covers the whole process, so just the difference between two calls is meaningful.
std::size_t allocatedBytes()
{
    auto const heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
}

/// An instance that holds instances.
template <bool isTimeOfEnd>
void scene(benchmark::State& state)
{
    auto const plant = makePlant();
    Qv::QvSmartPtr<QvObject> const definition(new QvObject);
    // A plant counts as twelve extensions: its ten machines, the node with the connections and the
    // plant itself. The division rounds down, so 1000 gives 83 plants with 996 extensions.
    std::int64_t const plantCount = state.range(0) / (kMachinesInPlant + 2);
    for (std::int64_t i = 0; i < plantCount; ++i) {
        definition->add(plant->instantiate().get());
    }
    std::size_t bytes = 0;
    for (auto _ : state) {
        if (isTimeOfEnd) {
            state.PauseTiming();
        }
        std::size_t const before = allocatedBytes();
        auto instance = definition->instantiate();
        bytes = allocatedBytes() - before;
        // Swaps the clock between the two halves: for the time of the end it starts here, after
        // the instance is complete, otherwise it stops here.
        isTimeOfEnd ? state.ResumeTiming() : state.PauseTiming();
        // Releases the instance at this point rather than at the end of the scope, so that
        // destruction falls between the switches of the clock.
        instance = nullptr;
        if (!isTimeOfEnd) {
            state.ResumeTiming();
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
    // Uses the bytes of the last iteration, divided by the requested number and not by the rounded
    // one.
    state.counters["bytesForEach"] = static_cast<double>(bytes) / static_cast<double>(state.range(0));
}

BENCHMARK(scene<false>)->Name("instantiate a scene")->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(scene<true>)->Name("destroy a scene")->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

} // namespace
