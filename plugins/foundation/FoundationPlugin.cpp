#include "QvPlatform/QvPlugin.h"
#include "connections/ConnectionContainerExtension.h"
#include "extensions/RegisterType.h"

/// The content types that the library itself defines: their keys name this plug-in.
QV_PLUGIN_INITIALIZE()
{
    QvSim::registerType<QvSim::QvExtension, QvContent::ConnectionContainerExtension>(
        QvContent::ConnectionContainerExtension::kFactoryKey);
}
