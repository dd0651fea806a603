#pragma once

#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"

namespace QvSim {

/// Manages the extensions that hold connections, which makes their connections live in a running application. One of
/// the application's own modules.
class ConnectionModule : public ISimulatorModule, public IApplicationInternal
{
public:
    static QvFactoryKey const kInternalFactoryKey;

    static QvSmartInterface<ConnectionModule> create();

    explicit ConnectionModule(QvSimulatorModule* proxy);
    ~ConnectionModule() override;

    void onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;
};

} // namespace QvSim
