/*
 * Registers the DDS network and a broker under the factory keys of their interfaces, which is how
 * the rest of the program gets them; the broker can be started and stopped like any other, without
 * effect.
 */
#include "DdsNetwork.h"
#include "QvPlatform/QvPlugin.h"
#include "distribution/NetworkBroker.h"
#include "extensions/IExtension.h"
#include "extensions/RegisterType.h"

namespace {

/// Does nothing: the processes find each other without a broker.
class Broker : public QvSim::IExtension, public QvSim::NetworkBroker
{
public:
    explicit Broker(QvSim::QvExtension* proxy)
        : IExtension(proxy, 1)
        , NetworkBroker(proxy)
    {
    }

    void start() override {}

    void stop() override {}
};

} // namespace

QV_PLUGIN_INITIALIZE()
{
    QvSim::registerType<QvSim::QvExtension, QvSim::Network::DdsNetwork>(QvSim::NetworkConfiguration::kFactoryKey);
    QvSim::registerType<QvSim::QvExtension, Broker>(QvSim::NetworkBroker::kFactoryKey);
}
