#pragma once

#include "QvData/Container.h"
#include "QvData/Field.h"

#include <string>

namespace QvSim {

/// The network to which a simulator should connect. A field of the simulator description.
class SimulatorNetwork : public QvData::Container
{
public:
    SimulatorNetwork(Qv::QvID const& id, QvData::Container* parent);
    ~SimulatorNetwork() override;

    QvData::Field<std::string> m_ipAddress;
    /// -1 when it is not given.
    QvData::Field<int> m_netmaskPrefixLength;
};

} // namespace QvSim
