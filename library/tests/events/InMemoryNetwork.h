/*
 * Provides a network without sockets, for tests that check what is sent to other processes and
 * what arrives from them. InMemoryNetwork hands its configuration to the dispatcher, which gets
 * the channel from there. Sent events collect in the channel's vectors, separately for single
 * events and batches, and received ones come from a vector that the test fills.
 */
#pragma once

#include "QvPlatform/Log.h"
#include "distribution/NetworkConfiguration.h"
#include "distribution/QvSharedEventChannel.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "extensions/IExtension.h"
#include "extensions/QvSmartInterface.h"

#include <utility>
#include <vector>

/// A network whose other end is the test, which sees the sent events and provides the received ones.
class InMemoryEventChannel : public QvSim::QvSharedEventChannel
{
public:
    void sendEventImplementation(QvSim::QvSimEvent const& event) override
    {
        // If an error hook throws from LogError, the event is not recorded.
        if (isBroken) {
            Qv::LogError("The network is gone.\n");
        }
        sentAtOnce.push_back(event);
    }

    void sendEventsImplementation(std::vector<QvSim::QvSimEvent> const& events) override { batches.push_back(events); }

    void receiveEventsImplementation(std::vector<QvSim::QvSimEvent>& events) override
    {
        // Takes the events out of incoming before handing them on, so each is received once.
        for (QvSim::QvSimEvent const& event : std::exchange(incoming, {})) {
            events.push_back(event);
        }
    }

    bool isBroken = false;
    std::vector<QvSim::QvSimEvent> incoming;
    std::vector<QvSim::QvSimEvent> sentAtOnce;
    std::vector<std::vector<QvSim::QvSimEvent>> batches;
};

class InMemoryNetworkConfiguration : public QvSim::IExtension, public QvSim::NetworkConfiguration
{
public:
    explicit InMemoryNetworkConfiguration(QvSim::QvExtension* proxy)
        : QvSim::IExtension(proxy, 0)
        , QvSim::NetworkConfiguration(proxy)
    {
    }

    bool initialize() override { return true; }

    void disableNetwork() override {}

    bool enableKinematicChannel(int const&) override { return true; }

    QvSim::QvTimeSyncInterface* createTimeSync() override { return nullptr; }

    void disableKinematicChannel() override {}

    QvSim::QvSharedEventChannel* getEventChannel() override { return &channel; }

    QvSim::QvSharedKinematic* getKinematicChannel() override { return nullptr; }

    void recreateEventChannel() override {}

    InMemoryEventChannel channel;
};

/// Connects the dispatcher with an in-memory network for as long as it lives.
class InMemoryNetwork
{
public:
    InMemoryNetwork()
        : m_extension(new QvSim::QvExtension)
        , m_configuration(new InMemoryNetworkConfiguration(m_extension.get()))
    {
        QvSim::QvEventDispatcher::_setNetworkConfiguration(
            QvSim::QvSmartInterface<QvSim::NetworkConfiguration>(m_extension));
    }

    // Runs before m_extension is released, so the dispatcher is disconnected while the
    // configuration's extension is still held.
    ~InMemoryNetwork() { QvSim::QvEventDispatcher::_setNetworkConfiguration({}); }

    // The destructor of a copy would disconnect the network while the original is still in use.
    InMemoryNetwork(InMemoryNetwork const&) = delete;
    InMemoryNetwork& operator=(InMemoryNetwork const&) = delete;

    InMemoryEventChannel& channel() { return m_configuration->channel; }

private:
    // Has to be declared before m_configuration, whose initializer uses it.
    Qv::QvSmartPtr<QvSim::QvExtension> m_extension;
    // Not deleted here. It is used for as long as m_extension is held.
    InMemoryNetworkConfiguration* m_configuration;
};
