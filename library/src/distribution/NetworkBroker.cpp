/*
 * Gives its extension a status among the outputs, at first kNone, and a port among the parameters,
 * at first 32032, and does nothing more with them.
 */
#include "distribution/NetworkBroker.h"

#include "extensions/QvExtension.h"
#include "extensions/TypeUuids.h"

namespace QvSim {

QvFactoryKey const NetworkBroker::kFactoryKey{
    QvUuid(TypeUuids::kNetworkBroker), "Network", "Broker", "QvSimNetworkOpenDDS"};

NetworkBroker::NetworkBroker(QvExtension* extension)
    : m_status("Status", eStatus::kNone, extension->getOutputContainer())
    , m_port("Port", 32032, extension->getParameterContainer())
{
}

NetworkBroker::~NetworkBroker() = default;

} // namespace QvSim
