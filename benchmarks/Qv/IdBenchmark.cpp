/*
 * Times making a QvID from a text that another QvID already holds, on one, two and four threads,
 * and finding one of 100 keys in a std::map, with QvID and std::string as key.
 */
#include "Qv/QvID.h"

#include <benchmark/benchmark.h>
#include <map>
#include <string>

namespace {

void makeIdOfKnownText(benchmark::State& state)
{
    // Static, so that the text stays known through all passes and threads.
    static Qv::QvID const known("TemperatureSensor");
    for (auto _ : state) {
        Qv::QvID id("TemperatureSensor");
        benchmark::DoNotOptimize(id);
    }
}

template <class Key>
void findAmongHundred(benchmark::State& state)
{
    std::map<Key, int> fields;
    for (int index = 0; index < 100; ++index) {
        fields.emplace(Key("Sensor value " + std::to_string(index)), index);
    }
    Key const wanted(std::string("Sensor value 42"));
    for (auto _ : state) {
        benchmark::DoNotOptimize(fields.find(wanted)->second);
    }
}

BENCHMARK(makeIdOfKnownText)->ThreadRange(1, 4);
BENCHMARK(findAmongHundred<Qv::QvID>);
BENCHMARK(findAmongHundred<std::string>);

} // namespace
