#include "Qv/QvConnectionFactory.h"
#include "QvData/Field.h"
#include "QvPlatform/Log.h"
#include "distribution/QvContentSerialization.h"
#include "distribution/SlaveData.h"
#include "extensions/IExtension.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <memory>
#include <string>
#include <utility>
#include <vector>

using namespace QvSim;

namespace {

/// An extension whose outputs feed the inputs of the next one.
template <std::size_t FieldCount>
class Machine : public IExtension
{
public:
    explicit Machine(QvExtension* proxy)
        : Machine(proxy, std::make_index_sequence<FieldCount>())
    {
    }

    void feed(Machine& next)
    {
        for (std::size_t i = 0; i < FieldCount; ++i) {
            Qv::QvConnectionFactory::_create(&outputs[i], &next.m_inputs[i], false);
        }
    }

private:
    template <std::size_t... Index>
    Machine(QvExtension* proxy, std::index_sequence<Index...>)
        : IExtension(proxy, 0)
        , outputs{{Qv::QvID("output" + std::to_string(Index)), 0, proxy->getOutputContainer()}...}
        , m_inputs{{Qv::QvID("input" + std::to_string(Index)), 0, proxy->getInputContainer()}...}
    {
    }

public:
    QvData::Field<int> outputs[FieldCount];

private:
    QvData::Field<int> m_inputs[FieldCount];
};

/// The content of one process: machines with so many outputs together, and extensions that nothing is connected with.
template <std::size_t FieldsPerMachine = 100>
class Content
{
public:
    Content(QvContentSerialization::eNetworkMode mode, std::int64_t fieldCount, std::int64_t othersCount)
        : serialization(mode)
    {
        serialization.setContent(m_dispatcher.get(), nullptr);
        while (m_machines.size() * FieldsPerMachine < static_cast<std::size_t>(fieldCount)) {
            addMachine(std::to_string(mode), std::to_string(m_machines.size()));
        }
        for (std::int64_t i = 0; i < othersCount; ++i) {
            m_dispatcher->addExtension(Qv::QvSmartPtr<QvExtension>(new QvExtension).get());
        }
    }

    /// Gives every so many-th output a new value.
    void change(std::size_t distance = 1)
    {
        ++m_round;
        std::size_t next = 0;
        for (auto* const machine : m_machines) {
            for (; next < FieldsPerMachine; next += distance) {
                machine->outputs[next].setValue(m_round);
            }
            next -= FieldsPerMachine;
        }
    }

    QvContentSerialization serialization;

private:
    void addMachine(std::string const& process, std::string const& name)
    {
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        auto id = QvContentID::createFromUuid(QvUuid::createFromName(name));
        id.setFile(process);
        extension->_setContentID(id);
        auto* const machine = new Machine<FieldsPerMachine>(extension.get());
        if (!m_machines.empty()) {
            machine->feed(*m_machines.back());
        } else {
            machine->feed(*machine);
        }
        m_machines.push_back(machine);
        m_dispatcher->addExtension(extension.get());
    }

    Qv::QvSmartPtr<QvContentDispatcher> const m_dispatcher{new QvContentDispatcher};
    std::vector<Machine<FieldsPerMachine>*> m_machines;
    int m_round = 0;
};

/// The bytes of a frame copied in memory, for comparison with the frames below.
void bytesCopied(benchmark::State& state)
{
    Content<> master(QvContentSerialization::kMaster, state.range(), 0);
    SlaveData frame;
    master.serialization.saveContentState(frame);
    std::vector<char> copy(frame.mExtensionsBytes);
    for (auto _ : state) {
        std::copy_n(frame.mExtensionsBuffer.c_str(), copy.size(), copy.data());
        benchmark::DoNotOptimize(copy.data());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(copy.size()) * state.iterations());
}

BENCHMARK(bytesCopied)->Arg(100000)->Unit(benchmark::kMicrosecond);

/// What changed values cost without any frame, in a process that has nothing to do with others.
void valuesSetByHand(benchmark::State& state)
{
    Content<> content(QvContentSerialization::kStandalone, state.range(), 0);
    for (auto _ : state) {
        content.change();
    }
}

BENCHMARK(valuesSetByHand)->Arg(100000)->Unit(benchmark::kMicrosecond);

void frameWritten(benchmark::State& state)
{
    Content<> master(QvContentSerialization::kMaster, state.range(0), state.range(1));
    SlaveData frame;
    for (auto _ : state) {
        master.serialization.saveContentState(frame);
    }
}

BENCHMARK(frameWritten)
    ->ArgNames({"fields", "otherExtensions"})
    ->Args({100000, 0})
    ->Args({1000, 0})
    ->Args({1000, 100000})
    ->Unit(benchmark::kMicrosecond);

/// "changed" is the share of the fields, in percent, that have another value in every frame; setting these is not
/// counted.
template <std::size_t FieldsPerMachine>
void frameApplied(benchmark::State& state)
{
    Content<FieldsPerMachine> master(QvContentSerialization::kMaster, state.range(0), 0);
    Content<FieldsPerMachine> slave(QvContentSerialization::kSlave, state.range(0), state.range(2));
    SlaveData frames[2];
    for (SlaveData& frame : frames) {
        master.serialization.saveContentState(frame);
        if (state.range(1) != 0) {
            master.change(100 / static_cast<std::size_t>(state.range(1)));
        }
    }
    slave.serialization.restoreContentState(frames[0]); // Finds the fields.
    std::size_t round = 0;
    for (auto _ : state) {
        slave.serialization.restoreContentState(frames[++round % 2]);
    }
}

BENCHMARK(frameApplied<100>)
    ->ArgNames({"fields", "changed", "otherExtensions"})
    ->Args({100000, 0, 0})
    ->Args({100000, 100, 0})
    ->Args({1000, 0, 0})
    ->Args({1000, 0, 100000})
    ->Unit(benchmark::kMicrosecond);

/// A large harbour: each extension has one field that others follow.
BENCHMARK(frameApplied<1>)
    ->ArgNames({"fields", "changed", "otherExtensions"})
    ->Args({72000, 0, 0})
    ->Args({72000, 10, 0})
    ->Unit(benchmark::kMicrosecond);

/// Content that comes into a master and leaves it, with the frames after both. The time is given for one field: it must
/// hardly grow with their number.
void contentComesAndGoes(benchmark::State& state)
{
    for (auto _ : state) {
        Content<> master(QvContentSerialization::kMaster, state.range(), 0);
        SlaveData frame;
        master.serialization.saveContentState(frame);
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}

BENCHMARK(contentComesAndGoes)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

} // namespace
