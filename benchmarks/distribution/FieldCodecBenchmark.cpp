#include "distribution/QvSerializationUtils.h"

#include "Qv/StringStreamBuffer.h"
#include "QvData/FieldArray.h"
#include "QvData/Vector.h"
#include "distribution/VectorSerializer.h"

#include <benchmark/benchmark.h>
#include <istream>
#include <ostream>

using namespace QvData;
using namespace QvSim::QvSerializationUtils;

namespace {

const Qv::QvID id("field");

/// A changed transform on its way through a frame.
void transformThroughAFrame(benchmark::State& state)
{
    Field<Qv::QvTransform> source(id, nullptr), target(id, nullptr);
    QvSim::StringStreamBuffer buffer;
    std::ostream out(&buffer);
    std::istream in(&buffer);
    const FieldFilter all = [](FieldBase&, Types::DataTypeEnum) { return true; };
    for (auto _ : state) {
        buffer.rewind();
        serializeFieldTree(source, out, nullptr, nullptr, false);
        deserializeFieldTree(target, Types::kTransformType, in, 0, nullptr, all, true);
    }
}

BENCHMARK(transformThroughAFrame);

/// A captured array: every element is found by its name.
void arrayThroughAState(benchmark::State& state)
{
    FieldArray<Field<double>> source(id, nullptr), target(id, nullptr);
    source.resize(static_cast<std::size_t>(state.range()));
    target.resize(source.size());
    QvSim::StringStreamBuffer buffer;
    std::ostream out(&buffer);
    std::istream in(&buffer);
    const FieldFilter all = [](FieldBase&, Types::DataTypeEnum) { return true; };
    for (auto _ : state) {
        buffer.rewind();
        serializeFieldTree(source, out, nullptr, nullptr, true);
        deserializeFieldTree(target, Types::kContainerType, in, 0, nullptr, all, true);
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}

BENCHMARK(arrayThroughAState)->Arg(10)->Arg(1000);

/// One changed element of a large vector.
void largeVectorInAFrame(benchmark::State& state)
{
    Vector<double> vector(id, nullptr);
    vector.resize(100000);
    VectorSerializer serializer(&vector);
    QvSim::StringStreamBuffer buffer;
    std::ostream out(&buffer);
    double value = 0;
    for (auto _ : state) {
        buffer.rewind();
        vector.setValue(5, ++value);
        serializer.serialize(out, false);
    }
}

BENCHMARK(largeVectorInAFrame);

} // namespace
