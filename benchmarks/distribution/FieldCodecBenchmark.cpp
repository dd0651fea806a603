/*
 * Measures how fields are written into a memory stream and read back: a single transform, arrays
 * of two sizes and one element of a large vector. Source and target have the same id and the same
 * shape, and the buffer is rewound before each write, so every iteration handles one frame. The
 * benchmarks with many integers share a fixture, and comparing their times shows what writing and
 * reading add to the mere setting of the fields.
 */
#include "distribution/QvSerializationUtils.h"

#include "Qv/StringStreamBuffer.h"
#include "QvData/FieldArray.h"
#include "QvData/Vector.h"
#include "distribution/VectorSerializer.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <istream>
#include <ostream>
#include <vector>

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
    // The filter accepts every field, so nothing that was written is left out when reading.
    const FieldFilter all = [](FieldBase&, Types::DataTypeEnum) { return true; };
    for (auto _ : state) {
        buffer.rewind();
        serializeFieldTree(source, out, nullptr, nullptr, false);
        deserializeFieldTree(target, Types::kTransformType, in, 0, nullptr, all, true);
    }
}

BENCHMARK(transformThroughAFrame);

/// An array that goes through a key frame: every element is found by its name.
void arrayThroughAState(benchmark::State& state)
{
    FieldArray<Field<double>> source(id, nullptr), target(id, nullptr);
    source.resize(static_cast<std::size_t>(state.range()));
    // Both arrays get their size before the loop, so the first frame already meets matching
    // elements.
    target.resize(source.size());
    QvSim::StringStreamBuffer buffer;
    std::ostream out(&buffer);
    std::istream in(&buffer);
    const FieldFilter all = [](FieldBase&, Types::DataTypeEnum) { return true; };
    for (auto _ : state) {
        // Both streams work on this one buffer, so it has to go back before the writing for the
        // reader to meet the new frame.
        buffer.rewind();
        serializeFieldTree(source, out, nullptr, nullptr, true);
        deserializeFieldTree(target, Types::kContainerType, in, 0, nullptr, all, true);
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}

BENCHMARK(arrayThroughAState)->Arg(10)->Arg(1000);

/// All of many integers change from frame to frame, beside the fields set by hand and the bytes copied.
class ManyIntegers : public benchmark::Fixture
{
public:
    static constexpr int kCount = 100000;

    ManyIntegers()
    {
        for (FieldArray<Field<int>>* const array : {&source, &target}) {
            array->resize(kCount);
        }
    }

    void change()
    {
        ++round;
        for (int i = 0; i < kCount; ++i) {
            // The round shifts all values by one: element 5 gets 6, then 7, then 8. No element is
            // set to the value it has from the round before.
            source[static_cast<std::size_t>(i)].setValue(i + round);
        }
    }

    FieldArray<Field<int>> source{id, nullptr};
    FieldArray<Field<int>> target{id, nullptr};
    QvSim::StringStreamBuffer buffer;
    // Has to stay below the buffer, whose address it takes on construction.
    std::ostream out{&buffer};
    int round = 0;
};

BENCHMARK_F(ManyIntegers, setByHand)(benchmark::State& state)
{
    for (auto _ : state) {
        change();
    }
}

BENCHMARK_F(ManyIntegers, setWrittenAndRead)(benchmark::State& state)
{
    std::istream in(&buffer);
    const FieldFilter all = [](FieldBase&, Types::DataTypeEnum) { return true; };
    for (auto _ : state) {
        change();
        buffer.rewind();
        serializeFieldTree(source, out, nullptr, nullptr, true);
        deserializeFieldTree(target, Types::kContainerType, in, 0, nullptr, all, true);
    }
}

BENCHMARK_F(ManyIntegers, copiedAsBytes)(benchmark::State& state)
{
    // The frame is written once before the loop, so only the copying of its bytes is timed. The
    // two calls after the copy keep the compiler from dropping it, since nobody reads the result.
    serializeFieldTree(source, out, nullptr, nullptr, true);
    std::vector<char> copy(buffer.psize());
    for (auto _ : state) {
        std::copy_n(buffer.c_str(), copy.size(), copy.data());
        benchmark::DoNotOptimize(copy.data());
        benchmark::ClobberMemory();
    }
}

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
        // Counting up gives every frame a real change, 1, then 2, then 3, while the other 99,999
        // elements stay as they are.
        vector.setValue(5, ++value);
        serializer.serialize(out, false);
    }
}

BENCHMARK(largeVectorInAFrame);

} // namespace
