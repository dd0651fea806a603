#include "training/QvQHLInterface.h"

#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"

namespace QvSim {

QvFactoryKey const QvQHLInterface::kFactoryKey{
    QvUuid("51A92D19-ABCB-41FD-AE79-7F1EAAFDCE47"), "Simulation", "QHLInterface", "QvFoundationPlugin"};

namespace {

constexpr int kInterfaceVersion = 620131113;

} // namespace

QvQHLInterface::QvQHLInterface(QvExtension* proxy)
    : IExtension(proxy, kInterfaceVersion)
    , m_connections("connections", proxy->getParameterContainer())
{
}

QvQHLInterface::~QvQHLInterface() = default;

} // namespace QvSim
