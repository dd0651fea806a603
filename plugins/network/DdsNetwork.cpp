#include "DdsNetwork.h"

#include "Addresses.h"
#include "QvPlatform/Log.h"
#include "application/SimulatorMonitor.h"
#include "distribution/QvTimeSyncConfig.h"
#include "distribution/QvTimeSyncFactory.h"
#include "distribution/QvTimeSyncInterface.h"
#include "distribution/VectorSerializer.h"

#include <exception>
#include <memory>
#include <string>

namespace QvSim::Network {

namespace {

constexpr char kThisMachine[] = "127.0.0.1";
/// Also this machine: the shared clock takes 127.0.0.1 for "any interface".
constexpr char kLoopbackOnly[] = "127.0.0.2";

/// Ports below this one need special rights: such a number counts from kFirstTimePort on.
constexpr std::uint16_t kFirstFreePort = 1024;
constexpr std::uint16_t kFirstTimePort = 31110;

/// The same for all processes, because the ports are computed from it.
constexpr dds_domainid_t kDomain = 31;

/// A number for each network of this process: one may start before the last one has ended.
dds_domainid_t nextLocalDomain()
{
    static dds_domainid_t sNext = kDomain;
    return sNext++;
}

/// The settings of Cyclone DDS. Processes meet only where the tag is the same.
std::string domainSettings(
    std::string const& ownAddress, std::string const& tag, std::string const& eventGroup, std::string const& frameGroup)
{
    std::string settings =
        "<General><Interfaces><NetworkInterface address=\"" + ownAddress +
        "\" multicast=\"true\"/></Interfaces><MaxMessageSize>65500B</MaxMessageSize>"
        "<FragmentSize>60000B</FragmentSize></General>"
        "<Discovery><ExternalDomainId>" +
        std::to_string(kDomain) + "</ExternalDomainId><Tag>" + tag + "</Tag><SPDPMulticastAddress>" + eventGroup +
        "</SPDPMulticastAddress></Discovery>"
        // So much may wait for the answer of one process before the others have to wait as well: a process that was
        // killed is only noticed after 10 s.
        "<Internal><Watermarks><WhcHigh>10MB</WhcHigh><WhcHighInit>10MB</WhcHighInit><WhcAdaptive>false</WhcAdaptive>"
        "</Watermarks><SocketReceiveBufferSize max=\"16MB\"/></Internal>";
    if (frameGroup != eventGroup) {
        settings += "<Partitioning><NetworkPartitions><NetworkPartition Name=\"Frames\" Address=\"" + frameGroup +
                    "\"/></NetworkPartitions><PartitionMappings><PartitionMapping NetworkPartition=\"Frames\" "
                    "DCPSPartitionTopic=\"*.Frames\"/></PartitionMappings></Partitioning>";
    }
    return settings;
}

/// A shared clock that hands each reading to the frame channel, which sends it with the next frame.
class FrameClock : public QvTimeSyncInterface
{
public:
    FrameClock(QvTimeSyncInterface* clock, KinematicChannel& frames)
        : m_clock(clock)
        , m_frames(frames)
    {
    }

    double getTime() const override
    {
        double const time = m_clock->getTime();
        m_frames.setClockReading(time);
        return time;
    }

    void setTime(double time) override { m_clock->setTime(time); }

    int getType() const override { return m_clock->getType(); }

private:
    std::unique_ptr<QvTimeSyncInterface> m_clock;
    KinematicChannel& m_frames;
};

} // namespace

DdsNetwork::DdsNetwork(QvExtension* proxy)
    : IExtension(proxy, 1)
    , NetworkConfiguration(proxy)
{
    m_debugTools.m_enableChannelsDebug.addObserver([this](bool enable) {
        m_events.setDebugging(enable);
        m_frames.setDebugging(enable);
    });
    auto const setDump = [this](QvData::FieldBase const&) {
        QvSerializationUtils::VectorSerializer::enableInitialVectorContentDump(
            m_debugTools.m_enableDebugInitialVectorData.getValue(), m_debugTools.m_initialVectorDataFilter.getValue());
    };
    m_debugTools.m_enableDebugInitialVectorData.addObserver(setDump);
    m_debugTools.m_initialVectorDataFilter.addObserver(setDump);
}

DdsNetwork::~DdsNetwork() = default;

bool DdsNetwork::initialize()
{
    try {
        join();
        return true;
    } catch (std::exception const& error) {
        Qv::LogWarn("The network \"%s\" does not start: %s\n", getName().c_str(), error.what());
        disableNetwork();
        return false;
    }
}

void DdsNetwork::join()
{
    std::string const address = ownAddressTowards(m_infoRepositoryAddress.getValue());
    GroupAddress const events = readGroupAddress(m_eventChannel.m_address.getValue());
    GroupAddress const frames = readGroupAddress(m_kinematicChannel.m_address.getValue());
    m_localAddress = address;
    std::string const tag =
        std::to_string(m_simulationID.getValue()) + " " + events.group + ":" + std::to_string(events.number);
    std::string const settings = domainSettings(address, tag, events.group, frames.group);
    dds_domainid_t const domain = nextLocalDomain();
    m_domain = Entity(dds_create_domain(domain, settings.c_str()));
    m_participant = Entity(dds_create_participant(domain, nullptr, nullptr));
    m_eventTopic = makeTopic(m_participant, "Events");
    m_frameTopic = makeTopic(m_participant, "Frames");
    m_events.open(m_eventTopic);
}

void DdsNetwork::disableNetwork()
{
    m_frames.close();
    m_events.close();
    m_frameTopic = Entity();
    m_eventTopic = Entity();
    m_participant = Entity();
    m_domain = Entity();
}

bool DdsNetwork::enableKinematicChannel(int const&)
{
    if (isUp()) {
        m_frames.open(m_frameTopic, getApplicationContext());
    }
    return isUp();
}

void DdsNetwork::disableKinematicChannel()
{
    m_frames.close();
}

QvTimeSyncInterface* DdsNetwork::createTimeSync()
{
    bool const isMaster = getApplicationContext().getSimulatorMonitor()->isMaster();
    eTimeSyncMode const mode = m_timeSynchronisation.m_mode.getValue();
    // With external time a slave's clock would move only when a frame is shown, and a frame is shown only when the
    // clock has moved. So a slave gets no clock and shows frames as they come.
    if (!isUp() || (mode == eTimeSyncMode::kExternalTimeSync && !isMaster)) {
        return nullptr;
    }
    GroupAddress const address = readGroupAddress(m_timeSynchronisation.m_address.getValue());
    std::uint16_t const port = address.number < kFirstFreePort ? kFirstTimePort + address.number : address.number;
    std::string const& interface = m_localAddress.getValue();
    QvTimeSyncConfig const config{.mode = static_cast<std::uint32_t>(mode),
        .channelAddress = address.group,
        .port = port,
        .interfaceAddress = interface == kThisMachine ? kLoopbackOnly : interface,
        .offset = m_timeSynchronisation.m_offset.getValue(),
        .period = m_timeSynchronisation.m_period.getValue()};
    ApplicationContext const context = getApplicationContext();
    QvTimeSyncInterface* const clock =
        QvTimeSyncFactory::createTimeSync(isMaster, config, context.getProfiler(), context.getSimulationTimeStep());
    return clock ? new FrameClock(clock, m_frames) : nullptr;
}

void DdsNetwork::recreateEventChannel()
{
    if (isUp()) {
        m_events.open(m_eventTopic);
    }
}

} // namespace QvSim::Network
