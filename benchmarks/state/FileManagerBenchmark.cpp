#include "QvPlatform/Directory.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "files/QvObjectSerializer.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <benchmark/benchmark.h>

#include <sstream>
#include <string>

namespace {

/// What a master writes and its slaves read in each frame while no object changes.
void unchangedObjects(benchmark::State& state)
{
    Qv::LogSetLevel(Qv::eLogError);
    std::string const path =
        QvPlatform::Directory(QvPlatform::Directory::kTemporary).file("benchmark.qvobject").toNativePath();
    Qv::QvSmartPtr<QvSim::QvObject> const object(new QvSim::QvObject);
    QvSim::QvObjectSerializer(object.get()).save(path, 0);
    auto const application = QvSim::QvApplication::create();
    auto const manager = QvSim::QvSimulationFileManagerImpl::getFrom(application->getApplicationContext());
    for (int i = 0; i < state.range(0); ++i) {
        manager->loadObject(path, "Object " + std::to_string(i), QvMath::Matrix44T<double>::kIdentity);
    }
    std::stringstream stream;
    for (auto _ : state) {
        stream.seekp(0);
        manager->publishSlaveData(stream);
        stream.seekg(0);
        manager->receiveSlaveData(stream);
        manager->onPostUpdate();
    }
}

BENCHMARK(unchangedObjects)->ArgName("objects")->Arg(0)->Arg(100)->Arg(1000);

} // namespace
