/*
 * Measures how long object files take to save and load for contents of different shapes. The make
 * functions build the content from Machine objects, and save() and load() take one of them as
 * template argument and send its result through QvObjectSerializer and a string stream. The two
 * numbers of such a benchmark are handed to the make function as count and shape. The benchmarks
 * of the fields alone write copies of the same fields straight into a binary archive, so comparing
 * them with the tree of width 10 shows what the object file adds.
 */
#include "QvData/FieldInternal.h"
#include "QvData/FieldUtilities.h"
#include "QvPlatform/Log.h"
#include "archives/Storable.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/RegisterType.h"
#include "files/QvObjectSerializer.h"
#include "objects/ExtensionTree.h"
#include "objects/IObject.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <sstream>
#include <string>
#include <vector>

/// Object files of 10,000 extensions with 100,000 fields, beside what the archive alone needs for the same fields.

namespace {

using namespace QvSim;

constexpr int kFieldCount = 10;

class Machine : public IObject
{
public:
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7c01"), "Benchmark", "Machine", ""};

    explicit Machine(QvObject* proxy)
        : IObject(proxy, 1)
    {
        for (int index = 0; index < kFieldCount; ++index) {
            // Divides the fields evenly: Value0, Value2 and so on become parameters, Value1,
            // Value3 and so on inputs, five of each.
            QvData::Container* const parent = index % 2 ? proxy->getInputContainer() : proxy->getParameterContainer();
            m_fields.push_back(
                std::make_unique<QvData::Field<double>>(("Value" + std::to_string(index)).c_str(), index, parent));
        }
    }

    ~Machine() override = default;

