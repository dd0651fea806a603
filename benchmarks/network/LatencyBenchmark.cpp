/*
 * Times how long a value takes from a master application to a slave application in another
 * process. The process forks, and each side builds its own member with the same network settings
 * and the same content. The slave runs frames without pause and writes the integer it sees into
 * shared memory, where the master waits for it. A first exchange before the timed loop makes sure
 * that the two are connected.
 */
#include "Qv/QvConnectionFactory.h"
#include "QvData/FieldBase.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "distribution/NetworkConfiguration.h"
#include "extensions/QvExtensionFactory.h"

#include <atomic>
#include <benchmark/benchmark.h>
#include <new>
#include <sys/mman.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace QvSim;

namespace {

/// One process of a simulation on this machine, which shows each frame as soon as it can.
class Member
{
public:
    explicit Member(eCommunicationModel role)
    {
        Qv::LogSetLevel(Qv::eLogError);
        m_application->getApplicationContext().getData()->m_syncMode = eSynchronizationMode::kSyncOff;
        m_application->setCommunicationModel(role);
        auto const network = QvExtensionFactory::create(NetworkConfiguration::kFactoryKey);
        auto& settings = *implementationAs<NetworkConfiguration>(network.get());
        settings.setSimulationID(77);
        settings.m_timeSynchronisation.m_mode = NetworkConfiguration::eTimeSyncMode::kNoTimeSync;
        m_application->add(network.get());

        Qv::QvSmartPtr<QvExtension> const pump(new QvExtension);
        // Both processes make this extension for themselves; the fixed ID makes it the same
        // content on either side.
        pump->_setContentID(QvContentID::createFromWords(1, 2));
        flow = pump->addOutput("flow", QvData::Types::kIntegerType, QvExtension::kLastIndex);
        QvData::FieldBase* const shown = pump->addInput("flow", QvData::Types::kIntegerType, QvExtension::kLastIndex);
        Qv::QvConnectionFactory::_create(flow, shown, true);
        m_application->add(pump.get());
    }

    void update() { m_application->update(); }

    QvData::FieldBase* flow;

private:
    Qv::QvSmartPtr<QvApplication> const m_application = QvApplication::create();
};

/// From a new value on the master until the frame of the slave that shows it has ended: a frame of each and the way
/// between them.
void valueReachesASlave(benchmark::State& state)
{
    constexpr int kEnd = -1;
    // Mapped as shared before the fork, so both processes see the same two atomics: shown for the
    // way back from the slave and request for the order to stop.
    void* const shared =
        mmap(nullptr, 2 * sizeof(std::atomic<int>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    auto& shown = *new (shared) std::atomic<int>(0);
    auto& request = *new (static_cast<std::atomic<int>*>(shared) + 1) std::atomic<int>(0);
    // Forks before either member exists, since a child gets a copy of the calling thread but of no
    // other.
    pid_t const slave = fork();
    if (slave == 0) {
        Member member(eCommunicationModel::kSlave);
        while (request != kEnd) {
            member.update();
            shown = member.flow->toInteger();
        }
        // Leaves without exit handlers and without flushing output buffers copied from the parent,
        // which would otherwise be written twice.
        _exit(0);
    }

    {
        Member master(eCommunicationModel::kMaster);
        int value = 0;
        // The processes have to find each other first.
        for (++value; shown != value; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
            master.flow->setValue(value);
            master.update();
        }
        for (auto _ : state) {
            // Each value is new, so seeing it in shown proves that this very change has arrived.
            // The timed values run from 2 to 2001 and don't meet kEnd.
            master.flow->setValue(++value);
            master.update();
            // Spins instead of sleeping, as the time to wake up would be added to the latency.
            while (shown != value) {
            }
        }
        request = kEnd;
    }
    waitpid(slave, nullptr, 0);
    munmap(shared, 2 * sizeof(std::atomic<int>));
}

// The fixed number of iterations avoids trial runs, which would fork and connect anew. Real time
// is used because the work of the slave doesn't count as CPU time of this process.
BENCHMARK(valueReachesASlave)->Iterations(2000)->UseRealTime()->Unit(benchmark::kMicrosecond);

} // namespace
