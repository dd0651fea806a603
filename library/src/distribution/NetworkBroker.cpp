#include "distribution/NetworkBroker.h"

#include "extensions/QvExtension.h"

namespace QvSim {

QvFactoryKey const NetworkBroker::kFactoryKey{
    QvUuid("3BEA3C04-8E09-417D-931C-6AB633D40B6B"), "Network", "Broker", "QvSimNetworkOpenDDS"};

NetworkBroker::NetworkBroker(QvExtension* extension)
    : m_status("Status", eStatus::kNone, extension->getOutputContainer())
    , m_port("Port", 32032, extension->getParameterContainer())
{
}

NetworkBroker::~NetworkBroker() = default;

} // namespace QvSim
