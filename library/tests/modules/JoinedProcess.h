#pragma once

#include "../application/TestApplication.h"
#include "../events/InMemoryNetwork.h"
#include "Processes.h"
#include "distribution/QvSharedKinematic.h"
#include "distribution/SlaveData.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <new>
#include <sstream>
#include <string>
#include <vector>

/// All that the processes of a test tell each other, in one order, in memory that they share.
class Tape
{
public:
    enum Kind : std::uint32_t
    {
        kEvent,
        kFrame
    };

    struct Entry
    {
        /// 0 until the entry is complete.
        std::atomic<std::uint32_t> size;
        Kind kind;
        pid_t writer;
        std::int32_t eventID;
    };

    Tape()
        : m_memory(static_cast<char*>(
              mmap(nullptr, kCapacity, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0)))
        , m_end(new (m_memory) std::atomic<std::size_t>(sizeof(std::atomic<std::size_t>)))
    {
    }

    ~Tape() { munmap(m_memory, kCapacity); }

    Tape(Tape const&) = delete;
    Tape& operator=(Tape const&) = delete;

    std::size_t getEnd() const { return *m_end; }

    void write(Kind kind, std::int32_t eventID, void const* bytes, std::size_t count)
    {
        std::size_t const position = m_end->fetch_add(sizeOf(count));
        ASSERT_LE(position + sizeOf(count), kCapacity);
        auto* const entry = new (m_memory + position) Entry{0, kind, getpid(), eventID};
        std::copy_n(static_cast<char const*>(bytes), count, m_memory + position + sizeof(Entry));
        entry->size = static_cast<std::uint32_t>(count) + 1;
    }

    /// Calls the reader with what the others have written since, and its bytes.
    template <class Reader>
    void read(std::size_t& position, Reader const& reader) const
    {
        while (position < *m_end) {
            auto const& entry = *reinterpret_cast<Entry const*>(m_memory + position);
            std::size_t const size = entry.size;
            if (size == 0) {
                return;
            }
            auto const* const bytes = reinterpret_cast<std::uint8_t const*>(&entry + 1);
            if (entry.writer != getpid()) {
                reader(entry, std::vector<std::uint8_t>(bytes, bytes + size - 1));
            }
            position += sizeOf(size - 1);
        }
    }

private:
    static constexpr std::size_t kCapacity = std::size_t(1) << 30;

    static std::size_t sizeOf(std::size_t count) { return (sizeof(Entry) + count + 7) / 8 * 8; }

    char* m_memory;
    std::atomic<std::size_t>* m_end;
};

/// An application whose network is the tape. Made in a process of its own.
class JoinedProcess
{
public:
    JoinedProcess(Tape& tape, QvSim::eCommunicationModel role)
        : m_tape(tape)
        , m_position(tape.getEnd())
        , m_extension(new QvSim::QvExtension)
        , m_network(new Network(m_extension.get()))
    {
        application->setCommunicationModel(role);
        application->add(m_extension.get());
    }

    /// Runs frames until then, one at least.
    template <class Condition>
    void runUntil(Condition const& condition)
    {
        auto const deadline = std::chrono::steady_clock::now() + std::chrono::minutes(2);
        do {
            receive();
            application->update();
            send();
            usleep(1000);
            ASSERT_LT(std::chrono::steady_clock::now(), deadline);
        } while (!condition());
    }

    TestApplication application;

private:
    class Kinematic : public QvSim::QvSharedKinematic
    {
    public:
        QvSim::SlaveData* getSlaveDataBuffer() override { return nullptr; }

        void sendSlaveData(QvSim::SlaveData* frame) override
        {
            std::ostringstream stream;
            stream << *frame;
            sent = stream.str();
        }

        bool receiveSlaveData(QvSim::SlaveData* frame) override
        {
            std::istringstream stream(std::exchange(incoming, {}));
            return !stream.str().empty() && stream >> *frame;
        }

        bool receiveSlaveDataAt(QvSim::SlaveData* frame, double) override { return receiveSlaveData(frame); }

        std::int64_t getLastReceiveTime() override { return 0; }

        std::int64_t getLastSendTime() override { return 0; }

        std::string sent;
        std::string incoming;
    };

    struct Network : InMemoryNetworkConfiguration
    {
        using InMemoryNetworkConfiguration::InMemoryNetworkConfiguration;

        QvSim::QvSharedKinematic* getKinematicChannel() override { return &kinematic; }

        Kinematic kinematic;
    };

    void receive()
    {
        m_tape.read(m_position, [this](Tape::Entry const& entry, std::vector<std::uint8_t> bytes) {
            if (entry.kind == Tape::kFrame) {
                m_network->kinematic.incoming.assign(bytes.begin(), bytes.end());
            } else {
                m_network->channel.incoming.emplace_back(entry.eventID, std::to_string(entry.writer), std::move(bytes));
            }
        });
    }

    void send()
    {
        auto& channel = m_network->channel;
        channel.batches.push_back(std::exchange(channel.sentAtOnce, {}));
        for (auto const& batch : std::exchange(channel.batches, {})) {
            for (QvSim::QvSimEvent const& event : batch) {
                m_tape.write(Tape::kEvent, event.ID(), event.constData().data(), event.constData().size());
            }
        }
        std::string const frame = std::exchange(m_network->kinematic.sent, {});
        if (!frame.empty()) {
            m_tape.write(Tape::kFrame, 0, frame.data(), frame.size());
        }
    }

    Tape& m_tape;
    std::size_t m_position;
    Qv::QvSmartPtr<QvSim::QvExtension> m_extension;
    Network* m_network;
};
