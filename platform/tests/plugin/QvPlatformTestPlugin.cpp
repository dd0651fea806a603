#include "QvPlatform/Log.h"
#include "QvPlatform/QvPlugin.h"
#include "QvPlatform/QvPluginManager.h"

/// Tells through the log, which the test listens to, what the plug-in sees while it registers its types.
QV_PLUGIN_INITIALIZE()
{
    bool const loaded = QvPluginSystem::QvPluginManager::instance().isLoaded("QvPlatformTestPlugin");
    Qv::LogInfo("QvPlatformTestPlugin registers, loaded: %d", loaded);
}
