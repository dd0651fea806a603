/*
 * Lets a simulator module manage just those extensions that carry connections. Both notifications
 * use the same predicate, so an extension that was added to the managed ones for its
 * implementation is also found when it leaves.
 */
#include "connections/ConnectionModule.h"

#include "application/CreateInternal.h"
#include "connections/ConnectionContainerExtension.h"
#include "training/QvQHLInterface.h"

namespace QvSim {

QvFactoryKey const ConnectionModule::kInternalFactoryKey{
    QvUuid("9735B20F-DC88-451C-93B7-0626FC116E38"), "Application", "ConnectionModule", ""};

namespace {

// Either of the two implementations is enough. An extension with neither passes both notifications
// without effect.
bool holdsConnections(QvExtension const* extension)
{
    return implementationAs<QvContent::ConnectionContainerExtension>(extension) ||
           implementationAs<QvQHLInterface>(extension);
}

} // namespace

QvSmartInterface<ConnectionModule> ConnectionModule::create()
{
    return createInternal<ConnectionModule>();
}

ConnectionModule::ConnectionModule(QvSimulatorModule* proxy)
    : ISimulatorModule(proxy, 0)
{
}

ConnectionModule::~ConnectionModule() = default;

void ConnectionModule::onExtensionAdded(QvExtension* extension)
{
    if (holdsConnections(extension)) {
        _addManagedExtension(extension);
    }
}

void ConnectionModule::onExtensionRemoved(QvExtension* extension)
{
    if (holdsConnections(extension)) {
        _removeManagedExtension(extension);
    }
}

} // namespace QvSim
