/*
 * Declares the network settings of a simulation as fields of its extension and derives the channel
 * addresses from the simulation ID. The kinematic channel, the event channel and the time
 * synchronisation share the host part and differ in the number after the colon. The constructor
 * fills in the addresses of a fixed first ID, and setSimulationID() replaces the ID and the three
 * addresses together.
 */
#include "distribution/NetworkConfiguration.h"

#include "Qv/QvEnum.h"
#include "QvPlatform/Log.h"
#include "extensions/QvExtension.h"
#include "extensions/TypeUuids.h"

#include <cstdio>

namespace QvSim {

QvFactoryKey const NetworkConfiguration::kFactoryKey{
    QvUuid(TypeUuids::kNetworkConfiguration), "Network", "Configuration", "QvSimNetworkOpenDDS"};

namespace {

using eTimeSyncMode = NetworkConfiguration::eTimeSyncMode;

// The name stands in files.
Qv::QvEnum::Register const sTimeSyncModes(
    QvEnumTable::EnumType(&typeid(eTimeSyncMode), "QvSim::Network::NetworkConfigurationImplementation::eTimeSyncMode")
        .addValue(eTimeSyncMode::kNoTimeSync, "No Time Sync")
        .addValue(eTimeSyncMode::kNetworkTimeSync, "Network Time Sync")
        .addValue(eTimeSyncMode::kExternalTimeSync, "External Time Sync"));

/// The last number of an address tells the channels of one simulation apart.
constexpr int kKinematicChannelNumber = 1;
// Must differ from the numbers of the other two, or they would share one address.
constexpr int kEventChannelNumber = 2;
constexpr int kTimeSynchronisationNumber = 3;

/// The addresses that a configuration has until it is given a simulation id are those of this one.
constexpr int kFirstAddressesID = 257;

// The high byte of the ID becomes the third number of the host and the low byte the fourth. 1000
// is 3 * 256 + 232 and gives 3 and 232; 257 gives 1 and 1. Different IDs from 1 to 65535 therefore
// give different hosts.
std::string channelAddress(int simulationID, int channelNumber)
{
    // The longest host and the colon take 16 characters and an int at most 11, so 28 bytes are
    // enough with the final zero.
    char text[32];
    std::snprintf(text, sizeof text, "239.192.%d.%d:%d", simulationID >> 8 & 0xFF, simulationID & 0xFF, channelNumber);
    return text;
}

} // namespace

// The address starts empty because this type serves both channels and does not know its number.
// The configuration fills it in.
NetworkConfiguration::NetworkChannel::NetworkChannel(Qv::QvID const& id, QvData::Container* parent)
    : QvData::Container(id, parent)
    , m_address("Multicast Address And Port", std::string(), this)
{
}

NetworkConfiguration::NetworkChannel::~NetworkChannel() = default;

NetworkConfiguration::TimeSynchronisation::TimeSynchronisation(Qv::QvID const& id, QvData::Container* parent)
    : QvData::Container(id, parent)
    , m_mode("Mode", eTimeSyncMode::kNetworkTimeSync, this)
    , m_address("Address and Port", channelAddress(kFirstAddressesID, kTimeSynchronisationNumber), this)
    , m_period("Period", 0.1, this)
    , m_offset("Offset", 0.05, this)
{
}

NetworkConfiguration::TimeSynchronisation::~TimeSynchronisation() = default;

NetworkConfiguration::DebugTools::DebugTools(Qv::QvID const& id, QvData::Container* parent)
    : QvData::Container(id, parent)
    , m_enableChannelsDebug("Enable Channels Debug", false, this)
    , m_enableDebugInitialVectorData("Enable Debug Initial Vector Data", false, this)
    , m_initialVectorDataFilter("Initial Vector Data Filter", std::string(), this)
{
    m_enableChannelsDebug.setDescription("Enable/disable debug on the kinematic channel and the event channel.");
}

NetworkConfiguration::DebugTools::~DebugTools() = default;

NetworkConfiguration::NetworkConfiguration(QvExtension* extension)
    : m_localAddress("Local IP Address", std::string(), extension->getOutputContainer())
    , m_simulationID("Simulation ID", 1u, extension->getParameterContainer())
    , m_eventChannel("Event Channel", extension->getParameterContainer())
    , m_kinematicChannel("Kinematic Channel", extension->getParameterContainer())
    , m_timeSynchronisation("Time Synchronization", extension->getParameterContainer())
    , m_infoRepositoryAddress("OpenDDS Info Repository Address And Port", std::string("127.0.0.1:31110"),
          extension->getParameterContainer())
    , m_debugTools("Debug", extension->getParameterContainer())
{
    // Until setSimulationID() is called, the ID field says 1 while the addresses are those of 257.
    // Calling it with 1 changes the third number of the hosts from 1 to 0.
    m_eventChannel.m_address = channelAddress(kFirstAddressesID, kEventChannelNumber);
    m_kinematicChannel.m_address = channelAddress(kFirstAddressesID, kKinematicChannelNumber);
}

NetworkConfiguration::~NetworkConfiguration() = default;

void NetworkConfiguration::setSimulationID(int id)
{
    if (id < 1 || id > 65535) {
        Qv::LogError("NetworkConfiguration: Invalide simulation ID specified %d (valid range is 1-65535)\n", id);
    }
    m_simulationID = static_cast<unsigned int>(id);
    m_kinematicChannel.m_address = channelAddress(id, kKinematicChannelNumber);
    m_eventChannel.m_address = channelAddress(id, kEventChannelNumber);
    m_timeSynchronisation.m_address = channelAddress(id, kTimeSynchronisationNumber);
}

} // namespace QvSim
