#pragma once

#include "extensions/IApplicationInternal.h"
#include "extensions/IApplicationSequence.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"

namespace QvContent {

class ConfigurationModule;

/// Passes the questions before a change of the application's mode on to the configuration module. The module makes it
/// and adds it to the application; it belongs to the simulation thread.
class ConfigurationModuleSequenceController : public QvSim::IExtension,
                                              public QvSim::IApplicationSequence,
                                              public QvSim::IApplicationInternal
{
public:
    static QvSim::QvFactoryKey const kInternalFactoryKey;

    static QvSim::QvSmartInterface<ConfigurationModuleSequenceController> create();

    explicit ConfigurationModuleSequenceController(QvSim::QvExtension* proxy);
    ~ConfigurationModuleSequenceController() override;

    void doPreApplicationModeChangeAction(QvSim::eApplicationMode current, QvSim::eApplicationMode requested) override;
    /// True while it is attached to no module.
    bool canApplicationModeChange(QvSim::eApplicationMode current, QvSim::eApplicationMode requested) override;

    void onAddToModule(ConfigurationModule* module);
    void onRemoveFromModule(ConfigurationModule* module);

private:
    ConfigurationModule* mModule = nullptr;
};

} // namespace QvContent
