/*
 * Holds the IP address and netmask prefix length of a network as two described fields.
 */
#include "application/SimulatorNetwork.h"

namespace QvSim {

SimulatorNetwork::SimulatorNetwork(Qv::QvID const& id, QvData::Container* parent)
    : Container(id, parent)
    , m_ipAddress("IP Address", "127.0.0.1", this)
    , m_netmaskPrefixLength("Netmask Prefix Length", -1, this)
{
    m_ipAddress.setDescription("A valid IP address on the network the simulator should connect to.");
    // The range begins at -1 to admit the default, which is no possible prefix length.
    m_netmaskPrefixLength.setValidRange(-1, 32);
    m_netmaskPrefixLength.setDescription("The number of bits defining the netmask prefix in the IP address.");
}

SimulatorNetwork::~SimulatorNetwork() = default;

} // namespace QvSim
