#include "QvPlatform/QvPlugin.h"
#include "connections/ConnectionContainerExtension.h"
#include "extensions/RegisterType.h"

namespace {

template <class Node, class Implementation>
void add()
{
    QvSim::registerType<Node, Implementation>(Implementation::kFactoryKey);
}

} // namespace

/// The content types that the library itself defines, a line each: their keys name this plug-in.
QV_PLUGIN_INITIALIZE()
{
    add<QvSim::QvExtension, QvContent::ConnectionContainerExtension>();
}
