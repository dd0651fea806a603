#pragma once

#include "../application/TestApplication.h"
#include "../events/InMemoryNetwork.h"
#include "../events/Tape.h"
#include "QvPlatform/Clock.h"
#include "application/QvApplication.h"
#include "events/EventManagerInternal.h"
#include "monitoring/ProcessMonitorModule.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <map>
#include <new>
#include <set>
#include <string>
#include <utility>
#include <vector>

/// Runs a part of a test in several processes, each with an application: one is the master, 0, the others are slaves.
/// Their events reach each other through shared memory, in the order of sending, and their clocks stand still.
///
/// Every process goes through the whole part, and what it expects holds in each. What others may notice stands in in(),
/// in join() or in frame(): these happen one after the other, in the order of the text.
///
/// The test itself must make no application and no threads.
class JoinedApplications
{
public:
    static void run(int count, std::function<void(JoinedApplications&)> const& part)
    {
        Tape tape;
        auto* const memory =
            new (mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)) Shared;
        std::fflush(nullptr);
        std::vector<pid_t> processes;
        for (int self = 0; self < count; ++self) {
            processes.push_back(fork());
            if (processes.back() == 0) {
                {
                    JoinedApplications applications(*memory, tape, self);
                    part(applications);
                    for (int process = 0; process < count; ++process) {
                        applications.in(process, [&] { applications.m_application = nullptr; });
                    }
                }
                std::exit(testing::Test::HasFailure() ? EXIT_FAILURE : EXIT_SUCCESS);
            }
        }
        for (pid_t const process : processes) {
            int status = 0;
            waitpid(process, &status, 0);
            EXPECT_EQ(status, 0) << "in process " << process;
        }
        munmap(memory, sizeof(Shared));
    }

    QvSim::QvApplication& application() { return *m_application; }

    bool is(int process) const { return m_self == process; }

    /// The call happens in one process.
    void in(int process, std::function<void()> const& call)
    {
        if (m_self == process) {
            awaitTurn();
            call();
            ++m_shared.turn;
        }
        ++m_turn;
    }

    /// In one after the other of those that have joined.
    void everywhere(std::function<void()> const& call)
    {
        for (int const process : m_joined) {
            in(process, call);
        }
    }

    void frame()
    {
        everywhere([&] { m_application->update(); });
    }

    /// From here on the process hears the others, and all know of each other.
    void join(int process)
    {
        in(process, [&] { connect(); });
        m_joined.insert(process);
        everywhere([&] {
            auto const info = QvSim::Monitoring::QvProcessInfo::currentProcess(m_application.get(), 0, 0, 0);
            QvSim::EventManagerInternal::sendEventRemotely(
                QvSim::Monitoring::ProcessMonitorModule::kSpontaneousAliveNoticeEvent, info.toEventData());
        });
        frame();
        frame();
    }

    void joinAll(int count)
    {
        for (int process = 0; process < count; ++process) {
            join(process);
        }
    }

    void leave(int process)
    {
        in(process, [&] { m_application = nullptr; });
        m_joined.erase(process);
    }

    /// The others hear nothing more of it.
    void crash(int process) { m_joined.erase(process); }

    /// What the others have sent so far does not arrive here.
    void loseEvents() { m_network->loseEvents(); }

    /// Which of the processes has the id "host:4711".
    int find(std::string const& id) const
    {
        for (int process = 0; process < kMostProcesses; ++process) {
            if (id.ends_with(":" + std::to_string(m_shared.ids[process]))) {
                return process;
            }
        }
        return -1;
    }

    QvPlatform::ManualClock clock;

private:
    static constexpr int kMostProcesses = 8;

    struct Shared
    {
        std::atomic<int> turn = 0;
        std::atomic<int> ids[kMostProcesses] = {};
    };

    class Channel : public QvSim::QvSharedEventChannel
    {
    public:
        explicit Channel(Tape& tape)
            : m_tape(tape)
            , m_position(tape.getEnd())
        {
        }

        void sendEventImplementation(QvSim::QvSimEvent const& event) override
        {
            m_tape.write(Tape::kEvent, event.ID(), event.constData().data(), event.constData().size());
        }

        void sendEventsImplementation(std::vector<QvSim::QvSimEvent> const& events) override
        {
            for (auto const& event : events) {
                sendEventImplementation(event);
            }
        }

        void receiveEventsImplementation(std::vector<QvSim::QvSimEvent>& events) override
        {
            m_tape.read(m_position, [&](Tape::Entry const& entry, std::vector<std::uint8_t> bytes) {
                events.emplace_back(entry.eventID, std::to_string(entry.writer), std::move(bytes));
            });
        }

        void loseEvents() { m_position = m_tape.getEnd(); }

    private:
        Tape& m_tape;
        std::size_t m_position;
    };

    class Network : public InMemoryNetworkConfiguration
    {
    public:
        Network(QvSim::QvExtension* proxy, Tape& tape)
            : InMemoryNetworkConfiguration(proxy)
            , m_channel(tape)
        {
        }

        QvSim::QvSharedEventChannel* getEventChannel() override { return &m_channel; }

        void loseEvents() { m_channel.loseEvents(); }

    private:
        Channel m_channel;
    };

    JoinedApplications(Shared& shared, Tape& tape, int self)
        : m_shared(shared)
        , m_tape(tape)
        , m_self(self)
    {
        m_shared.ids[self] = getpid();
        m_application->setCommunicationModel(
            self == 0 ? QvSim::eCommunicationModel::kMaster : QvSim::eCommunicationModel::kSlave);
    }

    void connect()
    {
        Qv::QvSmartPtr<QvSim::QvExtension> const extension(new QvSim::QvExtension);
        m_network = new Network(extension.get(), m_tape);
        m_application->add(extension.get());
    }

    void awaitTurn() const
    {
        for (int tries = 0; m_shared.turn < m_turn; ++tries) {
            if (tries == 1'000'000) {
                std::fprintf(stderr, "Process %d has waited for the others for too long.\n", m_self);
                std::abort();
            }
            usleep(100);
        }
    }

    Shared& m_shared;
    Tape& m_tape;
    int const m_self;
    int m_turn = 0;
    std::set<int> m_joined;
    Network* m_network = nullptr;
    TestApplication m_application;
};
