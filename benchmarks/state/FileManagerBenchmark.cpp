/*
 * Measures how long the simulation file manager takes to load and unload a file, and what a frame
 * costs when nothing changes. Chain writes a file of connected extensions to the temporary folder
 * and offers load and unload on an application of its own; the two benchmarks that use it time one
 * of these and pause the clock for the other. unchangedObjects lets a single manager publish data
 * and receive it again through a stream in memory.
 */
#include "QvPlatform/Directory.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "connections/ConnectionContainerExtension.h"
#include "extensions/QvExtensionFactory.h"
#include "files/QvObjectSerializer.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <benchmark/benchmark.h>

#include <sstream>
#include <string>
#include <vector>

namespace {

using Matrix = QvMath::Matrix44T<double>;

/// An application, and a file with so many extensions, each connected to the next one.
class Chain
{
public:
    explicit Chain(benchmark::State const& state)
    {
        using QvContent::ConnectionContainerExtension;
        constexpr auto kType = QvData::Types::kDoubleType;
        constexpr auto kLast = QvSim::QvExtension::kLastIndex;
        Qv::LogSetLevel(Qv::eLogError);
        Qv::QvSmartPtr<QvSim::QvObject> const object(new QvSim::QvObject);
        std::vector<QvSim::QvExtension*> links;
        for (std::int64_t i = 0; i < state.range(0); ++i) {
            // The object takes hold of each extension in the next statement; links merely borrows
            // the pointers for connecting them below.
            links.push_back(new QvSim::QvExtension);
            object->add(links.back());
            links.back()->addInput("in", kType, kLast);
            links.back()->addOutput("out", kType, kLast);
        }
        auto const node = QvSim::QvExtensionFactory::create(ConnectionContainerExtension::kFactoryKey);
        object->add(node.get());
        auto& connections = *QvSim::implementationAs<ConnectionContainerExtension>(node.get());
        // Starts at 1 because each step connects an extension to the one before it: 1000
        // extensions give 999 connections, and one or none gives no connection.
        for (std::size_t i = 1; i < links.size(); ++i) {
            connections.create(&links[i - 1]->getOutput("out"), &links[i]->getInput("in"), false);
        }
        // The object built here goes away with the constructor, so what load brings in comes from
        // this file. The path is ready by now because member initializers run before the
        // constructor body.
        QvSim::QvObjectSerializer(object.get()).save(m_path, 0);
    }

    // Uses the same fixed name as unload, which is how unload finds the object again. The
    // benchmarks therefore call the two in turn.
    void load() { getManager().loadObject(m_path, "Chain", Matrix::kIdentity); }
    void unload() { getManager().unloadObject("Chain"); }

private:
    QvSim::QvSimulationFileManager& getManager() { return *m_application->getSimulationFileManager(); }

    Qv::QvSmartPtr<QvSim::QvApplication> m_application = QvSim::QvApplication::create();
    std::string m_path = QvPlatform::Directory(QvPlatform::Directory::kTemporary).file("chain.qvobject").toNativePath();
};

/// What one frame of each process takes when an object is loaded.
void load(benchmark::State& state)
{
    Chain chain(state);
    for (auto _ : state) {
        chain.load();
        // The object has to go before the next iteration can load it under the same name, but that
        // work is not part of the result.
        state.PauseTiming();
        chain.unload();
        state.ResumeTiming();
    }
}

BENCHMARK(load)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

void unload(benchmark::State& state)
{
    Chain chain(state);
    for (auto _ : state) {
        state.PauseTiming();
        chain.load();
        state.ResumeTiming();
        chain.unload();
    }
}

BENCHMARK(unload)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

/// What a master writes and its slaves read in each frame while no object changes.
void unchangedObjects(benchmark::State& state)
{
    Qv::LogSetLevel(Qv::eLogError);
    std::string const path =
        QvPlatform::Directory(QvPlatform::Directory::kTemporary).file("benchmark.qvobject").toNativePath();
    Qv::QvSmartPtr<QvSim::QvObject> const object(new QvSim::QvObject);
    // The object is saved without any children, so the cost measured below depends on the number
    // of loaded objects and not on their content.
    QvSim::QvObjectSerializer(object.get()).save(path, 0);
    auto const application = QvSim::QvApplication::create();
    auto const manager = QvSim::QvSimulationFileManagerImpl::getFrom(application->getApplicationContext());
    for (int i = 0; i < state.range(0); ++i) {
        // All objects come from one file and differ by name, from "Object 0" upwards.
        manager->loadObject(path, "Object " + std::to_string(i), Matrix::kIdentity);
    }
    std::stringstream stream;
    for (auto _ : state) {
        // Writing starts at the beginning again, so the stream is overwritten and does not grow by
        // one message in each iteration.
        stream.seekp(0);
        manager->publishSlaveData(stream);
        stream.seekg(0);
        manager->receiveSlaveData(stream);
        manager->onPostUpdate();
    }
}

// The run with 0 objects shows the fixed cost of a frame, to be subtracted from the others.
BENCHMARK(unchangedObjects)->ArgName("objects")->Arg(0)->Arg(100)->Arg(1000);

} // namespace
