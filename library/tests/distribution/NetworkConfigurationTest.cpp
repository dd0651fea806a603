/*
 * Checks how a simulation ID becomes the multicast address that three channels share, each with
 * its own port.
 */
#include "distribution/NetworkConfiguration.h"

#include "../events/InMemoryNetwork.h"
#include "RecordedLog.h"

#include <gtest/gtest.h>

#include <string>

namespace {

std::string addresses(QvSim::NetworkConfiguration const& network)
{
    return network.m_kinematicChannel.m_address.getValue() + " " + network.m_eventChannel.m_address.getValue() + " " +
           network.m_timeSynchronisation.m_address.getValue();
}

} // namespace

TEST(NetworkConfiguration, DerivesTheAddressesFromTheSimulationID)
{
    RecordedLog const log(Qv::eLogError);
    Qv::QvSmartPtr<QvSim::QvExtension> const extension(new QvSim::QvExtension);
    auto& network = *new InMemoryNetworkConfiguration(extension.get());
    EXPECT_EQ(addresses(network), "239.192.1.1:1 239.192.1.1:2 239.192.1.1:3");
    EXPECT_EQ(network.m_simulationID.getValue(), 1u);

    network.setSimulationID(1);
    EXPECT_EQ(addresses(network), "239.192.0.1:1 239.192.0.1:2 239.192.0.1:3");
    network.setSimulationID(256);
    // The last two parts are the high and the low byte of the ID: 256 = 1 * 256 + 0 gives 1.0.
    EXPECT_EQ(addresses(network), "239.192.1.0:1 239.192.1.0:2 239.192.1.0:3");
    EXPECT_TRUE(log.messages().empty());

    network.setSimulationID(65536);
    EXPECT_EQ(network.m_simulationID.getValue(), 65536u);
    // The low 16 bits of 65536 are zero, so both parts become 0. The ID is kept, and the error is
    // logged once.
    EXPECT_EQ(addresses(network), "239.192.0.0:1 239.192.0.0:2 239.192.0.0:3");
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text,
        "NetworkConfiguration: Invalide simulation ID specified 65536 (valid range is 1-65535)\n");
}
