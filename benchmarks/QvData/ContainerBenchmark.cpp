/*
 * Times adding, finding, copying, renaming and removing the fields of a Container, with 1000 and
 * with 30000 of them. measure() makes the names once; for each pass it builds a new container,
 * runs the step on it and destroys it, with the clock stopped for all but the step. The counter
 * perField divides the time by the number of fields, so the results of both sizes can be compared
 * directly.
 */
#include "QvData/Container.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <string>
#include <vector>

/// Containers of up to thirty thousand fields, used by name: the time per field must not grow with their number.

using namespace QvData;

namespace {

std::vector<Qv::QvID> makeNames(std::int64_t count)
{
    std::vector<Qv::QvID> names;
    for (std::int64_t i = 0; i < count; ++i) {
        names.emplace_back("field " + std::to_string(i));
    }
    return names;
}

std::unique_ptr<Container> makeFields(std::vector<Qv::QvID> const& names)
{
    auto fields = std::make_unique<Container>("fields", nullptr);
    for (Qv::QvID const& name : names) {
        fields->addField(name, Types::kDoubleType);
    }
    return fields;
}

/// Runs the step on fresh fields, which it may change.
template <class Step>
void measure(benchmark::State& state, Step const& step)
{
    auto const names = makeNames(state.range(0));
    for (auto _ : state) {
        state.PauseTiming();
        auto fields = makeFields(names);
        state.ResumeTiming();
        step(*fields, names);
        state.PauseTiming();
        // Destroyed here while the clock stands still; at the end of the scope it would run again.
        fields = nullptr;
        state.ResumeTiming();
    }
    // The rate is fields times passes by seconds, and kInvert turns it round: 1000 fields in 10
    // passes of 0.001 s each are 1,000,000 per second, shown as 0.000001 s per field.
    state.counters["perField"] = benchmark::Counter(static_cast<double>(state.range(0)),
        benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void add(benchmark::State& state)
{
    // Leaves the given container alone and builds another, whose destruction at the end of the
    // statement is timed too.
    measure(state, [](Container&, std::vector<Qv::QvID> const& names) { makeFields(names); });
}

void find(benchmark::State& state)
{
    measure(state, [](Container& fields, std::vector<Qv::QvID> const& names) {
        for (Qv::QvID const& name : names) {
            benchmark::DoNotOptimize(&fields[name]);
        }
    });
}

void findByPath(benchmark::State& state)
{
    measure(state, [](Container& fields, std::vector<Qv::QvID> const& names) {
        for (Qv::QvID const& name : names) {
            // The path begins with the name of the container itself, as in "fields.field 0".
            benchmark::DoNotOptimize(fields.findFieldFromPath("fields." + std::string(name.str())));
        }
    });
}

/// Half of the fields are there, in another order.
void copyToOthers(benchmark::State& state)
{
    measure(state, [](Container& fields, std::vector<Qv::QvID> const& names) {
        Container others("others", nullptr);
        // Takes every second name from the back: of 1000 names, those at 999, 997 and so on down
        // to 1, which makes 500 fields.
        for (std::size_t i = names.size(); i > 1; i -= 2) {
            others.addField(names[i - 1], Types::kDoubleType);
        }
        fields.copyFieldsTo(&others);
    });
}

void rename(benchmark::State& state)
{
    measure(state, [](Container& fields, std::vector<Qv::QvID> const&) {
        for (FieldBase* const field : fields) {
            field->setID(std::string("new ") + field->getID().str());
        }
    });
}

void remove(benchmark::State& state)
{
    measure(state, [](Container& fields, std::vector<Qv::QvID> const& names) {
        for (Qv::QvID const& name : names) {
            fields.removeField(name);
        }
    });
}

void sizes(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Arg(1000)->Arg(30000)->Unit(benchmark::kMicrosecond);
}

BENCHMARK(add)->Apply(sizes);
BENCHMARK(find)->Apply(sizes);
BENCHMARK(findByPath)->Apply(sizes);
BENCHMARK(copyToOthers)->Apply(sizes);
BENCHMARK(rename)->Apply(sizes);
BENCHMARK(remove)->Apply(sizes);

} // namespace
