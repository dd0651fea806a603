/*
 * Times the registry, references and object trees as the amount of content grows. A shared fixture
 * makes extensions and keeps them in two lists, in the order of making and shuffled, so that
 * lookups and removals don't profit from neighbours in memory or in a list. The fixture holds on
 * to its extensions throughout, so removing them from an object or destroying that object doesn't
 * destroy them. The loops that change something shared undo it before the next iteration.
 */
#include "QvPlatform/Log.h"
#include "extensions/QvSmartInterface.h"
#include "objects/QvContentReference.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <vector>

/// Content in large numbers: each operation has to cost the same among a hundred thousand extensions as among a
/// thousand.

namespace {

using namespace QvSim;
using Extension = Qv::QvSmartPtr<QvExtension>;
using Object = Qv::QvSmartPtr<QvObject>;

/// Many extensions, also in an order that has nothing to do with their making.
class Content
{
public:
    explicit Content(std::int64_t count)
    {
        Qv::LogSetLevel(Qv::eLogWarn);
        for (std::int64_t i = 0; i < count; ++i) {
            extensions.emplace_back(new QvExtension);
            // One name for all of them, so a search by name meets many equal names among the
            // children.
            extensions.back()->setName("Wheel");
        }
        // Copies the pointers, not the extensions: both lists refer to the same ones. The fixed
        // seed below gives the same order in every run.
        shuffled = extensions;
        std::shuffle(shuffled.begin(), shuffled.end(), std::minstd_rand(1));
    }

    // Starts again at the front when the list is used up: with 1000 extensions the 1001st call
    // returns the first again. The list must not be empty, since its size is the divisor.
    QvExtension* next() { return shuffled[m_next++ % shuffled.size()].get(); }

    std::vector<Extension> extensions;
    std::vector<Extension> shuffled;

private:
    std::size_t m_next = 0;
};

void findByID(benchmark::State& state)
{
    Content content(state.range(0));
    for (auto _ : state) {
        benchmark::DoNotOptimize(QvContentRegistry::getExtension(content.next()->getContentID()));
    }
}

void registerAgain(benchmark::State& state)
{
    Content content(state.range(0));
    for (auto _ : state) {
        QvExtension* const extension = content.next();
        // Taking out and putting back leaves the registry at its full size for the next iteration.
        QvContentRegistry::unregisterExtension(extension);
        QvContentRegistry::registerExtension(extension);
    }
}

void referToOneExtension(benchmark::State& state)
{
    Extension const extension(new QvExtension);
    // These stay alive through the timed loop, so the new reference is made and dropped while the
    // extension already has that many others.
    std::vector<QvContentReference> const others(static_cast<std::size_t>(state.range(0)), extension);
    for (auto _ : state) {
        QvContentReference const reference(extension);
        benchmark::DoNotOptimize(&reference);
    }
}

/// The life of an object with many children: each is added and, in another order, removed.
void addAndRemoveChildren(benchmark::State& state)
{
    Content content(state.range(0));
    for (auto _ : state) {
        // Making the object and destroying it are timed too, but by then it has lost the children
        // added here.
        Object const object(new QvObject);
        for (Extension const& extension : content.extensions) {
            object->add(extension);
        }
        for (Extension const& extension : content.shuffled) {
            object->remove(extension);
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void destroyObjectWithChildren(benchmark::State& state)
{
    Content content(state.range(0));
    for (auto _ : state) {
        // The object goes at the end of the iteration with its children still in it. The time
        // includes adding them, so the destruction alone is found by comparison with the benchmark
        // above.
        Object const object(new QvObject);
        for (Extension const& extension : content.extensions) {
            object->add(extension);
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

/// Pools take their members out of the tree and bring them back.
void exchangeChildren(benchmark::State& state)
{
    Content content(state.range(0));
    Object const object(new QvObject);
    for (Extension const& extension : content.extensions) {
        object->add(extension);
    }
    for (auto _ : state) {
        QvExtension* const extension = content.next();
        // With 100 children the object goes to 99, back to 100 with the new one, to 99 and to 100
        // again. The child taken out comes back last, so the set is unchanged, though its order
        // may not be.
        object->remove(extension);
        Extension const added(new QvExtension);
        added->setName("Wheel");
        object->add(added);
        object->remove(added);
        object->add(extension);
    }
}

void findChildByName(benchmark::State& state)
{
    Content content(state.range(0));
    Object const object(new QvObject);
    for (Extension const& extension : content.extensions) {
        object->add(extension);
    }
    for (auto _ : state) {
        benchmark::DoNotOptimize(object->findExtensionByName(content.next()->getName(), false));
    }
}

BENCHMARK(findByID)->Arg(1000)->Arg(100000);
BENCHMARK(registerAgain)->Arg(1000)->Arg(100000);
// The argument counts references to one extension here, not extensions.
BENCHMARK(referToOneExtension)->Arg(10)->Arg(10000);
BENCHMARK(addAndRemoveChildren)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(destroyObjectWithChildren)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(exchangeChildren)->Arg(100)->Arg(10000);
BENCHMARK(findChildByName)->Arg(100)->Arg(10000);

} // namespace
