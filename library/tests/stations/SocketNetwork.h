#pragma once

#include "../events/InMemoryNetwork.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <string>
#include <vector>

/// One end of a wire that carries events between two processes of a test.
class SocketEventChannel : public QvSim::QvSharedEventChannel
{
public:
    /// The processes of a test share the identity of the one that has started them: the wire knows better.
    SocketEventChannel(int socket, std::string peer)
        : m_socket(socket)
        , m_peer(std::move(peer))
    {
        // Who comes later has not heard what was said before.
        std::vector<QvSim::QvSimEvent> missed;
        receiveEventsImplementation(missed);
    }

    void sendEventImplementation(QvSim::QvSimEvent const& event) override
    {
        std::int32_t const id = event.ID();
        std::vector<std::uint8_t> packet(sizeof id);
        std::memcpy(packet.data(), &id, sizeof id);
        packet.insert(packet.end(), event.constData().begin(), event.constData().end());
        // Fails once the other process has ended.
        send(m_socket, packet.data(), packet.size(), MSG_NOSIGNAL);
    }

    void sendEventsImplementation(std::vector<QvSim::QvSimEvent> const& events) override
    {
        for (QvSim::QvSimEvent const& event : events) {
            sendEventImplementation(event);
        }
    }

    void receiveEventsImplementation(std::vector<QvSim::QvSimEvent>& events) override
    {
        std::vector<std::uint8_t> packet(1 << 20);
        for (ssize_t size; (size = recv(m_socket, packet.data(), packet.size(), MSG_DONTWAIT)) > 0;) {
            std::int32_t id = 0;
            std::memcpy(&id, packet.data(), sizeof id);
            events.emplace_back(id, m_peer, std::vector(packet.begin() + sizeof id, packet.begin() + size));
        }
    }

private:
    int m_socket;
    std::string m_peer;
};

class SocketNetworkConfiguration : public InMemoryNetworkConfiguration
{
public:
    SocketNetworkConfiguration(QvSim::QvExtension* proxy, int socket, std::string peer)
        : InMemoryNetworkConfiguration(proxy)
        , m_channel(socket, std::move(peer))
    {
    }

    QvSim::QvSharedEventChannel* getEventChannel() override { return &m_channel; }

private:
    SocketEventChannel m_channel;
};

/// To be made before the processes.
class Wire
{
public:
    Wire() { EXPECT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, m_ends.data()), 0); }

    ~Wire()
    {
        for (int const end : m_ends) {
            close(end);
        }
    }

    Wire(Wire const&) = delete;
    Wire& operator=(Wire const&) = delete;

    /// For one of the processes: 0 or 1.
    Qv::QvSmartPtr<QvSim::QvExtension> connect(int end) const
    {
        Qv::QvSmartPtr<QvSim::QvExtension> network(new QvSim::QvExtension);
        new SocketNetworkConfiguration(network.get(), m_ends[end], "process " + std::to_string(1 - end));
        return network;
    }

private:
    std::array<int, 2> m_ends;
};
