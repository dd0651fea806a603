/*
 * Connects one configuration module to the application's mode changes by passing both mode
 * callbacks on to it. The module pointer is set when the controller is added and cleared when it
 * is removed, and both callbacks test it first, so the controller can be called while it belongs
 * to no module.
 */
#include "modules/ConfigurationModuleSequenceController.h"

#include "application/CreateInternal.h"
#include "modules/ConfigurationModule.h"

namespace QvContent {

QvSim::QvFactoryKey const ConfigurationModuleSequenceController::kInternalFactoryKey{
    QvSim::QvUuid("{B2A5B733-F9E9-4FB7-AEB4-5B9CAF3DE228}"), "Application", "ConfigurationModuleSequenceController",
    ""};

QvSim::QvSmartInterface<ConfigurationModuleSequenceController> ConfigurationModuleSequenceController::create()
{
    return QvSim::createInternal<ConfigurationModuleSequenceController>();
}

ConfigurationModuleSequenceController::ConfigurationModuleSequenceController(QvSim::QvExtension* proxy)
    : IExtension(proxy, 0)
    , IApplicationSequence(proxy)
{
}

ConfigurationModuleSequenceController::~ConfigurationModuleSequenceController() = default;

void ConfigurationModuleSequenceController::onAddToModule(ConfigurationModule* module)
{
    mModule = module;
}

void ConfigurationModuleSequenceController::onRemoveFromModule(ConfigurationModule*)
{
    mModule = nullptr;
}

void ConfigurationModuleSequenceController::doPreApplicationModeChangeAction(
    QvSim::eApplicationMode current, QvSim::eApplicationMode requested)
{
    if (mModule) {
        mModule->doPreApplicationModeChangeAction(current, requested);
    }
}

bool ConfigurationModuleSequenceController::canApplicationModeChange(
    QvSim::eApplicationMode current, QvSim::eApplicationMode requested)
{
    // Without a module nothing here objects, so the mode may change. With one, its answer alone
    // counts: a false from the module is returned as false.
    return !mModule || mModule->canApplicationModeChange(current, requested);
}

} // namespace QvContent
