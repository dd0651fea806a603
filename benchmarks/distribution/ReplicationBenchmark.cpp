#include "Qv/QvConnectionBase.h"
#include "Qv/QvConnectionFactory.h"
#include "QvData/Field.h"
#include "QvPlatform/Log.h"
#include "distribution/QvContentSerialization.h"
#include "distribution/SlaveData.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <memory>
#include <string>
#include <vector>

using namespace QvSim;

namespace {

constexpr int kFieldsPerExtension = 100;

/// The content of one process: outputs that all feed something, and extensions that nothing is connected with.
class Content
{
public:
    Content(QvContentSerialization::eNetworkMode mode, std::int64_t fieldCount, std::int64_t othersCount)
        : serialization(mode)
    {
        serialization.setContent(m_dispatcher.get(), nullptr);
        for (std::int64_t i = 0; i < fieldCount; i += kFieldsPerExtension) {
            addExtension(std::to_string(mode), static_cast<int>(i));
        }
        for (std::int64_t i = 0; i < othersCount; ++i) {
            m_dispatcher->addExtension(Qv::QvSmartPtr<QvExtension>(new QvExtension).get());
        }
    }

    void change()
    {
        ++m_round;
        for (std::size_t i = 0; i < fields.size(); ++i) {
            fields[i]->setValue(static_cast<int>(i) + m_round);
        }
    }

    QvContentSerialization serialization;
    std::vector<QvData::Field<int>*> fields;

private:
    void addExtension(std::string const& process, int number)
    {
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        auto id = QvContentID::createFromUuid(QvUuid::createFromName(std::to_string(number)));
        id.setFile(process);
        extension->_setContentID(id);
        Qv::QvSmartPtr<QvExtension> const sink(new QvExtension);
        for (int i = 0; i < kFieldsPerExtension; ++i) {
            Qv::QvID const name(std::to_string(i));
            auto* const field = new QvData::Field<int>(name, extension->getOutputContainer());
            field->_setDeletable(true);
            auto* const fed = new QvData::Field<int>(name, sink->getInputContainer());
            fed->_setDeletable(true);
            Qv::QvConnectionFactory::_create(field, fed, false);
            fields.push_back(field);
        }
        m_sinks.push_back(sink);
        m_dispatcher->addExtension(extension.get());
    }

    Qv::QvSmartPtr<QvContentDispatcher> const m_dispatcher{new QvContentDispatcher};
    std::vector<Qv::QvSmartPtr<QvExtension>> m_sinks;
    int m_round = 0;
};

/// What the others stand beside.
void bytesCopied(benchmark::State& state)
{
    Content master(QvContentSerialization::kMaster, state.range(), 0);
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

void frameWritten(benchmark::State& state)
{
    Content master(QvContentSerialization::kMaster, state.range(0), state.range(1));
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

/// With "changed" every field has another value in every frame; setting these is not counted.
void frameApplied(benchmark::State& state)
{
    Content master(QvContentSerialization::kMaster, state.range(0), 0);
    Content slave(QvContentSerialization::kSlave, state.range(0), state.range(2));
    SlaveData frames[2];
    for (SlaveData& frame : frames) {
        master.serialization.saveContentState(frame);
        if (state.range(1) != 0) {
            master.change();
        }
    }
    std::size_t round = 0;
    for (auto _ : state) {
        slave.serialization.restoreContentState(frames[++round % 2]);
    }
}

BENCHMARK(frameApplied)
    ->ArgNames({"fields", "changed", "otherExtensions"})
    ->Args({100000, 0, 0})
    ->Args({100000, 1, 0})
    ->Args({1000, 0, 0})
    ->Args({1000, 0, 100000})
    ->Unit(benchmark::kMicrosecond);

/// Content that comes into a master and leaves it, with the frames after both. The time is given for one field: it must
/// hardly grow with their number.
void contentComesAndGoes(benchmark::State& state)
{
    for (auto _ : state) {
        Content master(QvContentSerialization::kMaster, state.range(), 0);
        SlaveData frame;
        master.serialization.saveContentState(frame);
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}

BENCHMARK(contentComesAndGoes)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

} // namespace
