#pragma once

#include "Dds.h"
#include "EventChannel.h"
#include "KinematicChannel.h"
#include "distribution/NetworkConfiguration.h"
#include "extensions/IExtension.h"

namespace QvSim::Network {

/// Joins the processes of a simulation over DDS. Processes find each other when they have the same simulation id and
/// event channel; the settings are read when the network starts.
///
/// The machine in "OpenDDS Info Repository Address And Port" has to be one that all processes reach: the route to it
/// picks the network interface. With this machine itself, as by default, the simulation stays on it.
class DdsNetwork : public IExtension, public NetworkConfiguration
{
public:
    explicit DdsNetwork(QvExtension* proxy);
    ~DdsNetwork() override;

    bool initialize() override;
    void disableNetwork() override;
    bool enableKinematicChannel(int const& mode) override;
    QvTimeSyncInterface* createTimeSync() override;
    void disableKinematicChannel() override;

    QvSharedEventChannel* getEventChannel() override { return &m_events; }

    QvSharedKinematic* getKinematicChannel() override { return &m_frames; }

    void recreateEventChannel() override;

private:
    void join();
    bool isUp() const { return m_domain.get() != 0; }

    // All DDS things live in the domain, and end before it.
    Entity m_domain;
    Entity m_participant;
    Entity m_eventTopic;
    Entity m_frameTopic;
    // Members, because other classes hold pointers to the channels also while the network is down.
    EventChannel m_events;
    KinematicChannel m_frames;
};

} // namespace QvSim::Network
