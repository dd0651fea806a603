/*
 * Measures what one ConnectionContainerExtension needs to create, destroy, clone and instantiate
 * its records, and to lose and regain the extension at their far end. Every benchmark goes through
 * measure(), which builds a new Records outside the timing, brings it into its starting state and
 * times a single step on it. The records are reported as items, so the two sizes should show about
 * the same rate as long as the cost per record is constant.
 */
#include "QvPlatform/Log.h"
#include "connections/ConnectionContainerExtension.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/RegisterType.h"
#include "objects/QvObject.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <string>
#include <vector>

using QvContent::ConnectionContainerExtension;
using QvSim::QvExtension;

/// One Connections extension with thousands of records: the time per record must not grow with their number.
namespace {

/// Two extensions of an object with their outputs and inputs connected one by one.
class Records
{
public:
    explicit Records(std::int64_t count)
    {
        Qv::LogSetLevel(Qv::eLogError);
        for (auto const& extension : {m_from, m_to, m_node}) {
            m_object->add(extension.get());
        }
        for (std::int64_t i = 0; i < count; ++i) {
            std::string const name = "value " + std::to_string(i);
            m_sources.push_back(m_from->addOutput(name, QvData::Types::kIntegerType, i));
            m_sinks.push_back(m_to->addInput(name, QvData::Types::kIntegerType, i));
        }
    }

    void create()
    {
        // The constructor fills both vectors in the same loop, so one index gives the output and
        // the input that belong together.
        for (std::size_t i = 0; i < m_sources.size(); ++i) {
            connections.create(m_sources[i], m_sinks[i], false);
        }
    }

    void clone() const { m_object->clone(); }

    void instantiate() const { m_object->instantiate(); }

    void removeSinks() { m_object->remove(m_to.get()); }

    void addSinks() { m_object->add(m_to.get()); }

    /// Destroys the object with all that is in it.
    void end()
    {
        // The extensions are let go first, so that the object holds the last references to them
        // and takes them along when it ends. `connections` refers into m_node and must not be used
        // after this.
        m_from = nullptr;
        m_to = nullptr;
        m_node = nullptr;
        m_object = nullptr;
    }

private:
    static Qv::QvSmartPtr<QvExtension> makeNode()
    {
        auto const& key = ConnectionContainerExtension::kFactoryKey;
        // The factory outlives each Records, so only the first one registers the type and later
        // ones find the key valid.
        if (!QvSim::QvExtensionFactory::isValid(key)) {
            QvSim::registerType<QvExtension, ConnectionContainerExtension>(key);
        }
        return QvSim::QvExtensionFactory::create(key);
    }

    Qv::QvSmartPtr<QvSim::QvObject> m_object{new QvSim::QvObject};
    Qv::QvSmartPtr<QvExtension> m_from{new QvExtension};
    Qv::QvSmartPtr<QvExtension> m_to{new QvExtension};
    Qv::QvSmartPtr<QvExtension> m_node = makeNode();
    std::vector<QvData::FieldBase*> m_sources;
    std::vector<QvData::FieldBase*> m_sinks;

public:
    // Members are initialized in the order of their declaration, so this has to stay below m_node.
    // The cast is unchecked and relies on makeNode() using the key of this very type.
    ConnectionContainerExtension& connections = static_cast<ConnectionContainerExtension&>(*m_node->getIExtension());
};

// `prepare` is a plain function pointer, so only lambdas without captures can be given for it.
template <class Step>
void measure(benchmark::State& state, void (*prepare)(Records&), Step step)
{
    for (auto _ : state) {
        state.PauseTiming();
        auto records = std::make_unique<Records>(state.range(0));
        prepare(*records);
        state.ResumeTiming();
        step(*records);
        state.PauseTiming();
        // Destruction stays out of the time. The timer has to run again afterwards, because the
        // next iteration begins by pausing it.
        records = nullptr;
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void create(benchmark::State& state)
{
    measure(
        state, [](Records&) {}, [](Records& records) { records.create(); });
}

void destroyFirst(benchmark::State& state)
{
    measure(
        state, [](Records& records) { records.create(); },
        [](Records& records) {
            // Taking index 0 each time is the hard case for a list without gaps: if the rest moved
            // up after every removal, 8000 records would cost about 32 million moves. The loop
            // ends when destroy() returns false.
            while (records.connections.destroy(0)) {
            }
        });
}

void clone(benchmark::State& state)
{
    measure(
        state, [](Records& records) { records.create(); }, [](Records& records) { records.clone(); });
}

void instantiate(benchmark::State& state)
{
    measure(
        state, [](Records& records) { records.create(); }, [](Records& records) { records.instantiate(); });
}

/// Every record shows an error.
void removeSinks(benchmark::State& state)
{
    measure(
        state, [](Records& records) { records.create(); }, [](Records& records) { records.removeSinks(); });
}

void returnSinks(benchmark::State& state)
{
    measure(
        state,
        [](Records& records) {
            records.create();
            // Removal belongs to the preparation, so that only the return of the extension is
            // timed.
            records.removeSinks();
        },
        [](Records& records) { records.addSinks(); });
}

void end(benchmark::State& state)
{
    measure(
        state, [](Records& records) { records.create(); }, [](Records& records) { records.end(); });
}

void sizes(benchmark::internal::Benchmark* benchmark)
{
    // With time proportional to the number of records, the second size takes about eight times as
    // long as the first.
    benchmark->Arg(1000)->Arg(8000)->Iterations(1)->Unit(benchmark::kMillisecond);
}

BENCHMARK(create)->Apply(sizes);
BENCHMARK(destroyFirst)->Apply(sizes);
BENCHMARK(clone)->Apply(sizes);
BENCHMARK(instantiate)->Apply(sizes);
BENCHMARK(removeSinks)->Apply(sizes);
BENCHMARK(returnSinks)->Apply(sizes);
BENCHMARK(end)->Apply(sizes);

} // namespace
