/*
 * Times two ways from a Field<double> to an int: handing it with a Field<int> to
 * TransferValueConverter after each change, and reading it with getValue<int>().
 */
#include "QvData/TransferValueConverter.h"

#include "QvData/Field.h"

#include <benchmark/benchmark.h>

using namespace QvData;

namespace {

Qv::QvID const id("field");

/// What a connection between fields of two types does in every frame.
void convertChangingValue(benchmark::State& state)
{
    Field<double> source(id, nullptr);
    Field<int> sink(id, nullptr);
    double value = 0;
    for (auto _ : state) {
        source.setValue(++value);
        benchmark::DoNotOptimize(TransferValueConverter(source, sink));
    }
}

BENCHMARK(convertChangingValue);

void readAsAnotherType(benchmark::State& state)
{
    Field<double> const field(id, 2.5, nullptr);
    for (auto _ : state) {
        // The qualified name selects the template of the base class, which takes the wanted type.
        benchmark::DoNotOptimize(field.FieldBase::getValue<int>());
    }
}

BENCHMARK(readAsAnotherType);

} // namespace
