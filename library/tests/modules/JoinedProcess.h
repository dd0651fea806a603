/*
 * Runs an application whose network is a tape that processes read and write. A round of runUntil
 * takes in what the tape has gained since the last read, lets the application update, and writes
 * down what it sent meanwhile. Frames pass through the kinematic channel as text, events through
 * the message channel as bytes. Both directions wait in buffers of the network, which receive
 * fills and send empties.
 */
#pragma once

#include "../application/TestApplication.h"
#include "../events/InMemoryNetwork.h"
#include "../events/Tape.h"
#include "distribution/QvSharedKinematic.h"
#include "distribution/SlaveData.h"

#include <unistd.h>

#include <chrono>
#include <cstdint>
#include <sstream>
#include <string>
#include <vector>

/// An application whose network is the tape. Each one has to be made in a process of its own.
class JoinedProcess
{
public:
    // Reading starts at the tape's present end, so entries written earlier are not replayed to
    // this application.
    JoinedProcess(Tape& tape, QvSim::eCommunicationModel role)
        : m_tape(tape)
        , m_position(tape.getEnd())
        , m_extension(new QvSim::QvExtension)
        , m_network(new Network(m_extension.get()))
    {
        application->setCommunicationModel(role);
        application->add(m_extension.get());
    }

    /// Runs frames until the condition holds, one at least.
    template <class Condition>
    void runUntil(Condition const& condition)
    {
        auto const deadline = std::chrono::steady_clock::now() + std::chrono::minutes(2);
        do {
            receive();
            application->update();
            send();
            usleep(1000);
            // A timeout makes this function return with a fatal failure noted, but the caller goes
            // on, and its condition may not hold.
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
            // Taking the text out hands a frame over once; a second call without a new one returns
            // false.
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
                // Overwrites: of several frames in one read the last remains, while events queue
                // up below.
                m_network->kinematic.incoming.assign(bytes.begin(), bytes.end());
            } else {
                m_network->channel.incoming.emplace_back(entry.eventID, std::to_string(entry.writer), std::move(bytes));
            }
        });
    }

    void send()
    {
        auto& channel = m_network->channel;
        // What was sent at once joins as the last batch, so one loop writes everything.
        channel.batches.push_back(std::exchange(channel.sentAtOnce, {}));
        for (auto const& batch : std::exchange(channel.batches, {})) {
            for (QvSim::QvSimEvent const& event : batch) {
                m_tape.write(Tape::kEvent, event.ID(), event.constData().data(), event.constData().size());
            }
        }
        // Written after the events of the same round. Empty means that no frame was sent.
        std::string const frame = std::exchange(m_network->kinematic.sent, {});
        if (!frame.empty()) {
            m_tape.write(Tape::kFrame, 0, frame.data(), frame.size());
        }
    }

    Tape& m_tape;
    std::size_t m_position;
    // Has to stand before m_network, whose initialiser uses it.
    Qv::QvSmartPtr<QvSim::QvExtension> m_extension;
    Network* m_network;
};