    bool isCompatible(QvExtension*) const override { return true; }

private:
    // Held by pointer, so that a field keeps its address when the vector grows.
    std::vector<std::unique_ptr<QvData::Field<double>>> m_fields;
};

Qv::QvSmartPtr<QvObject> makeMachine()
{
    // The static variable makes the registration run once, with the first machine. DoNotOptimize()
    // merely gives the variable a use.
    static bool const isRegistered = registerType<QvObject, Machine>(Machine::kKey);
    benchmark::DoNotOptimize(isRegistered);
    auto const machine = QvExtensionFactory::create(Machine::kKey);
    // The local pointer keeps the machine alive until the returned one holds it.
    return machine->toObject();
}

/// Every machine holds `width` others, until there are `count`.
Qv::QvSmartPtr<QvObject> makeTree(int count, int width)
{
    Qv::QvSmartPtr<QvObject> root = makeMachine();
    std::vector<QvObject*> owners{root.get()};
    // Fills the tree level by level: `owners` lists the machines as they are made, and `next`
    // walks behind. With a count of 5 and a width of 2 the root gets two machines, the first of
    // these gets two more, and the loop ends. The width must be at least 1, or `next` would run
    // past the end of the list.
    for (std::size_t next = 0; static_cast<int>(owners.size()) < count; ++next) {
        for (int i = 0; i < width && static_cast<int>(owners.size()) < count; ++i) {
            auto const machine = makeMachine();
            owners[next]->add(machine.get());
            // A plain pointer is enough, because the owner holds the machine from add() on.
            owners.push_back(machine.get());
        }
    }
    return root;
}

/// Chains of `depth` machines, each inside the one before it, until there are `count`.
Qv::QvSmartPtr<QvObject> makeChains(int count, int depth)
{
    Qv::QvSmartPtr<QvObject> root = makeMachine();
    // Every pass begins a new chain at the root, which counts as the first machine. A count of 8
    // and a depth of 3 leave seven for the chains, which get 3, 3 and 1. The depth must be at
    // least 1, or the outer loop would never end.
    for (int made = 1; made < count;) {
        QvObject* owner = root.get();
        for (int i = 0; i < depth && made < count; ++i, ++made) {
            auto const machine = makeMachine();
            owner->add(machine.get());
            owner = machine.get();
        }
    }
    return root;
}

/// The definition comes from a file of its own.
Qv::QvSmartPtr<QvObject> makeInstances(int count, int size)
{
    static auto const definition = makeTree(size, 10);
    QvObjectSerializer(definition.get()).save("/tmp/definition.obj", 0);
    QvObjectSerializer(makeMachine().get()).save("/tmp/benchmark.obj", 0);
    Qv::QvSmartPtr<QvObject> root = makeMachine();
    for (int made = 0; made < count; made += size) {
        root->add(definition->instantiate().get());
    }
    return root;
}

using Make = Qv::QvSmartPtr<QvObject> (*)(int count, int shape);

template <Make make>
void save(benchmark::State& state)
{
    Qv::LogSetLevel(Qv::eLogError);
    auto const root = make(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
    auto const saveOnce = [&] {
        // A new stream and serializer for each save, so that nothing is left over from the one
        // before. Making and destroying them is part of the time.
        std::stringstream stream;
        QvObjectSerializer serializer(root.get());
        if (!serializer.save(stream, "/tmp/benchmark.obj", 0)) {
            // An error in the call before the loop also keeps the loop from running.
            state.SkipWithError(serializer.getLastErrorMessage().c_str());
        }
    };
    // The first time takes memory from the system, which costs as much again. Small contents are saved many times here,
    // large ones once: without this they could not be compared.
    saveOnce();
    for (auto _ : state) {
        saveOnce();
    }
}

template <Make make>
void load(benchmark::State& state)
{
    Qv::LogSetLevel(Qv::eLogError);
    std::stringstream stream;
    {
        // The braces end this content before the loop, so that the loaded one does not stand
        // beside the one it was saved from.
        auto const root = make(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
        QvObjectSerializer(root.get()).save(stream, "/tmp/benchmark.obj", 0);
    }
    for (auto _ : state) {
        // The flags have to be cleared first: a stream that has failed does not seek.
        stream.clear();
        stream.seekg(0);
        // Kept on the heap so that its destruction, with whatever it still holds, can be moved
        // into the pause below.
        auto serializer = std::make_unique<QvObjectSerializer>();
        if (!serializer->load(stream, "/tmp/benchmark.obj", 0)) {
            state.SkipWithError(serializer->getLastErrorMessage().c_str());
        }
        state.PauseTiming();
        serializer = nullptr;
        state.ResumeTiming();
    }
}

// Marks everything inside the container, at any depth, but not the given container itself. Only a
// field whose type says that it is a container is cast and entered.
void markMinimal(QvData::Container& container)
{
    for (QvData::FieldBase* const field : container) {
        field->getInternal()->requestMinimalPersistence();
        if (field->getType() == QvData::Types::kContainerType) {
            markMinimal(static_cast<QvData::Container&>(*field));
        }
    }
}

std::vector<std::unique_ptr<QvData::Container>> copyFields(QvObject* root)
{
    std::vector<std::unique_ptr<QvData::Container>> copies;
    visitExtensions(root, [&](QvExtension* extension) {
        copies.push_back(QvData::FieldUtilities::cloneAsData(*extension->getFieldsContainer()));
        // Taken out before the archive sees the copy, so neither of these two fields is written.
        copies.back()->removeField("Errors");
        copies.back()->removeField("Informations");
        markMinimal(*copies.back());
    });
    return copies;
}

void writeFields(std::stringstream& stream, std::vector<std::unique_ptr<QvData::Container>> const& copies)
{
    // No number of containers is written, so the reader has to know how many follow. The archive
    // ends with this function, before anyone reads the stream.
    QvPersistence::BinaryOutArchive archive(stream, 0);
    for (auto const& copy : copies) {
        // The archive gets a plain pointer to the container, the same type that loadFieldsAlone()
        // reads back.
        QvData::Container* const fields = copy.get();
        archive << fields;
    }
}

void saveFieldsAlone(benchmark::State& state)
{
    auto const root = makeTree(static_cast<int>(state.range(0)), 10);
    for (auto _ : state) {
        state.PauseTiming();
        // Every iteration gets new copies, and both their making and their end stay out of the
        // time.
        auto copies = copyFields(root.get());
        state.ResumeTiming();
        std::stringstream stream;
        writeFields(stream, copies);
        state.PauseTiming();
        copies.clear();
        state.ResumeTiming();
    }
}

void loadFieldsAlone(benchmark::State& state)
{
    auto const count = static_cast<int>(state.range(0));
    std::stringstream stream;
    // The tree and the copies are temporaries that are gone after this statement; only the bytes
    // remain. One container per machine is expected, which is why the loop below reads `count` of
    // them.
    writeFields(stream, copyFields(makeTree(count, 10).get()));
    for (auto _ : state) {
        stream.seekg(0);
        QvPersistence::BinaryInArchive archive(stream, 0);
        std::vector<std::unique_ptr<QvData::Container>> copies;
        for (int i = 0; i < count; ++i) {
            // The archive sets this pointer, and the vector then owns the container and deletes
            // it.
            QvData::Container* fields = nullptr;
            archive >> fields;
            copies.emplace_back(fields);
        }
        state.PauseTiming();
        copies.clear();
        state.ResumeTiming();
    }
}

// The same count as in the first tree below, so that the two times can be compared directly.
BENCHMARK(saveFieldsAlone)->Name("save, fields alone")->Arg(10000)->Unit(benchmark::kMillisecond);
// Where both numbers are equal, all the other machines sit directly in the root, which shows how
// the time grows with the members of one object.
BENCHMARK(save<makeTree>)
    ->Name("save, tree of width")
    ->Args({10000, 10})
    ->Args({1000, 10})
    ->Args({2500, 2500})
    ->Args({10000, 10000})
    ->Args({40000, 40000})
    ->Unit(benchmark::kMillisecond);
// Only the depth differs: the 9999 machines below the root form 100 chains in the first case and
// 40 in the second.
BENCHMARK(save<makeChains>)
    ->Name("save, chains of depth")
    ->Args({10000, 100})
    ->Args({10000, 250})
    ->Unit(benchmark::kMillisecond);
BENCHMARK(save<makeInstances>)
    ->Name("save, instances of size")
    ->Args({10000, 10})
    ->Args({1000, 10})
    ->Args({2500, 1})
    ->Args({10000, 1})
    ->Args({40000, 1})
    ->Unit(benchmark::kMillisecond);
BENCHMARK(load<makeInstances>)
    ->Name("load, instances of size")
    ->Args({10000, 10})
    ->Args({1000, 10})
    ->Args({2500, 1})
    ->Args({10000, 1})
    ->Args({40000, 1})
    ->Unit(benchmark::kMillisecond);
BENCHMARK(loadFieldsAlone)->Name("load, fields alone")->Arg(10000)->Unit(benchmark::kMillisecond);
BENCHMARK(load<makeTree>)
    ->Name("load, tree of width")
    ->Args({10000, 10})
    ->Args({1000, 10})
    ->Args({2500, 2500})
    ->Args({10000, 10000})
    ->Args({40000, 40000})
    ->Unit(benchmark::kMillisecond);
BENCHMARK(load<makeChains>)
    ->Name("load, chains of depth")
    ->Args({10000, 100})
    ->Args({10000, 250})
    ->Unit(benchmark::kMillisecond);

} // namespace
